import { officialProvider } from "./authorization-rules.ts";
import type { ConnectorAuthorization, ConnectorAuthorizationStatus } from "./records.ts";

/** An attempt to connect an account that an agent has begun, and whose user goes on with it by a link in the reply. */
export type ChatConnectorAuthorization = { provider: "feishu" | "lark"; state: string };

const START = "/workspace/connectors?";
const PLACEHOLDER = "https://links.invalid";
const LONGEST = 512;
const STATE = /^[\w-]{16,128}$/;
const KEYS = "authorizationState,connectorProvider";

/** What such a link names; undefined for any other. All else comes from the cloud. */
export function chatConnectorAuthorizationFromLink(href: string): ChatConnectorAuthorization | undefined {
  const url = href.length <= LONGEST && href.startsWith(START) ? URL.parse(href, PLACEHOLDER) : null;
  if (url?.origin !== PLACEHOLDER || url.pathname !== "/workspace/connectors" || href.includes("#")) return undefined;
  if ([...url.searchParams.keys()].toSorted().join() !== KEYS) return undefined;
  const provider = url.searchParams.get("connectorProvider");
  const state = url.searchParams.get("authorizationState") ?? "";
  return (provider === "feishu" || provider === "lark") && STATE.test(state) ? { provider, state } : undefined;
}

/**
 * The attempt as the cloud tells of it, to whom it belongs alone. Without an address there is nothing left to do for the
 * user. Throws when it can't go on.
 */
export function prepareChatConnectorAuthorization(
  { provider, state }: ChatConnectorAuthorization,
  status: ConnectorAuthorizationStatus,
  now = Date.now(),
): { completed: boolean; authorization: ConnectorAuthorization } {
  if (status.state !== state || status.provider_id !== provider || !STATE.test(state))
    throw new Error("connector_authorization_state_invalid");
  const isOver = status.status === "consumed" || status.status === "active";
  const completed = isOver && (status.connection_id ?? "").trim() !== "";
  if (!completed) {
    if (status.status !== "pending" && status.status !== "exchanging")
      throw new Error("connector_authorization_not_pending");
    if (!(Date.parse(status.expires_at ?? "") > now)) throw new Error("connector_authorization_expired");
    if (officialProvider(status.authorize_url, status.authorization_method) !== provider)
      throw new Error("connector_authorization_url_invalid");
  }
  const { authorization_method: method, authorization_step: step, poll_interval_ms: interval } = status;
  return {
    completed,
    authorization: {
      state,
      ...placeOf(state),
      requested_provider_id: provider,
      authorize_url: completed ? "" : (status.authorize_url ?? ""),
      expires_at: status.expires_at ?? "",
      auth_type: "oauth",
      auth_flow: "oauth_redirect",
      ...(method !== undefined && { authorization_method: method }),
      ...(step !== undefined && { authorization_step: step }),
      ...(interval !== undefined && { poll_interval_ms: interval }),
    },
  };
}

/** Where the cloud is asked about such an attempt, and where it is cancelled. */
export function placeOf(state: string): { status_url: string; cancel_url: string } {
  const place = `/agent/v1/api/connectors/oauth-states/${encodeURIComponent(state)}`;
  return { status_url: `${place}/status`, cancel_url: `${place}/cancel` };
}
