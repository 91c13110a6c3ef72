import { toBase64 } from "#shared/base64.ts";
import { desktop } from "../desktop.ts";
import { hexNonce } from "./hex.ts";
import { raceWithAbortSignal, requireNotAborted } from "./race-with-abort.ts";

export type HttpInit = {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array<ArrayBuffer> | undefined;
  signal?: AbortSignal | undefined;
};

/** No answer came. The cloud may have carried the request out all the same. */
export class NoAnswerError extends TypeError {
  readonly mayHaveRun = true;
}
/** Browser and host have their own words for it. Who has given up, or had a time limit, knows why there is none. */
function noAnswer(cause: Error): never {
  const isOwn = cause.name === "AbortError" || cause.name === "TimeoutError";
  throw isOwn ? cause : new NoAnswerError(cause.message, { cause });
}

/** Answers with these statuses can't have a body, not even an empty one. */
const BODILESS = new Set([204, 205, 304]);

/** Sends a request to the cloud: through the host on the desktop, where no origin rules stand in the way. */
export async function httpFetch(url: string, init: HttpInit = {}): Promise<Response> {
  const { method = "GET", headers = {}, body, signal } = init;
  requireNotAborted(signal);
  const host = desktop();
  if (!host?.netFetch) {
    const request: RequestInit = { method, headers, credentials: "omit", cache: "no-store" };
    if (body !== undefined) request.body = body;
    if (signal) request.signal = signal;
    return notOfNetwork(await raceWithAbortSignal(fetch(url, request).catch(noAnswer), signal));
  }
  const requestId = `qcap-${hexNonce(8)}`;
  const abort = () => host.abortNetFetch?.(requestId);
  signal?.addEventListener("abort", abort, { once: true });
  try {
    const sent = host.netFetch({ url, method, headers, requestId, ...bodyOf(body) }).catch(noAnswer);
    const answer = await raceWithAbortSignal(sent, signal);
    return notOfNetwork(new Response(BODILESS.has(answer.status) ? null : answer.body, answer));
  } finally {
    signal?.removeEventListener("abort", abort);
  }
}

/** The cloud refuses nobody with a page. Networks of hotels and companies do, and that doesn't end anybody's session. */
function notOfNetwork(response: Response): Response {
  if (response.status === 401 && /^text\/html\b/i.test(response.headers.get("content-type") ?? ""))
    throw new TypeError("the network answers in place of the cloud");
  return response;
}

function bodyOf(body: HttpInit["body"]): { body?: string; bodyBase64?: string } {
  if (body === undefined) return {};
  return typeof body === "string" ? { body } : { bodyBase64: toBase64(body) };
}

/** Later ones win, however they are spelled. */
export function mergeHeaders(...all: (Record<string, string> | undefined)[]): Record<string, string> {
  const merged = new Headers();
  for (const headers of all) for (const [name, value] of Object.entries(headers ?? {})) merged.set(name, value);
  return Object.fromEntries(merged);
}
