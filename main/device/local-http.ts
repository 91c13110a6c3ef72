import type { IncomingMessage } from "node:http";
import type { LocalHttpAnswer, LocalHttpFailure, LocalHttpResult, TransportCode } from "#shared/local-http.ts";
import type { ReadRequestFields } from "./device-request.ts";
import { type FlowingBody, openHttp, TimeUp, type HttpSend, type Progress } from "./open-http.ts";

export type LocalHttpRequest = Omit<ReadRequestFields, "bodyBlob"> &
  Pick<HttpSend, "url" | "connectMs" | "freshConnection" | "onLife" | "onSent"> & {
    bodyBlob?: FlowingBody | undefined;
  };

const CODES: Record<string, TransportCode> = {
  ECONNREFUSED: "connection_refused",
  ECONNRESET: "connection_reset",
  ECONNABORTED: "connection_reset",
  EPIPE: "connection_reset",
  ERR_SOCKET_CLOSED: "connection_reset",
  ERR_STREAM_PREMATURE_CLOSE: "connection_reset",
  ENOTFOUND: "host_not_found",
  EAI_AGAIN: "host_not_found",
  ENETUNREACH: "network_unreachable",
  EHOSTUNREACH: "network_unreachable",
  ETIMEDOUT: "timeout",
};

/** One HTTP exchange with a device or another local address. Whatever happens to it is a result; it never throws. */
export async function sendLocalHttp(request: LocalHttpRequest, cancelled?: AbortSignal): Promise<LocalHttpResult> {
  const begun = performance.now();
  const elapsedMs = () => Math.round(performance.now() - begun);
  const progress: Progress = { stage: "connect", reached: false };
  const end = new AbortController();
  const cancel = () => end.abort(cancelled?.reason);
  const timer = setTimeout(() => end.abort(new TimeUp(request.timeoutMs)), request.timeoutMs);
  cancelled?.addEventListener("abort", cancel, { once: true });
  if (cancelled?.aborted) cancel();
  try {
    const response = await openHttp({ ...request, ...buildLocalFetchRequestBody(request) }, end.signal, progress);
    progress.stage = "response_body";
    return { ...(await answerOf(response, request)), elapsedMs: elapsedMs() };
  } catch (error) {
    return { ...failureOf(end.signal.aborted ? end.signal.reason : error, progress), elapsedMs: elapsedMs() };
  } finally {
    clearTimeout(timer);
    cancelled?.removeEventListener("abort", cancel);
  }
}

/** The body's length always follows from the body: a page could smuggle in a second request with a wrong one. */
export function buildLocalFetchRequestBody({
  headers,
  body,
  bodyBase64,
  bodyBlob,
}: Pick<LocalHttpRequest, "headers" | "body" | "bodyBase64" | "bodyBlob">): {
  headers: Record<string, string>;
  body: Buffer | FlowingBody | undefined;
} {
  const others = Object.fromEntries(
    Object.entries(headers).filter(([name]) => name.toLowerCase() !== "content-length"),
  );
  if (bodyBlob) return { headers: { ...others, "content-length": String(bodyBlob.size) }, body: bodyBlob };
  if (body === undefined && bodyBase64 === undefined) return { headers: others, body: undefined };
  const bytes = bodyBase64 === undefined ? Buffer.from(body ?? "") : Buffer.from(bodyBase64, "base64");
  return { headers: { ...others, "content-length": String(bytes.length) }, body: bytes };
}

class TooLarge extends Error {}

async function answerOf(
  response: IncomingMessage,
  { method, maxBytes, responseType, truncate, onLife }: LocalHttpRequest,
): Promise<Omit<LocalHttpAnswer, "elapsedMs">> {
  const tooLarge = () => new TooLarge(`response exceeds ${maxBytes} bytes`);
  if (!truncate && method !== "HEAD" && Number(response.headers["content-length"]) > maxBytes) {
    response.destroy();
    throw tooLarge();
  }
  const chunks: Buffer[] = [];
  let room = maxBytes;
  // Leaving the loop early closes the connection.
  for await (const chunk of response as AsyncIterable<Buffer>) {
    onLife?.();
    chunks.push(chunk.subarray(0, room));
    room -= chunk.length;
    if (room >= 0) continue;
    if (!truncate) throw tooLarge();
    break;
  }
  const bytes = Buffer.concat(chunks);
  const head = { ok: true, status: response.statusCode ?? 0, headers: headersOf(response) } as const;
  if (responseType !== "base64") return { ...head, body: new TextDecoder().decode(bytes) };
  return { ...head, body: "", bodyBase64: bytes.toString("base64"), ...(room < 0 && { truncated: true }) };
}

export const headersOf = ({ headers }: IncomingMessage): Record<string, string> =>
  Object.fromEntries(Object.entries(headers).map(([name, value = ""]) => [name, [value].flat().join(", ")]));

function failureOf(error: unknown, { stage, reached }: Progress): Omit<LocalHttpFailure, "elapsedMs"> {
  const { code = "", message } = error as NodeJS.ErrnoException;
  return {
    ok: false,
    error: message || code || "unknown",
    errorCode: error instanceof TooLarge ? "response_too_large" : (CODES[code] ?? "unknown"),
    errorStage: stage,
    requestMayHaveReachedServer: reached,
  };
}
