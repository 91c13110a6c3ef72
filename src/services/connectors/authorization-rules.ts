/** What an attempt to connect an account is, and where on the cloud it is asked about and cancelled. */
import type { ConnectorAuthorization, ConnectorAuthorizationStatus } from "./records.ts";

export type ConnectorAuthorizationRoute = "external_oauth" | "desktop_web_session" | "unsupported";
type Kind = Pick<ConnectorAuthorization, "auth_type" | "auth_flow">;

const BASE = "/agent/v1/api/connectors";
/** Only reads paths; it can never be reached. */
const PLACEHOLDER = "https://paths.invalid";
const WINDOW_FLOWS = ["browser_session_qr", "client_webview_capture"];
const LONGEST_ADDRESS = 16_384;

export function connectorAuthorizationRoute({ auth_type: type, auth_flow: flow }: Kind): ConnectorAuthorizationRoute {
  const isWindow = flow !== undefined && WINDOW_FLOWS.includes(flow);
  const isRedirect = flow === undefined || flow === "oauth_redirect";
  if ((type === undefined || type === "oauth") && isRedirect) return "external_oauth";
  if ((type === undefined && isWindow) || (type === "web_session" && (isWindow || flow === undefined))) {
    return "desktop_web_session";
  }
  return "unsupported";
}

/** An older cloud doesn't say what an attempt is. */
export function connectorAuthorizationCancelFamilies(authorization: Kind): string[] {
  if (authorization.auth_type === undefined && authorization.auth_flow === undefined) {
    return ["oauth-states", "auth-sessions"];
  }
  const families = { external_oauth: ["oauth-states"], desktop_web_session: ["auth-sessions"], unsupported: [] };
  return families[connectorAuthorizationRoute(authorization)];
}

type Placed = Pick<ConnectorAuthorization, "state" | "status_url" | "cancel_url"> & Kind;

/** Only a path that belongs to this very attempt is ever asked; the answer's own origin never counts. */
export function connectorAuthorizationCancelPath(authorization: Placed): string | undefined {
  const state = authorization.state.trim();
  const address = authorization.cancel_url?.trim();
  // oxlint-disable-next-line no-control-regex -- they are what is looked for
  if (!state || state.length > 512 || /[\u0000-\u001f\u007f]/.test(state)) return undefined;
  if (!address || address.length > 2048) return undefined;
  const url = URL.parse(address, PLACEHOLDER);
  if (!url || url.search || url.hash) return undefined;
  return connectorAuthorizationCancelFamilies(authorization)
    .map((family) => `${BASE}/${family}/${encodeURIComponent(state)}/cancel`)
    .find((path) => path === url.pathname);
}

export function connectorAuthorizationStatusPath({ state, status_url: address = "" }: Placed): string {
  const pathIn = (family: string) => `${BASE}/${family}/${encodeURIComponent(state)}/status`;
  const url = address.trim() ? URL.parse(address.trim(), PLACEHOLDER) : null;
  const known = url && ["oauth-states", "auth-sessions"].map(pathIn).includes(url.pathname);
  return known ? url.pathname + url.search : pathIn("auth-sessions");
}

export const isFeishuFamilyProvider = (id: string | undefined): id is "feishu" | "lark" =>
  id === "feishu" || id === "lark";

const isOpen = (status: string) => status === "pending" || status === "exchanging";

const FEISHU_HOSTS = {
  feishu: { feishu_app_registration: "open.feishu.cn", device_code: "accounts.feishu.cn" },
  lark: { feishu_app_registration: "open.larksuite.com", device_code: "accounts.larksuite.com" },
} as const;
const FEISHU_PATHS = { feishu_app_registration: "/page/cli", device_code: "/oauth/v1/device/verify" } as const;

/** Whose page an address is, when it is one on which a Feishu or Lark user confirms a code. */
export function officialProvider(raw: unknown, method: string | undefined): "feishu" | "lark" | undefined {
  if (method !== "feishu_app_registration" && method !== "device_code") return undefined;
  const url = typeof raw === "string" && raw.length <= LONGEST_ADDRESS ? URL.parse(raw) : null;
  if (!url || url.protocol !== "https:" || url.username || url.password || url.hash) return undefined;
  if (url.pathname !== FEISHU_PATHS[method]) return undefined;
  if (!url.searchParams.get("user_code") && !url.searchParams.get("flow_id")) return undefined;
  return (["feishu", "lark"] as const).find((provider) => url.host === FEISHU_HOSTS[provider][method]);
}

/**
 * Once Feishu has made the application, the same attempt goes on with a code that the user confirms. Undefined while
 * nothing has changed.
 */
export function feishuAuthorizationContinuation(
  authorization: ConnectorAuthorization,
  status: ConnectorAuthorizationStatus,
  now = Date.now(),
  expectedProviderId = authorization.requested_provider_id,
): ConnectorAuthorization | undefined {
  const goesOn =
    authorization.authorization_method === "feishu_app_registration" &&
    status.authorization_step === "user_authorization" &&
    status.authorization_method === "device_code" &&
    isOpen(status.status);
  if (!goesOn) return undefined;
  const isSame = status.state === authorization.state && status.provider_id === expectedProviderId;
  if (!isSame || !isFeishuFamilyProvider(expectedProviderId)) throw new Error("feishu_authorization_state_mismatch");
  const [ends, last] = [Date.parse(status.expires_at ?? ""), Date.parse(authorization.expires_at)];
  if (!(ends > now && ends <= last)) throw new Error("feishu_authorization_deadline_invalid");
  if (officialProvider(status.authorize_url, "device_code") !== expectedProviderId) {
    throw new Error("feishu_authorization_url_invalid");
  }
  const { launch: _launch, ...kept } = authorization;
  const interval = status.poll_interval_ms ?? authorization.poll_interval_ms;
  return {
    ...kept,
    authorization_method: "device_code",
    authorization_step: "user_authorization",
    authorize_url: status.authorize_url ?? "",
    expires_at: status.expires_at ?? "",
    ...(interval !== undefined && { poll_interval_ms: interval }),
  };
}
