import { captureHttpFailure } from "../crash-reporting/index.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { isRead } from "#shared/local-http.ts";
import { plainRecord, type Reader, readJson } from "#shared/readers.ts";
import { theirAddress } from "#shared/unconfirmed.ts";
import { isBareRefusal } from "#shared/bare-refusal.ts";
import { httpFetch } from "#src/utils/qcap/index.ts";
import {
  requireNoOtherSession,
  resolveCloudBaseForRequest,
  session,
  standingNow,
  tokenStorage,
} from "#src/utils/session/index.ts";
import { noteUnchanged } from "../local-server/settled.ts";
import { forgetAiToken } from "./ai-access.ts";
import { getAiAccessToken, getAiAccessTokenOptional, hasAgentAccessToken } from "./ai-session.ts";
import { refreshTokenViaAuthProxy, replaceAccessToken } from "./device-tokens.ts";
import { sendRenewing } from "./renewal.ts";

const REQUEST_TIMEOUT_MS = 15_000;

type TokenKind = "agent" | "device";
export type RequestOptions = {
  method?: string;
  /** Sent as JSON. */
  body?: unknown;
  headers?: Record<string, string>;
  signal?: AbortSignal | undefined;
  timeoutMs?: number;
  /** For calls that come before the sign-in. */
  skipAuth?: boolean;
  /** "agent" sends the token for the AI services, "device" the one for account and devices. */
  authToken?: TokenKind | "auto";
  /** Default true: a refusal after which no other token is to be had reports the session expired. */
  markSessionExpiredOn401?: boolean;
};

/** The whole answer; most callers read `data`, lists also `meta`. */
export type CloudAnswer = Record<string, unknown> & { data?: unknown; meta?: unknown };
const cloudAnswer: Reader<CloudAnswer> = plainRecord;

/** The cloud refused a request or answered something unreadable. `data` is the whole answer. */
export class ApiError extends Error {
  override readonly name = "ApiError";
  readonly status: number;
  readonly code: string | number | undefined;
  readonly data: CloudAnswer | undefined;

  constructor(status: number, data: CloudAnswer | undefined) {
    const { message, code } = data ?? {};
    super(typeof message === "string" && message ? message : `HTTP ${status}`);
    this.status = status;
    this.code = typeof code === "string" || typeof code === "number" ? code : undefined;
    this.data = data;
  }
}
export const isApiError = (error: unknown): error is ApiError => error instanceof ApiError;

/** By address, the fresh token that was refused there, too. Another one helps as little, and pages ask again and again. */
const refusedAnyway = new BoundedMap<string, string>(64);

/** Asks the cloud's services below "/agent/v1/api/" and "/v1/api/". */
export const request = (path: string, options: RequestOptions = {}): Promise<CloudAnswer> =>
  ask(path, options).catch((error: unknown) => {
    throw isRead(options.method ?? "GET") ? noteUnchanged(error) : error;
  });

async function ask(path: string, options: RequestOptions): Promise<CloudAnswer> {
  const { authToken = "auto", markSessionExpiredOn401: marks = true, skipAuth = false } = options;
  if (skipAuth || !tokenStorage.hasSession()) return read(await send(path, options));
  const standing = standingNow();
  const { kind, token } = await getInitialAuthToken(path, authToken, marks);
  standing.check();
  const address = path.replace(/\?.*/s, "");
  let [isWithoutToken, fresh]: [boolean, string | undefined] = [false, undefined];
  const response = await sendRenewing(standing, token, {
    send: (token) => send(path, options, token),
    isRefused: ({ status }) => status === 401 && (token === undefined || refusedAnyway.get(address) !== token),
    replace: async (refused) => {
      fresh = await refreshAuthToken(kind, marks, refused);
      isWithoutToken = !fresh;
      return fresh;
    },
  });
  requireNoOtherSession(standing);
  if (response.status === 401 && fresh) refusedAnyway.set(address, fresh);
  // Whoever has just got a token is signed in. A service that refuses it, too, has troubles of its own.
  if (isWithoutToken && marks) session.reportExpired("cloud request: unauthorized");
  return read(response);
}

async function send(path: string, options: RequestOptions, token?: string): Promise<Response> {
  const { method = "GET", body, headers, signal, timeoutMs = REQUEST_TIMEOUT_MS } = options;
  const limit = AbortSignal.timeout(timeoutMs);
  const begun = performance.now();
  const failed = (reason: string, status?: number) =>
    captureHttpFailure({ method, path, reason, status, durationMs: performance.now() - begun });
  const asked = httpFetch(resolveCloudBaseForRequest() + theirAddress(path), {
    method,
    headers: {
      Accept: "application/json",
      ...(body !== undefined && { "Content-Type": "application/json" }),
      ...headers,
      ...(token && { Authorization: `Bearer ${token}` }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  try {
    const response = await asked;
    if (response.status >= 500) failed("server_error", response.status);
    return response;
  } catch (error) {
    // Whoever gives up by himself hasn't met a failure.
    if (!signal?.aborted) failed(limit.aborted ? "timed_out" : "unreachable");
    throw error;
  }
}

/** Of services of several ages. */
const GOOD_CODES: ReadonlySet<unknown> = new Set([undefined, null, 0, "0", 200, "ok"]);

async function read(response: Response): Promise<CloudAnswer> {
  const json = await response.text();
  const answer = readJson(json || "{}", cloudAnswer);
  const { success, code } = answer ?? {};
  const isRefused = isBareRefusal(answer) || success === false || !GOOD_CODES.has(code);
  if (!response.ok || !answer || isRefused) throw new ApiError(response.status, answer);
  return answer;
}

const isServerApiPath = (path: string) => /^\/(agent\/)?v1\/api\//.test(path);

/** Which of the account's tokens a request carries. */
export async function getInitialAuthToken(
  path: string,
  preference: TokenKind | "auto",
  expireSessionOnAgentFailure: boolean,
): Promise<{ kind: TokenKind; token: string | undefined }> {
  if (preference === "agent" || (preference === "auto" && isServerApiPath(path) && hasAgentAccessToken())) {
    const token = await (expireSessionOnAgentFailure ? getAiAccessToken() : getAiAccessTokenOptional());
    return { kind: "agent", token };
  }
  const stored = () =>
    (preference === "device" ? undefined : tokenStorage.getIdToken()) ?? tokenStorage.getAccessToken();
  const isStale = stored() === undefined || tokenStorage.isTokenExpiringSoon();
  if (isStale && tokenStorage.getRefreshToken()) await refreshTokenViaAuthProxy();
  return { kind: "device", token: stored() };
}

/** The token with which a request to this path would go, for what the host asks of the cloud in the user's name. */
export const accessTokenForRequest = async (path: string): Promise<string | undefined> =>
  (await getInitialAuthToken(path, "auto", true)).token;

/** Another one in place of one that was refused. */
export async function refreshAuthToken(
  kind: TokenKind,
  expireSessionOnAgentFailure: boolean,
  refused: string | undefined,
): Promise<string | undefined> {
  if (kind === "device") {
    // The id token opens no more doors than the access token, and goes with the next refresh.
    const isIdToken = refused !== undefined && refused === tokenStorage.getIdToken();
    return isIdToken ? (await refreshTokenViaAuthProxy())?.access_token : replaceAccessToken(refused);
  }
  forgetAiToken(refused);
  return expireSessionOnAgentFailure ? getAiAccessToken() : getAiAccessTokenOptional();
}
