import { isRecord } from "#shared/readers.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";

const MOST = 32;
const LOOK_MS = 5000;
const SOURCE_ID = /^[0-9a-f]{64}$/;

export type AppleHealthSource = { source_id: string; display_name: string };

function sourceOf(row: unknown): AppleHealthSource {
  const { source_id: id, display_name: name, directory_name: folder } = isRecord(row) ? row : {};
  const isNamed = typeof name === "string" && name.trim() !== "" && name.length <= 128;
  if (typeof id !== "string" || !SOURCE_ID.test(id) || !isNamed || folder !== id)
    throw new Error("APPLE_HEALTH_SOURCE_INVALID");
  return { source_id: id, display_name: name };
}

/** Whose health data a phone has brought to the device. What they say isn't among it. */
export async function listAppleHealthSources(client: Pick<LocalServerClient, "request">): Promise<AppleHealthSource[]> {
  const path = "/api/v1/hardware-connectors/apple-health/sources";
  const answer: unknown = await client.request(path, { timeoutMs: LOOK_MS }).catch((error: unknown) => {
    if (httpStatusOf(error) === 404) return { sources: [] };
    throw error;
  });
  const told = isRecord(answer) && isRecord(answer["data"]) ? answer["data"] : answer;
  const rows = isRecord(told) ? told["sources"] : undefined;
  if (!Array.isArray(rows) || rows.length > MOST) throw new Error("APPLE_HEALTH_SOURCES_INVALID");
  const sources = rows.map(sourceOf);
  if (new Set(sources.map(({ source_id }) => source_id)).size < sources.length)
    throw new Error("APPLE_HEALTH_SOURCES_DUPLICATE");
  return sources;
}
