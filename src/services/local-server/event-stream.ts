import type { TransportCode } from "#shared/local-http.ts";
import { readBoundedText } from "#src/utils/http/local-http/bounded-response.ts";
import { dataOf, refusalIn } from "./answer.ts";
import { chatContractRequestHeaders } from "./chat-contract-http.ts";
import { joinedUrl, liveBaseUrl } from "./device-address.ts";
import { dropToken } from "./device-tokens.ts";
import { LocalServerError, LocalTransportError } from "./errors.ts";
import { bindDeviceErrorScope, captureDeviceErrorScope } from "./failures/feedback.ts";
import { type DeviceEvent, EventFrames } from "./event-frames.ts";
import { anySignal, type RequestingClient } from "./request-path.ts";
import { type RequestScope, requestScope } from "./request-scope.ts";
import { webService } from "./web-service.ts";
import { retryWebService } from "./web-service-auth.ts";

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

async function* eventsOf(
  client: RequestingClient,
  request: StreamRequest,
  { signal, timeoutMs = OPENING_MS }: SseOptions,
  scope: RequestScope,
): AsyncGenerator<DeviceEvent> {
  const begun = Date.now();
  const silence = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const expectWord = (withinMs: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => silence.abort(), withinMs);
  };
  let isOpen = false;
  const failed = (error: unknown): unknown => {
    signal?.throwIfAborted();
    scope.requireCurrent();
    if (error instanceof LocalTransportError) return error;
    const [message, code]: [string, TransportCode] = silence.signal.aborted
      ? ["the device fell silent", "timeout"]
      : [String(error), isOpen ? "connection_reset" : "browser_blocked_or_offline"];
    return new LocalTransportError(message, code, isOpen ? "response_body" : "unknown", Date.now() - begun, true);
  };

  try {
    const headers = await headersFor(client, request, timeoutMs);
    scope.requireCurrent();
    signal?.throwIfAborted();
    expectWord(timeoutMs);
    const ends = anySignal(anySignal(signal, scope.signal), silence.signal);
    const response = await open(client, request, headers, scope, timeoutMs, ends).catch((error: unknown) => {
      throw failed(error);
    });
    isOpen = true;
    if (response.status === 401) dropToken(client.deviceSn);
    if (!response.headers.get("content-type")?.startsWith("text/event-stream")) {
      yield { event: "done", data: await plainAnswer(response) };
      return;
    }
    if (!response.body) return;
    const frames = new EventFrames();
    const reader = response.body.getReader();
    const next = () => {
      expectWord(SILENCE_MS);
      return reader.read().catch((error: unknown) => {
        throw failed(error);
      });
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

async function headersFor(client: RequestingClient, { method, path, body }: StreamRequest, timeoutMs: number) {
  return {
    ...chatContractRequestHeaders(path, method),
    ...(body !== undefined && { "Content-Type": "application/json" }),
    Authorization: `Bearer ${await client.token(timeoutMs)}`,
  };
}

/** The web service where it takes the request; else the page opens the stream itself, at the device's address. */
async function open(
  client: RequestingClient,
  request: StreamRequest,
  headers: Record<string, string>,
  scope: RequestScope,
  timeoutMs: number,
  signal: AbortSignal | undefined,
): Promise<Response> {
  const { method, path } = request;
  const body = request.body === undefined ? undefined : JSON.stringify(request.body);
  const carry = (headers: Record<string, string>) =>
    webService().carry({
      client,
      kind: "sse",
      method,
      path,
      headers,
      body,
      timeoutMs,
      signal,
      isCurrent: scope.isCurrent,
      onDispatch: () => {},
    });
  const carried = await carry(headers);
  if (carried) {
    const { response, authRejectedBeforeExecution: rejected } = carried;
    const replayed = await retryWebService({
      verdict: { status: response.status, headers: Object.fromEntries(response.headers), rejected },
      scope: scope.auth,
      requireCurrent: scope.requireCurrent,
      refresh: client.renewToken,
      replay: async () => carry(await headersFor(client, request, timeoutMs)),
    });
    return replayed?.response ?? response;
  }
  const url = joinedUrl(await liveBaseUrl(client), path);
  scope.requireCurrent();
  return fetch(url, {
    method,
    headers,
    redirect: "error",
    ...(body !== undefined && { body }),
    ...(signal && { signal }),
  });
}

/** A device that refuses, or has nothing to do, answers like any other call. */
async function plainAnswer(response: Response): Promise<unknown> {
  const { status } = response;
  const headers = Object.fromEntries(response.headers);
  return dataOf({ ok: true, status, headers, body: await readBoundedText(response, 1024 * 1024) });
}
