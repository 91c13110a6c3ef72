import { isRecord } from "#shared/readers.ts";
import { NetFetchResponseTooLargeError, readResponseBuffer } from "../../network/read-response.ts";

const REQUEST_TIMEOUT_MS = 15_000;
const MAX_SERVER_RESPONSE_BYTES = 65_536;

export type CloudAnswer = { data: Record<string, unknown>; /** By the cloud's clock. */ answeredAt: number };

/** Asks the cloud. Whatever isn't a success of this protocol fails, with a code and nothing of what was sent. */
export async function postJSON(
  url: string,
  body: unknown,
  authorization: string | undefined,
  parentSignal: AbortSignal,
): Promise<CloudAnswer> {
  const response = await fetch(url, {
    method: "POST",
    headers: {
      "content-type": "application/json",
      ...(authorization && { authorization: `Bearer ${authorization}` }),
    },
    body: JSON.stringify(body),
    redirect: "error",
    signal: AbortSignal.any([parentSignal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
  });
  const text = await readBoundedResponse(response);
  let answer: unknown;
  try {
    answer = text ? JSON.parse(text) : undefined;
  } catch {
    throw new Error("connector_web_session_server_response_invalid");
  }
  if (!response.ok || !isRecord(answer) || answer["success"] === false || !isRecord(answer["data"])) {
    throw new Error("connector_web_session_server_rejected");
  }
  const date = Date.parse(response.headers.get("date") ?? "");
  return { data: answer["data"], answeredAt: Number.isNaN(date) ? Date.now() : date };
}

async function readBoundedResponse(response: Response): Promise<string> {
  try {
    return Buffer.from((await readResponseBuffer(response, MAX_SERVER_RESPONSE_BYTES)).bytes).toString();
  } catch (error) {
    throw error instanceof NetFetchResponseTooLargeError
      ? new Error("connector_web_session_response_too_large", { cause: error })
      : error;
  }
}
