import type { TransportCode } from "#shared/local-http.ts";
import { theirAddress } from "#shared/unconfirmed.ts";
import { readBoundedText } from "#src/utils/http/local-http/bounded-response.ts";
import { dataOf, refusalIn } from "../answer.ts";
import { chatContractRequestHeaders } from "../chat-contract-http.ts";
import { answeringBaseUrl, joinedUrl } from "../device-address.ts";
import { dropToken } from "../auth/device-tokens.ts";
import { LocalServerError, LocalTransportError } from "../errors.ts";
import { bindDeviceErrorScope, captureDeviceErrorScope } from "../failures/feedback.ts";
import { type DeviceEvent, EventFrames } from "./event-frames.ts";
import { anySignal, type RequestingClient } from "../request-path.ts";
import { type RequestScope, requestScope } from "../request-scope.ts";
import { hostWebService } from "../web-service/host-web-service.ts";
import { retryWebService } from "../web-service/web-service-auth.ts";

/** Until the device begins to answer. */
const OPENING_MS = 60_000;
/** Devices say at least "ping" every 15 seconds. */
const SILENCE_MS = 45_000;

export type SseOptions = {
  signal?: AbortSignal | undefined;
  onScan?: ((data: unknown) => void) | undefined;
  onProgress?: ((data: unknown) => void) | undefined;
  /** Every event that has no meaning of its own for the stream. */
  onEvent?: ((event: string, data: unknown) => void) | undefined;
  /** Its frames say themselves what they are; they come as "message". */
  hasNamelessFrames?: boolean | undefined;
  /** Until the device begins to answer. */
  timeoutMs?: number | undefined;
};

type StreamRequest = { method: string; path: string; body: unknown };

/** Runs a long operation of the device and follows it. Answers what its "done" event holds. */
export async function followEvents(
  client: RequestingClient,
  request: StreamRequest,
  options: SseOptions = {},
): Promise<unknown> {
  const scope = requestScope(client);
  const errorScope = captureDeviceErrorScope(client);
  try {
    for await (const { event, data } of eventsOf(client, request, options, scope)) {
      scope.requireCurrent();
      if (event === "done") return data;
      if (event === "error") throw refusalIn(data) ?? new LocalServerError("stream_failed", "", data);
      if (event === "scan") options.onScan?.(data);
      else if (event === "progress") options.onProgress?.(data);
      else if (event !== "ping") options.onEvent?.(event, data);
    }
    // Whether the operation has ended nobody knows.
    throw new LocalTransportError("the device's answer broke off", "connection_reset", "response_body", 0, true);
  } catch (error) {
    bindDeviceErrorScope(error, errorScope);
    throw error;
  }
}

/** What one stream is opened and read under. */
type Line = {
  client: RequestingClient;
  request: StreamRequest;
  scope: RequestScope;
  timeoutMs: number;
  /** Fires when the caller cancels, the device session ends or the device falls silent. */
  signal: AbortSignal | undefined;
  /** Tells a failure of the way to the device as what it is. */
  watched: <T>(work: Promise<T>) => Promise<T>;
};

async function* eventsOf(
  client: RequestingClient,
  request: StreamRequest,
  options: SseOptions,
  scope: RequestScope,
): AsyncGenerator<DeviceEvent> {
  const { timeoutMs = OPENING_MS } = options;
  const begun = Date.now();
  const silence = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const expectWord = (withinMs: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => silence.abort(), withinMs);
  };
  let isOpen = false;
  const watched = async <T>(work: Promise<T>): Promise<T> => {
    try {
      return await work;
    } catch (error) {
      options.signal?.throwIfAborted();
      scope.requireCurrent();
      const [message, code]: [string, TransportCode] = silence.signal.aborted
        ? ["the device fell silent", "timeout"]
        : [String(error), isOpen ? "connection_reset" : "browser_blocked_or_offline"];
      const stage = isOpen ? "response_body" : "unknown";
      throw new LocalTransportError(message, code, stage, Date.now() - begun, true);
    }
  };

  try {
    const signal = anySignal(anySignal(options.signal, scope.signal), silence.signal);
    let used: string | undefined;
    const noted = { ...client, token: async (patienceMs: number) => (used = await client.token(patienceMs)) };
    const line = { client: noted, request, scope, timeoutMs, signal, watched };
    const response = await open(line, () => expectWord(timeoutMs));
    isOpen = true;
    // Others may have got a new one while this one was refused.
    if (response.status === 401) dropToken(client.deviceSn, used);
    if (!response.ok || /json/i.test(response.headers.get("content-type") ?? "")) {
      yield { event: "done", data: await plainAnswer(response) };
      return;
    }
    if (!response.body) return;
    const frames = new EventFrames(options.hasNamelessFrames);
    const reader = response.body.getReader();
    const next = () => {
      expectWord(SILENCE_MS);
      return watched(reader.read());
    };
    try {
      for (let read = await next(); !read.done; read = await next()) yield* frames.read(read.value);
    } finally {
      reader.cancel().catch(() => {});
    }
  } finally {
    clearTimeout(timer);
  }
}

/** The web service where it takes the request; else the page opens the stream itself, at the device's address. */
async function open(line: Line, onDispatch: () => void): Promise<Response> {
  const { client, request, scope, timeoutMs, signal, watched } = line;
  const { method } = request;
  const path = theirAddress(request.path);
  const body = request.body === undefined ? undefined : JSON.stringify(request.body);
  const headers = async () => {
    const token = await client.token(timeoutMs);
    scope.requireCurrent();
    signal?.throwIfAborted();
    const type = body !== undefined && { "Content-Type": "application/json" };
    const accept = { Accept: "text/event-stream" };
    return { ...chatContractRequestHeaders(path, method), ...type, ...accept, Authorization: `Bearer ${token}` };
  };
  const { isCurrent, requireCurrent } = scope;
  const carry = async () => {
    const sent = { client, method, path, body, timeoutMs, signal, isCurrent, onDispatch, headers: await headers() };
    return watched(hostWebService.carry({ kind: "sse", ...sent }));
  };
  const carried = await carry();
  if (carried) {
    const { response, authRejectedBeforeExecution: rejected } = carried;
    const replayed = await retryWebService({
      verdict: { status: response.status, headers: Object.fromEntries(response.headers), rejected },
      scope: scope.auth,
      requireCurrent,
      refresh: client.renewToken,
      replay: carry,
    });
    return replayed?.response ?? response;
  }
  const url = joinedUrl(await answeringBaseUrl(client), path);
  const init = { method, redirect: "error", headers: await headers(), ...(body !== undefined && { body }) } as const;
  onDispatch();
  return watched(fetch(url, { ...init, ...(signal && { signal }) }));
}

/** A device that refuses, or has nothing to do, answers like any other call. */
async function plainAnswer(response: Response): Promise<unknown> {
  const { status } = response;
  const headers = Object.fromEntries(response.headers);
  return dataOf({ ok: true, status, headers, body: await readBoundedText(response, 1024 * 1024) });
}
