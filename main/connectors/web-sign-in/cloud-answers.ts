/** What the cloud may answer during a sign-in. Whatever names another place, attempt or service is refused. */
import {
  boundedString,
  MAX_IDENTIFIER_BYTES,
  MAX_URL_BYTES,
  WEB_SESSION_CAPABILITY,
  WEB_SESSION_VERSION,
} from "#shared/connector-web-session.ts";
import { isRecord } from "#shared/readers.ts";

const MAX_COMPLETION_CAPABILITY_BYTES = 4096;
const AGENT_PATH = "/agent/v1/api/connectors/auth-sessions/";
const PUBLIC_PATH = "/public/v1/api/connectors/auth-sessions/";
const FLOWS = ["browser_session_qr", "client_webview_capture"];

const id = (value: unknown) => boundedString(value, MAX_IDENTIFIER_BYTES);
const address = (value: unknown) => boundedString(value, MAX_URL_BYTES);
const isLoopbackHost = (host: string) => /^(127(\.\d{1,3}){3}|localhost|\[::1\])$/.test(host);

/** The origin of a cloud that this application belongs to; undefined for any other place. */
export function validateGatewayBaseURL(value: unknown, gateways: ReadonlySet<string>, loopback: boolean) {
  const url = URL.parse(address(value) ?? "");
  if (!url || url.username || url.password || url.search || url.hash || url.pathname !== "/") return undefined;
  const mayBeHere = loopback && /^https?:$/.test(url.protocol) && isLoopbackHost(url.hostname);
  return gateways.has(url.origin) || mayBeHere ? url.origin : undefined;
}

/** The path, when the address leads exactly there on the gateway. */
export function exactEndpoint(baseURL: string, candidate: unknown, pathname: string): string | undefined {
  const url = URL.parse(address(candidate) ?? "", baseURL);
  const fits = url?.origin === baseURL && !url.username && !url.password && !url.search && !url.hash;
  return candidate !== "" && fits && url.pathname === pathname ? pathname : undefined;
}

/** In milliseconds from when the cloud answered, by its own clock: this computer's may be wrong. */
function timeLeft(expiresAt: unknown, answeredAt: number): number | undefined {
  const left = Date.parse(id(expiresAt) ?? "") - answeredAt;
  return left > 0 ? left : undefined;
}

const hasCapability = (data: Record<string, unknown>) =>
  data["client_capability"] === WEB_SESSION_CAPABILITY && data["client_capability_version"] === WEB_SESSION_VERSION;

/** An attempt that the cloud has opened. Addresses on the cloud are paths. */
export type OpenedAttempt = {
  state: string;
  statusPath: string;
  cancelPath: string;
  claimPath: string;
  loginURL: string;
  expiresAt: string;
  authFlow: string;
};

export function validateAuthorizeData(
  baseURL: string,
  data: Record<string, unknown>,
  answeredAt: number,
): OpenedAttempt | undefined {
  const state = id(data["state"]);
  if (!state) return undefined;
  const place = (field: string, step: string) =>
    exactEndpoint(baseURL, data[field], `${AGENT_PATH}${encodeURIComponent(state)}/${step}`);
  const statusPath = place("status_url", "status");
  const cancelPath = place("cancel_url", "cancel");
  const claimPath = place("claim_url", "claim-completion");
  const authorizeURL = address(data["authorize_url"]);
  const expiresAt = id(data["expires_at"]);
  const authFlow = data["auth_flow"];
  if (!statusPath || !cancelPath || !claimPath || !authorizeURL || !expiresAt) return undefined;
  if (timeLeft(expiresAt, answeredAt) === undefined || data["auth_type"] !== "web_session") return undefined;
  if (typeof authFlow !== "string" || !FLOWS.includes(authFlow) || !hasCapability(data)) return undefined;
  const loginURL = address(data["login_url"]) ?? authorizeURL;
  return { state, statusPath, cancelPath, claimPath, loginURL, expiresAt, authFlow };
}

/** The right to complete an attempt, which only the host has. */
export type Claim = { completionCapability: string; completionPath: string; timeLeft: number };

export function validateClaimData(
  baseURL: string,
  state: string,
  data: Record<string, unknown>,
  answeredAt: number,
): Claim | undefined {
  const completionCapability = boundedString(data["completion_capability"], MAX_COMPLETION_CAPABILITY_BYTES, {
    rejectWhitespace: true,
  });
  const path = `${PUBLIC_PATH}${encodeURIComponent(state)}/complete-web-session`;
  const completionPath = exactEndpoint(baseURL, data["completion_url"], path);
  const left = timeLeft(data["expires_at"], answeredAt);
  if (data["state"] !== state || !completionCapability || !completionPath || !left) return undefined;
  return hasCapability(data) ? { completionCapability, completionPath, timeLeft: left } : undefined;
}

export type Completion = { connection_id: string; credential_generation: number; connection_updated_at: string };

export function validateCompletionData(state: string, providerID: string, data: unknown): Completion | undefined {
  if (!isRecord(data) || data["state"] !== state || data["status"] !== "active") return undefined;
  if (id(data["provider_id"]) !== providerID) return undefined;
  if (data["error_code"] !== undefined && !id(data["error_code"])) return undefined;
  const connection = id(data["connection_id"]);
  const generation = data["credential_generation"];
  const updatedAt = id(data["connection_updated_at"]);
  if (!connection || !Number.isSafeInteger(generation) || (generation as number) < 1) return undefined;
  if (!updatedAt || Number.isNaN(Date.parse(updatedAt))) return undefined;
  return { connection_id: connection, credential_generation: generation as number, connection_updated_at: updatedAt };
}
