import type { Caller, ShellWindow } from "#platform/shell.ts";
import type { netFetchAnswer, netFetchRequest } from "#shared/bridge/network-calls.ts";
import type { ReadBy } from "#shared/readers.ts";
import { LONGEST_TIMER } from "#shared/within-time.ts";
import { NetFetchResponseTooLargeError, readResponseBuffer } from "./read-response.ts";

const DEFAULT_TIMEOUT = 60_000;
/** Texts are read whole; nothing that a page shows as text comes near this. */
const LONGEST_TEXT = 64 * 1024 * 1024;
const LONGEST_BYTES = 180 * 1024 * 1024;

type Request = ReadBy<typeof netFetchRequest>;
type Answer = ReadBy<typeof netFetchAnswer>;
type Active = { window: ShellWindow; abort: AbortController };

/** Sends the pages' requests. All but the main window reach only what `mayReach` allows, and follow no redirect. */
export class NetFetch {
  readonly #active = new Map<string, Active>();
  readonly #mayReach: (window: ShellWindow, address: string) => boolean;

  constructor(mayReach: (window: ShellWindow, address: string) => boolean) {
    this.#mayReach = mayReach;
  }

  readonly netFetch = async (request: Request, { window }: Pick<Caller, "window">): Promise<Answer> => {
    const isBound = window.role !== "main";
    if (isBound && !this.#mayReach(window, request.url)) {
      throw new Error(`${window.role.replace("-", " ")} network target is not allowed`);
    }
    const abort = new AbortController();
    const limit = request.timeoutMs ?? DEFAULT_TIMEOUT;
    const timeout = new Error(`net:fetch timed out after ${limit}ms`);
    const timer = setTimeout(() => abort.abort(timeout), Math.min(limit, LONGEST_TIMER));
    const active = { window, abort };
    if (request.requestId) this.#active.set(request.requestId, active);
    try {
      const response = await fetch(request.url, {
        method: request.method ?? "GET",
        headers: request.headers ?? {},
        body: request.bodyBase64 === undefined ? (request.body ?? null) : Buffer.from(request.bodyBase64, "base64"),
        signal: abort.signal,
        redirect: isBound ? "manual" : "follow",
      });
      return await answerOf(response, request);
    } catch (error) {
      throw abort.signal.reason === timeout ? timeout : withCause(error);
    } finally {
      clearTimeout(timer);
      if (request.requestId && this.#active.get(request.requestId) === active) this.#active.delete(request.requestId);
    }
  };

  /** Only the window that sent a request can abort it. */
  readonly abortNetFetch = (requestId: string, { window }: Pick<Caller, "window">): void => {
    const active = this.#active.get(requestId);
    if (active?.window === window) active.abort.abort();
  };
}

async function answerOf(response: Response, { responseType, maxBytes, truncate }: Request): Promise<Answer> {
  const { ok, status } = response;
  const headers = Object.fromEntries(response.headers);
  try {
    if (responseType !== "base64") {
      const { bytes } = await readResponseBuffer(response, LONGEST_TEXT);
      return { ok, status, headers, body: new TextDecoder().decode(bytes) };
    }
    const { bytes, truncated } = await readResponseBuffer(response, maxBytes ?? LONGEST_BYTES, truncate);
    const bodyBase64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
    return { ok, status, headers, body: "", bodyBase64, ...(truncated ? { truncated } : {}) };
  } catch (error) {
    if (!(error instanceof NetFetchResponseTooLargeError)) throw error;
    return { ok: false, status: 413, headers, body: error.message };
  }
}

/** The client reports every network failure as "fetch failed" and hides the reason one level below. */
function withCause(error: unknown): unknown {
  if (!(error instanceof TypeError) || !(error.cause instanceof Error)) return error;
  return new Error(`${error.message}: ${error.cause.message}`, { cause: error.cause });
}
