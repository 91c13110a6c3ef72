import { finite, or, readJson, record, text } from "#shared/readers.ts";
import { readTextCapped } from "../read-bounded-bytes.ts";

const LONGEST_ERROR = 64 * 1024;
const envelope = record({ code: finite, msg: or(text(), "") });

/**
 * What went wrong, when a device answers JSON in place of a file; null when a file may follow. Devices report errors
 * with HTTP status 200, and never send a file as "application/json".
 */
export async function describeJsonErrorEnvelope(response: Response, onProgress?: () => void): Promise<string | null> {
  if (!response.headers.get("content-type")?.toLowerCase().includes("application/json")) return null;
  const { text, truncated } = await readTextCapped(response, LONGEST_ERROR, onProgress);
  const error = truncated ? undefined : readJson(text, envelope);
  if (!error?.code) return "unexpected JSON response (expected file bytes)";
  return `server error code ${error.code}${error.msg && `: ${error.msg}`}`;
}
