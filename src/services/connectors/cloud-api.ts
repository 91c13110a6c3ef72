import type { Reader } from "#shared/readers.ts";
import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { nameInLanguage } from "../../utils/connectors/known-services.ts";
import { desktop } from "../../utils/desktop.ts";
import { type CloudAnswer, request } from "../account/index.ts";
import {
  connectorAuthorizationCancelPath,
  connectorAuthorizationStatusPath,
  isFeishuFamilyProvider,
} from "./authorization-rules.ts";
import { type AgentConnectorPolicy, type ConnectorKind, policy, readPolicies } from "./policies/rows.ts";
import {
  type AccountSelection,
  type ConnectorAuthorization,
  type ConnectorAuthorizationStatus,
  type ConnectorProvider,
  readAuthorization,
  readAuthorizationStatus,
  readPagination,
  readProviders,
} from "./records.ts";

const BASE = "/agent/v1/api/connectors";

/** Notes are on the user's own device and computer, and the cloud only knows that this can be. */
export const OBSIDIAN = "obsidian";
/** What the device has of it. Who knows the device joins here. */
export const notesOnDevice = {
  withAccount: (providers: ConnectorProvider[]): Promise<ConnectorProvider[]> => Promise.resolve(providers),
  policyOf: (_agentId: string): Promise<AgentConnectorPolicy | undefined> => Promise.resolve(undefined),
  allow: (_agentId: string, _enabled: boolean): Promise<AgentConnectorPolicy> =>
    Promise.reject(new Error("DEVICE_LOCAL_CONNECTOR_UNAVAILABLE")),
};
const PAGE = 24;
const LARGE_PAGE = 100;
const MOST_PAGES = 20;
const WEB_SESSION = "connector_web_session_v1";
const SIGNED_IN_HERE = ["nas-web-connect", "weread"];

export const connectorCatalogueClientType = (): "desktop" | "web" => (desktop() ? "desktop" : "web");

/** How this application takes part in what the cloud offers. */
export async function connectorCatalogQuery(): Promise<Record<string, string>> {
  const query = { client_type: connectorCatalogueClientType() };
  const offered = await desktop()
    ?.connectorWebSession?.capabilities?.()
    .catch(() => undefined);
  const canSignIn =
    offered?.capability === WEB_SESSION &&
    offered.version === "1" &&
    SIGNED_IN_HERE.every((id) => offered.provider_ids.includes(id));
  return { ...query, ...(canSignIn && { client_capabilities: WEB_SESSION, client_capability_version: "1" }) };
}

export type ConnectorCatalogPage = {
  providers: ConnectorProvider[];
  guide_release: unknown;
  pagination: { has_more: boolean; next_cursor?: string; total?: number };
};
type PageOptions = { pageSize?: number; cursor?: string; query?: string; signal?: AbortSignal | undefined };

export async function listConnectorsPage(options: PageOptions = {}): Promise<ConnectorCatalogPage> {
  const { pageSize = PAGE, cursor, query = "", signal } = options;
  const asked = new URLSearchParams({
    ...(await connectorCatalogQuery()),
    projection: "catalog",
    page_size: String(pageSize),
    ...(cursor && { cursor }),
    ...(query.trim() && { q: query.trim() }),
  });
  const { data, meta } = await request(`${BASE}?${asked}`, { signal });
  const read = readProviders(data);
  if (!read) throw new Error("connector_catalogue_invalid");
  const pagination = readPagination((meta as { pagination?: unknown } | undefined)?.pagination);
  const guide = (data as { guide_release?: unknown }).guide_release;
  const language = getCurrentResolvedLanguage();
  const providers = read.providers.map((one) => ({ ...one, name: nameInLanguage(one.id, one.name, language) }));
  return {
    providers: await notesOnDevice.withAccount(providers),
    guide_release: guide,
    pagination: pagination ?? { has_more: false },
  };
}

/** The services that the cloud can connect, those with accounts first. */
export async function listConnectors(signal?: AbortSignal): Promise<ConnectorProvider[]> {
  const found = new Map<string, ConnectorProvider>();
  const seen = new Set<string>();
  let cursor: string | undefined;
  for (let page = 0; page < MOST_PAGES; page++) {
    const { providers, pagination } = await listConnectorsPage({
      pageSize: LARGE_PAGE,
      signal,
      ...(cursor && { cursor }),
    });
    for (const provider of providers) found.set(provider.id, provider);
    cursor = pagination.next_cursor;
    if (!pagination.has_more || !cursor || seen.has(cursor)) break;
    seen.add(cursor);
  }
  const has = ({ connections }: ConnectorProvider) => Number(connections.length > 0);
  return [...found.values()].toSorted((a, b) => has(b) - has(a));
}

/** Who asks for a sign-in page, and where the browser finds back. */
export async function oauthClient(): Promise<Record<string, string>> {
  const scheme = await desktop()
    ?.connectorCallbackScheme?.()
    .catch(() => null);
  return { client_type: connectorCatalogueClientType(), ...(scheme && { callback_scheme: scheme }) };
}

function dataOf<T>({ data }: CloudAnswer, read: Reader<T>): T {
  const found = read(data);
  if (found === undefined) throw new Error("connector_answer_invalid");
  return found;
}

/** The cloud can't make the application that Feishu asks for. */
export class FeishuUpgradeNeeded extends Error {
  readonly provider: "feishu" | "lark";

  constructor(provider: "feishu" | "lark") {
    super("feishu_upgrade_needed");
    this.provider = provider;
  }
}

type AuthorizeOptions = { signal?: AbortSignal; accountSelection?: AccountSelection };

/** Begins to connect an account. */
export async function authorizeConnector(
  providerId: string,
  { signal, accountSelection }: AuthorizeOptions = {},
): Promise<ConnectorAuthorization> {
  const isFeishu = isFeishuFamilyProvider(providerId);
  const body = {
    ...(await oauthClient()),
    ...(isFeishu && { client_capabilities: ["feishu_auto_application_v1"], client_capability_version: "1" }),
    ...(accountSelection && { account_selection: accountSelection }),
  };
  const answer = await request(`${BASE}/${encodeURIComponent(providerId)}/authorize`, { method: "POST", body, signal });
  const authorization = dataOf(answer, readAuthorization);
  if (!isFeishu) return authorization;
  if (authorization.authorization_method !== "feishu_app_registration") {
    await cancelConnectorAuthorizationSession(authorization).catch(() => {});
    throw new FeishuUpgradeNeeded(providerId);
  }
  return { ...authorization, requested_provider_id: providerId };
}

/** Begins to renew one account. */
export async function reauthorizeConnector(
  connectionId: string,
  { signal, requestedScopes = [] }: { signal?: AbortSignal; requestedScopes?: readonly string[] } = {},
): Promise<ConnectorAuthorization> {
  const body = {
    ...(await oauthClient()),
    ...(requestedScopes.length > 0 && { requested_scopes: requestedScopes }),
  };
  const path = `${BASE}/me/${encodeURIComponent(connectionId)}/reauth`;
  return dataOf(await request(path, { method: "POST", body, signal }), readAuthorization);
}

export async function readConnectorAuthorizationStatus(
  authorization: Parameters<typeof connectorAuthorizationStatusPath>[0],
  signal?: AbortSignal,
): Promise<ConnectorAuthorizationStatus> {
  return dataOf(await request(connectorAuthorizationStatusPath(authorization), { signal }), readAuthorizationStatus);
}

/** Fails when the cloud wouldn't cancel it. What has no place to cancel it ends by itself. */
export async function cancelConnectorAuthorizationSession(
  authorization: Parameters<typeof connectorAuthorizationCancelPath>[0],
): Promise<void> {
  const path = connectorAuthorizationCancelPath(authorization);
  if (path) await request(path, { method: "POST", body: {} });
}

const ofAccount = (connectionId: string) => `${BASE}/me/${encodeURIComponent(connectionId)}`;
export const revokeConnectorAccount = (connectionId: string): Promise<unknown> =>
  request(`${ofAccount(connectionId)}/revoke`, { method: "POST", body: {} });
export const deleteConnectorAccount = (connectionId: string): Promise<unknown> =>
  request(ofAccount(connectionId), { method: "DELETE" });

/** Has the cloud look whether the accounts still work. What it finds comes with the next list. */
export const askForAccountScan = (): Promise<unknown> =>
  request(`${BASE}/refresh-scan`, { method: "POST", body: { reason: "connector_list" } });

/** What was decided for an agent. */
export async function listAgentConnectorPolicies(agentId: string): Promise<AgentConnectorPolicy[]> {
  const [answer, own] = await Promise.all([
    request(`${BASE}/policies/${encodeURIComponent(agentId)}`),
    notesOnDevice.policyOf(agentId),
  ]);
  const { policies } = dataOf(answer, readPolicies);
  return own ? [...policies.filter(({ provider_id: id }) => id !== OBSIDIAN), own] : policies;
}

type PolicyInput = Omit<AgentConnectorPolicy, "updated_at"> & { policy_scope_kind: "user"; policy_scope_id: "" };

export const updateAgentConnectorPolicy = async (
  agentId: string,
  providerId: string,
  input: PolicyInput,
): Promise<AgentConnectorPolicy> => {
  if (providerId === OBSIDIAN) return notesOnDevice.allow(agentId, input.enabled);
  const path = `${BASE}/policies/${encodeURIComponent(agentId)}/${encodeURIComponent(providerId)}`;
  return dataOf(await request(path, { method: "PUT", body: { ...input } }), policy);
};

/** Of something that isn't a service of the catalogue. */
export const updateAgentConnectorTargetPolicy = async (
  agentId: string,
  targetKind: ConnectorKind,
  targetId: string,
  input: PolicyInput,
): Promise<AgentConnectorPolicy> => {
  const path = `${BASE}/policies/${encodeURIComponent(agentId)}/targets/${targetKind}/${encodeURIComponent(targetId)}`;
  const body = { ...input, target_kind: targetKind, target_id: targetId };
  return dataOf(await request(path, { method: "PUT", body }), policy);
};
