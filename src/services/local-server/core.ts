import { replacementContractObserved } from "#shared/device-contracts.ts";
import { isRead } from "#shared/local-http.ts";
import { DEVELOPMENT_DEVICE_TOKEN, LOCAL_SERVER_PORT } from "#src/constants/local-server.ts";
import { credentialFor } from "#src/services/account/index.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";
import { SessionBoundaryError, tokenStorage } from "#src/utils/session/index.ts";
import { raceLocalServerRequestWithAbort } from "./abort.ts";
import { dataOf, failureIn, transportError } from "./answer.ts";
import { chatSocketAddress } from "./chat-socket-address.ts";
import { type CloudAudience, getCloudForwardAuthToken } from "./auth/cloud-forward-token.ts";
import { baseUrlOf, type ClientAddress, liveBaseUrl, routed } from "./device-address.ts";
import { dropToken, isPresenceProven, keepToken, usableToken } from "./auth/device-tokens.ts";
import { beginRequestLine } from "./diagnostic-line.ts";
import { LocalHttpError } from "./errors.ts";
import { followEvents, type SseOptions } from "./events/event-stream.ts";
import { coalescedExchange, exchangeToken } from "./auth/exchange.ts";
import { bindDeviceErrorScope, captureDeviceErrorScope } from "./failures/feedback.ts";
import { fileAddresses, normalizeNasPath } from "./file-addresses.ts";
import { gatewayCapability, knownGatewayCapability } from "./gateway-capability.ts";
import { capabilitiesIn, type CapabilityOptions, fetchIdentity, probeGatewayReadiness } from "./probes.ts";
import {
  ask,
  type DeviceRequest,
  type DeviceResult,
  type Dispatch,
  type RequestingClient,
  type RequestLimits,
} from "./request-path.ts";
import { noteUnchanged } from "./settled.ts";
import { hostWebService } from "./web-service/host-web-service.ts";

export type RawFetchOptions = RequestLimits &
  Dispatch &
  Pick<
    DeviceRequest,
    "requiredContract" | "retryUnavailable" | "disableFailover" | "changesNothing" | "onUploadProgress"
  > & {
    /** With its query. */
    path: string;
    method?: string | undefined;
    /** Sent as JSON; a form goes as it is. */
    body?: unknown;
    headers?: Record<string, string> | undefined;
    withAuth?: boolean | undefined;
    /** HTTP statuses that are an answer, beside those that say that it is done. */
    acceptedHttpStatuses?: readonly number[] | undefined;
  };

export type RequestOptions = RequestLimits & {
  method?: string | undefined;
  body?: string | FormData | Blob | undefined;
  headers?: Record<string, string> | undefined;
  acceptedHttpStatuses?: readonly number[] | undefined;
  /** With `raw`: a longer body is cut at `maxBytes`. */
  truncateToMaxBytes?: boolean | undefined;
  disableFailover?: boolean | undefined;
};

export type EnsureAuthOptions = {
  timeoutMs?: number | undefined;
  /** Only proves that the account may use the device, while this holds. */
  presenceIsCurrent?: (() => boolean) | undefined;
};

/** Marks an answer that was cut. */
export const TRUNCATED_HEADER = "x-morvane-truncated";

const JSON_TYPE = { "Content-Type": "application/json" };
const DEVELOPMENT_TOKEN_S = 86_400;

/** What every part of a client is made of: one device at one address. Building it sends nothing. */
export function createLocalServerCore(
  ipOrBaseUrl: string,
  deviceSn: string,
  port = LOCAL_SERVER_PORT,
  managed = false,
) {
  const address: ClientAddress = { deviceSn, baseUrl: baseUrlOf(ipOrBaseUrl, port), managed };
  const { closePlayPath, ...files } = fileAddresses(address);

  async function ensureAuth({ timeoutMs, presenceIsCurrent }: EnsureAuthOptions = {}): Promise<void> {
    if (presenceIsCurrent?.() === false) throw new SessionBoundaryError();
    if (DEVELOPMENT_DEVICE_TOKEN && !usableToken(deviceSn))
      keepToken(deviceSn, DEVELOPMENT_DEVICE_TOKEN, Date.now() / 1000 + DEVELOPMENT_TOKEN_S);
    if (usableToken(deviceSn)) return;
    if (!presenceIsCurrent) return coalescedExchange(address, timeoutMs);
    if (isPresenceProven(deviceSn)) return;
    const expectedAccountId = tokenStorage.getUserSub()?.trim() ?? "";
    await exchangeToken(address, {
      expectedAccountId,
      isCurrent: presenceIsCurrent,
      presenceOnly: true,
      timeoutMs,
    });
  }

  const client: RequestingClient = {
    ...address,
    token: async (timeoutMs) => {
      await ensureAuth({ timeoutMs });
      const token = usableToken(deviceSn);
      if (!token) throw new Error("缺少 access_token（请先 ensureAuth）");
      return token;
    },
    renewToken: async ({ accountId, isCurrent, commit }) => {
      dropToken(deviceSn);
      await exchangeToken(address, { expectedAccountId: accountId, isCurrent, credentialCommit: commit });
    },
  };

  async function perform<T>(request: DeviceRequest, read: (result: DeviceResult) => T): Promise<T> {
    const note = beginRequestLine(request.method, request.path);
    const scope = captureDeviceErrorScope(address);
    let result: DeviceResult | undefined;
    try {
      result = await raceLocalServerRequestWithAbort(() => ask(client, request), request.signal);
      const value = read(result);
      note({ result });
      return value;
    } catch (error) {
      note({ result, error });
      if (request.changesNothing || isRead(request.method)) noteUnchanged(error);
      bindDeviceErrorScope(error, scope);
      throw error;
    }
  }

  /** One call with a JSON body. Answers the data of the device's envelope. */
  function rawFetch({ body, headers, method = "GET", withAuth, acceptedHttpStatuses, ...rest }: RawFetchOptions) {
    const form = body instanceof FormData ? body : undefined;
    const isJson = body !== undefined && !form;
    const request: DeviceRequest = {
      ...rest,
      method: method.toUpperCase(),
      headers: { ...headers, ...(isJson && JSON_TYPE) },
      body: isJson ? JSON.stringify(body) : form,
      withAuth: withAuth ?? false,
    };
    return perform(request, (result) => dataOf(result, acceptedHttpStatuses));
  }

  /**
   * One call with a body that is ready to be sent. Answers the data of the device's envelope; with `raw` the answer
   * itself, in which a body beyond `maxBytes` has become status 413 unless it may be cut.
   */
  function request(path: string, init: RequestOptions & { raw: true }): Promise<Response>;
  function request(path: string, init?: RequestOptions): Promise<unknown>;
  function request(path: string, { raw, ...init }: RequestOptions & { raw?: true } = {}): Promise<unknown> {
    const { method = "GET", headers, body, acceptedHttpStatuses, truncateToMaxBytes, ...limits } = init;
    const prepared: DeviceRequest = {
      ...limits,
      path,
      method: method.toUpperCase(),
      headers: withContentType(headers, body),
      body,
      withAuth: true,
      bytes: raw && { truncate: truncateToMaxBytes ?? false },
    };
    return perform(prepared, (result) => (raw ? responseOf : dataOf)(result, acceptedHttpStatuses));
  }

  return {
    ...files,
    deviceSn,
    baseUrl: address.baseUrl,
    rawFetch,
    request,
    /** Runs an operation that reports its progress. Answers the data of its end. */
    sseRequest: (method: string, path: string, body?: unknown, options?: SseOptions) =>
      followEvents(client, { method, path, body }, options),
    ensureAuth,
    getAuthToken: (): string | undefined => usableToken(deviceSn),
    /**
     * With this the device calls the cloud in the user's name; it goes along in the header "X-Cloud-Authorization".
     * Undefined when the account has none.
     */
    getCloudForwardAuthToken: async (forceRefresh?: boolean, audience?: CloudAudience) =>
      credentialFor(deviceSn, await getCloudForwardAuthToken(forceRefresh, audience)),
    normalizeNasPath,
    /** For the pictures that the device's records name. */
    resolveAgentAvatarUrl: files.resolveMediaThumbnailUrl,

    /** Where the chat of an agent, or of one of its sessions, is spoken. */
    buildChatWsUrl: async (agentId?: string | null, sessionId?: string | null): Promise<string> => {
      if (!usableToken(deviceSn)) await coalescedExchange(address);
      const token = usableToken(deviceSn);
      if (!token) throw new Error("no access token after exchange");
      return chatSocketAddress(await liveBaseUrl(address), token, agentId, sessionId);
    },
    /** Tells the device that a film isn't watched any more. Never fails. */
    closePlay: async (uniKey: string, path: string): Promise<void> => {
      const closing = { ...routed(address, closePlayPath(uniKey, path)), method: "POST", keepalive: true };
      await localHttp(closing).catch(() => {});
    },

    fetchIdentity: (options?: { timeoutMs?: number }) => fetchIdentity(address, options),
    probeGatewayReadiness: (options?: { timeoutMs?: number }) => probeGatewayReadiness(address, options),
    checkHealth: async (options?: { timeoutMs?: number }): Promise<boolean> =>
      (await probeGatewayReadiness(address, options)) === "ready",
    getRuntimeCapabilities: async (options: CapabilityOptions = {}): Promise<string[]> =>
      capabilitiesIn(await rawFetch({ path: "/health", timeoutMs: options.timeoutMs ?? 3000 }), options),

    /** Whether the device announces a newer form of a feature. */
    observesReplacementContract: async (contract: string): Promise<boolean> =>
      replacementContractObserved(await gatewayCapability(address), contract),
    observesReplacementContractSync: (contract: string): boolean =>
      replacementContractObserved(knownGatewayCapability(address), contract),
    /** Whether this client's requests may use it. */
    supportsReplacementContract: (contract: string): Promise<boolean> => hostWebService.admits(address, contract),
  };
}

export type LocalServerCore = ReturnType<typeof createLocalServerCore>;

/** The caller's own type counts. */
function withContentType(headers: Record<string, string> = {}, body: RequestOptions["body"]): Record<string, string> {
  const isNamed = Object.keys(headers).some((name) => name.toLowerCase() === "content-type");
  if (isNamed || body === undefined || body instanceof FormData) return headers;
  if (!(body instanceof Blob)) return { ...headers, ...JSON_TYPE };
  return { ...headers, "Content-Type": body.type || "application/octet-stream" };
}

function responseOf(result: DeviceResult, accepted: readonly number[] = []): Response {
  if (!result.ok && result.errorCode === "response_too_large") return new Response(null, { status: 413 });
  if (!result.ok) throw transportError(result);
  const { status, headers, bytes, truncated } = result;
  if ((status < 200 || status > 299) && !accepted.includes(status))
    throw failureIn({ ...result, body: new TextDecoder().decode(bytes) }) ?? new LocalHttpError(status);
  return new Response([204, 205, 304].includes(status) ? null : bytes, {
    status,
    headers: { ...headers, ...(truncated && { [TRUNCATED_HEADER]: "1" }) },
  });
}
