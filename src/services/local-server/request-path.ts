import { fromBase64 } from "#shared/base64.ts";
import { DEVICE_HTTP_TIMEOUT_MS, isRead, type LocalHttpAnswer, type LocalHttpFailure } from "#shared/local-http.ts";
import { anything, isRecord, readJson } from "#shared/readers.ts";
import { theirAddress } from "#shared/unconfirmed.ts";
import { beginPerformanceOperation, recordPerformanceCount } from "#src/services/performance-metrics/index.ts";
import { readBoundedBytes, ResponseTooLarge } from "#src/utils/http/local-http/bounded-response.ts";
import { localHttp, type TransportCode } from "#src/utils/http/local-http/index.ts";
import { Listeners } from "#shared/listeners.ts";
import { timeBudget } from "#src/utils/time-budget.ts";
import { chatContractRequestHeaders, observeReadContract, readContractRetry } from "./chat-contract-http.ts";
import { type ClientAddress, routed } from "./device-address.ts";
import { dropToken } from "./auth/device-tokens.ts";
import { LocalTransportError, ReplacementContractUnavailableError } from "./errors.ts";
import { lateFailure, type RequestScope, requestScope } from "./request-scope.ts";
import { retryUnavailableRead } from "./service-unavailable-read-retry.ts";
import { hostWebService } from "./web-service/host-web-service.ts";
import { retryWebService } from "./web-service/web-service-auth.ts";

/** What a caller may say about one request, whichever way it is made. */
export type RequestLimits = {
  /** For the whole call, with all that is tried again. */
  timeoutMs?: number | undefined;
  /** The most bytes that the answer's body may have. */
  maxBytes?: number | undefined;
  signal?: AbortSignal | undefined;
  /** What the caller itself needs to stand while it waits. */
  isCurrent?: (() => boolean) | undefined;
};

/** What a write needs to be told of, so that its caller knows whether it may have run. */
export type Dispatch = {
  /** The request leaves for the device. */
  onDispatch?: (() => void) | undefined;
  /** It was refused before anything ran, and is sent again. */
  onAuthRejected?: (() => void) | undefined;
};

export type DeviceRequest = RequestLimits &
  Dispatch & {
    path: string;
    method: string;
    headers: Record<string, string>;
    body: string | FormData | Blob | undefined;
    withAuth: boolean;
    /** Asks for the bytes of the body in place of its text. */
    bytes?: { truncate: boolean } | undefined;
    requiredContract?: string | undefined;
    retryUnavailable?: boolean | undefined;
    disableFailover?: boolean | undefined;
    /** It only asks, whatever its method says. */
    changesNothing?: boolean | undefined;
    onUploadProgress?: ((fraction: number) => void) | undefined;
  };

/** A client as the path of its requests needs it. */
export type RequestingClient = ClientAddress & {
  /** The device's token, asked for when there is none. */
  token: (timeoutMs: number) => Promise<string>;
  /** In place of one that the device refused. */
  renewToken: (scope: NonNullable<RequestScope["auth"]>) => Promise<void>;
};

/** Like the page exit's result, with bytes in place of their base64 text. */
export type DeviceResult =
  | LocalHttpFailure
  | (Omit<LocalHttpAnswer, "bodyBase64"> & { bytes?: Uint8Array<ArrayBuffer> });

/** A device may have gone, or only be slow. */
const UNHEARD: ReadonlySet<TransportCode> = new Set(["browser_blocked_or_offline", "timeout"]);
/** Hears of each request of a plain browser that got no answer. */
export const unheardRequests = new Listeners();

/** The road of every request to a device's API. Answers whatever the device answered, if anybody still wants it. */
export async function ask(client: RequestingClient, request: DeviceRequest): Promise<DeviceResult> {
  const { path, method, signal, timeoutMs = DEVICE_HTTP_TIMEOUT_MS } = request;
  const scope = requestScope(client, request.isCurrent);
  const operation = beginPerformanceOperation();
  const timeLeft = timeBudget(timeoutMs);
  let sent = 0;
  const attempt = (remainingMs: number, contract = chatContractRequestHeaders(path, method)) => {
    if (sent++) recordPerformanceCount("device_retries", operation);
    const headers = { ...request.headers, ...contract };
    return send(client, { ...request, headers, timeoutMs: remainingMs }, scope);
  };

  const result = await retryUnavailableRead({
    timeoutMs,
    attempt,
    retry: request.retryUnavailable,
    authenticated: request.withAuth,
    method,
    isCurrent: scope.isCurrent,
    signal: anySignal(signal, scope.signal),
  });
  if (!result.ok) {
    if (UNHEARD.has(result.errorCode)) unheardRequests.tell();
    return result;
  }
  observeReadContract(result.headers, method, scope.commit);
  const inItsVersion = readContractRetry(refusalIn(result), path, method, scope.commit);
  return inItsVersion ? attempt(timeLeft(), inItsVersion) : result;
}

/** A browser names no cause. */
const BROKEN_OFF: ReadonlySet<TransportCode> = new Set(["connection_reset", "browser_blocked_or_offline"]);

/** One attempt; a second one only for what changes nothing, or what the device provably refused before it ran. */
async function send(
  client: RequestingClient,
  request: DeviceRequest & { timeoutMs: number },
  scope: RequestScope,
): Promise<DeviceResult> {
  const timeLeft = timeBudget(request.timeoutMs);
  const changesNothing = request.changesNothing || isRead(request.method);
  const once = async () => {
    const outcome = await sendOnce(client, { ...request, timeoutMs: timeLeft() }, scope);
    request.signal?.throwIfAborted();
    if (!scope.isCurrent()) throw lateFailure(changesNothing, outcome.result);
    return outcome;
  };
  const { result, rejected } = await once();
  // A device that has started anew knows none of its tokens any more.
  const isForgotten = request.withAuth && !rejected && isTokenRefused(result);
  // Where the method tells it, the host has already tried the other ways.
  const isLost = !result.ok && BROKEN_OFF.has(result.errorCode) && request.changesNothing;
  if (changesNothing && (isForgotten || isLost)) return (await once()).result;
  if (!result.ok || rejected === undefined) return result;
  const replayed = await retryWebService({
    verdict: { ...result, rejected },
    scope: scope.auth,
    requireCurrent: scope.requireCurrent,
    refresh: client.renewToken,
    replay: async () => {
      request.onAuthRejected?.();
      return (await once()).result;
    },
  });
  return replayed ?? result;
}

/** `rejected` is only known when the web service carried the request. */
type Outcome = { result: DeviceResult; rejected?: boolean };

async function sendOnce(
  client: RequestingClient,
  request: DeviceRequest & { timeoutMs: number },
  scope: RequestScope,
): Promise<Outcome> {
  const timeLeft = timeBudget(request.timeoutMs);
  const token = request.withAuth ? await client.token(request.timeoutMs) : undefined;
  scope.requireCurrent();
  const headers = { ...request.headers, ...(token && { Authorization: `Bearer ${token}` }) };
  const signal = anySignal(request.signal, scope.signal);
  const ready = { ...request, headers, timeoutMs: timeLeft(), signal };

  const carried = await throughWebService(client, ready, scope);
  const outcome = carried ?? (await throughExit(client, { ...ready, timeoutMs: timeLeft() }, scope));
  // A device that was reset forgets its tokens long before they end.
  if (token && isTokenRefused(outcome.result)) dropToken(client.deviceSn, token);
  return outcome;
}

async function throughExit(client: RequestingClient, request: DeviceRequest, scope: RequestScope): Promise<Outcome> {
  const { path, bytes, disableFailover, requiredContract } = request;
  // Only the web service says whether the device serves it.
  if (requiredContract) throw new ReplacementContractUnavailableError(requiredContract);
  const begun = Date.now();
  const result = await localHttp({
    ...request,
    ...routed(client, path, disableFailover),
    ...(bytes && { responseType: "base64", truncate: bytes.truncate }),
  }).catch((error: unknown) => {
    // It rejects only before anything was sent; when the session ended meanwhile, that is told instead.
    if (scope.isCurrent()) throw error;
    return failure(String(error), "unknown", false, begun);
  });
  if (!result.ok || result.bodyBase64 === undefined) return { result };
  const { bodyBase64, ...answer } = result;
  return { result: { ...answer, bytes: fromBase64(bodyBase64) ?? new Uint8Array() } };
}

async function throughWebService(
  client: RequestingClient,
  request: DeviceRequest & { timeoutMs: number },
  scope: RequestScope,
): Promise<Outcome | undefined> {
  const begun = Date.now();
  let isDispatched = false;
  const onDispatch = () => {
    isDispatched = true;
    request.onDispatch?.();
  };
  try {
    const { isCurrent } = scope;
    const carried = await hostWebService.carry({
      ...request,
      path: theirAddress(request.path),
      client,
      kind: "json",
      isCurrent,
      onDispatch,
    });
    if (!carried) return undefined;
    const { response, authRejectedBeforeExecution: rejected } = carried;
    const { bytes, truncated } = await readBoundedBytes(response, request.maxBytes, request.bytes?.truncate);
    const head = { ok: true, status: response.status, headers: Object.fromEntries(response.headers) } as const;
    const body = request.bytes ? { body: "", bytes, truncated } : { body: new TextDecoder().decode(bytes) };
    return { result: { ...head, ...body, elapsedMs: Date.now() - begun }, rejected };
  } catch (error) {
    if (error instanceof ResponseTooLarge) return { result: failure(error.message, "response_too_large", true, begun) };
    if (error instanceof LocalTransportError) {
      const { message, transportCode, stage, requestMayHaveReachedServer } = error;
      const told = failure(message, transportCode, requestMayHaveReachedServer, begun);
      return { result: { ...told, errorStage: stage } };
    }
    const message = (error instanceof Error && error.message) || "web-service transport failed";
    return { result: failure(message, "unknown", isDispatched, begun) };
  }
}

const failure = (error: string, errorCode: TransportCode, isDispatched: boolean, begun: number): LocalHttpFailure => ({
  ok: false,
  error,
  errorCode,
  errorStage: isDispatched ? "response_body" : "connect",
  requestMayHaveReachedServer: isDispatched,
  elapsedMs: Date.now() - begun,
});

/** The envelope can say it alone. What may be refused as well is the account's cloud token beside the device's own. */
function isTokenRefused(result: DeviceResult): boolean {
  if (!result.ok || result.headers["x-morvane-cloud-auth-error"]) return false;
  if (result.status === 401) return true;
  const refusal = refusalIn(result);
  return isRecord(refusal) && refusal["code"] === 401;
}

const LONGEST_REFUSAL = 4096;

/** What the device wrote in place of what was asked for; its status doesn't always say so. */
function refusalIn(result: DeviceResult): unknown {
  if (!result.ok) return undefined;
  const isShort = result.body !== "" && result.body.length <= LONGEST_REFUSAL;
  if (result.status < 400 && !isShort) return undefined;
  return readJson(result.body || new TextDecoder().decode(result.bytes), anything);
}

/** Fires with the first of both; with one of them it is that one. */
export function anySignal(a: AbortSignal | undefined, b: AbortSignal | undefined): AbortSignal | undefined {
  return a && b ? AbortSignal.any([a, b]) : (a ?? b);
}
