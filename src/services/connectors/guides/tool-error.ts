import { isRecord } from "#shared/readers.ts";
import { isKnownService, isSameService, serviceOfToolName } from "../../../utils/connectors/known-services.ts";

/** Why an agent couldn't use a connector, as far as the user can mend it. */
export type ConnectorGuideStatus =
  | "not_connected"
  | "expired"
  | "ambiguous_account"
  | "denied_by_agent_policy"
  | "denied_by_chat_override"
  /** No tool says so: to the device an account that its agents may not use is as good as none. */
  | "off_on_device"
  | "bridge_required"
  | "destructive_confirmation_required"
  | "revoked";

const NEXT_ACTIONS: Record<string, ConnectorGuideStatus> = {
  connect: "not_connected",
  reauth: "expired",
  choose_account: "ambiguous_account",
  open_agent_settings: "denied_by_agent_policy",
  enable_chat_override: "denied_by_chat_override",
  setup_bridge: "bridge_required",
  confirm_destructive: "destructive_confirmation_required",
};
/** What tools and devices call the same. */
const WORDS: Record<string, ConnectorGuideStatus> = {
  ...Object.fromEntries([...Object.values(NEXT_ACTIONS), "revoked" as const].map((status) => [status, status])),
  connector_not_connected: "not_connected",
  missing_connection: "not_connected",
  connector_expired: "expired",
  token_expired: "expired",
  reauth_required: "expired",
  insufficient_scope: "expired",
  connector_revoked: "revoked",
  account_ambiguous: "ambiguous_account",
  policy_denied: "denied_by_agent_policy",
  chat_override_denied: "denied_by_chat_override",
};

const MOST_LEVELS = 6;
const CUSTOM = /^custom_(?:api|mcp):/;

/** A tool call of an agent, as far as it matters here. */
export type ToolCall = {
  name: string;
  status: string;
  detail?: string | undefined;
  connectorError?: unknown;
  provider?: string | undefined;
  errorCode?: string | undefined;
};
type Fields = Record<string, unknown>;

const filled = (value: unknown): string | undefined =>
  typeof value === "string" && value.trim() !== "" && value.length <= 512 ? value.trim() : undefined;

/** Errors come wrapped in errors; the outermost that says something counts. */
function search<T>(value: unknown, find: (fields: Fields) => T | undefined, level = 0): T | undefined {
  if (!isRecord(value) || level >= MOST_LEVELS) return undefined;
  const found = find(value);
  if (found !== undefined) return found;
  for (const name of ["connector_error", "data", "error"]) {
    const inner = search(value[name], find, level + 1);
    if (inner !== undefined) return inner;
  }
  return undefined;
}

const nextActionOf = (fields: Fields): Fields | undefined => {
  const next = fields["nextAction"] ?? fields["next_action"];
  return isRecord(next) ? next : undefined;
};

const statusOfWord = (word: unknown): ConnectorGuideStatus | undefined => {
  const name = filled(word)?.toLowerCase() ?? "";
  return Object.hasOwn(WORDS, name) ? WORDS[name] : undefined;
};

export const connectorStatusFromNextAction = (next: unknown): ConnectorGuideStatus | undefined => {
  const type = (isRecord(next) && filled(next["type"])) || "";
  return Object.hasOwn(NEXT_ACTIONS, type) ? NEXT_ACTIONS[type] : undefined;
};

export const structuredStatusFromError = (error: unknown): ConnectorGuideStatus | undefined =>
  search(
    error,
    (fields) =>
      ["classification", "errorCode", "error_code", "code"]
        .map((name) => statusOfWord(fields[name]))
        .find((status) => status !== undefined) ?? connectorStatusFromNextAction(nextActionOf(fields)),
  );

export const providerFromError = (error: unknown): string | undefined =>
  search(error, ({ provider }) => filled(provider));
export const accountAliasFromError = (error: unknown): string | undefined =>
  search(error, ({ account_alias, accountAlias }) => filled(account_alias) ?? filled(accountAlias));

const SPELLINGS = { connectionId: "connection_id", toolName: "tool_name" } as const;
export const nextActionFieldFromError = (error: unknown, field: keyof typeof SPELLINGS): string | undefined =>
  search(error, (fields) => {
    const read = (from: Fields | undefined) => filled(from?.[field]) ?? filled(from?.[SPELLINGS[field]]);
    return read(nextActionOf(fields)) ?? read(fields);
  });

type ScopeStepUp = { provider: string; connectionId: string; toolName?: string; requestedScopes: string[] };

/** The account may do less than the tool needs. */
export const scopeStepUpActionFromError = (error: unknown): ScopeStepUp | undefined =>
  search(error, (fields) => {
    const next = nextActionOf(fields);
    if (!next || filled(next["type"]) !== "reauth") return undefined;
    const provider = filled(next["provider"]);
    const connectionId = filled(next["connectionId"]) ?? filled(next["connection_id"]);
    const asked = next["requestedScopes"] ?? next["requested_scopes"];
    const requestedScopes = Array.isArray(asked) ? asked.flatMap((scope) => filled(scope) ?? []).slice(0, 64) : [];
    if (!provider || !connectionId || !requestedScopes.length) return undefined;
    const toolName = filled(next["toolName"]) ?? filled(next["tool_name"]);
    return { provider, connectionId, requestedScopes, ...(toolName && { toolName }) };
  });

/** Tools are written "service.action"; some devices write "service_action". */
export function canonicalConnectorToolName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed || trimmed.includes(".")) return trimmed;
  const service = serviceOfToolName(trimmed);
  return service ? `${service}.${trimmed.slice(service.length + 1)}` : trimmed;
}

/** Whether both names are of one tool. Devices write its service before it, the cloud's lists the tool alone. */
export function isSameConnectorTool(service: string, one: string, other = ""): boolean {
  const [a, b] = [one, other].map((name) => {
    const canonical = canonicalConnectorToolName(name.toLowerCase());
    const dot = canonical.indexOf(".");
    return dot > 0 && isSameService(canonical.slice(0, dot), service) ? canonical.slice(dot + 1) : canonical;
  });
  return a === b;
}

export const isConnectorGuideProvider = (provider: string): boolean => {
  const id = provider.trim();
  if (!id || /[\s/\\]/.test(id)) return false;
  return isKnownService(id) || CUSTOM.test(id) || /^[a-z][a-z0-9_:-]*$/.test(id);
};

/** The service that a tool belongs to. */
export function providerOfTool({ provider, name }: Pick<ToolCall, "provider" | "name">): string | undefined {
  if (filled(provider)) return filled(provider);
  const canonical = canonicalConnectorToolName(name);
  const dot = canonical.indexOf(".");
  const service = dot > 0 ? canonical.slice(0, dot) : undefined;
  return service && isKnownService(service) ? service : undefined;
}

export type ParsedToolError = {
  provider: string;
  status: ConnectorGuideStatus;
  accountAlias?: string;
  connectionId?: string;
  toolName?: string;
  requestedScopes?: string[];
};
type Context = { providers: readonly { id: string }[] };

function recordOf({ connectorError, detail }: ToolCall): unknown {
  if (connectorError !== undefined) return connectorError;
  // What a device says at length is no error record.
  if (!detail || detail.length > 65_536 || !detail.trimStart().startsWith("{")) return undefined;
  try {
    return JSON.parse(detail) as unknown;
  } catch {
    return undefined;
  }
}

export function parseConnectorToolError(tool: ToolCall, context?: Context): ParsedToolError | undefined {
  if (tool.status !== "error") return undefined;
  const error = recordOf(tool);
  const status = statusOfWord(tool.errorCode) ?? structuredStatusFromError(error);
  if (!status) return undefined;
  const provider = filled(tool.provider) ?? providerFromError(error) ?? providerOfTool(tool);
  if (!provider || !isConnectorGuideProvider(provider)) return undefined;
  const isKnown =
    isKnownService(provider) ||
    CUSTOM.test(provider) ||
    context?.providers.some(({ id }) => isSameService(id, provider)) === true;
  if (!isKnown) return undefined;
  const stepUp = status === "expired" ? scopeStepUpActionFromError(error) : undefined;
  const isOwn = stepUp !== undefined && isSameService(stepUp.provider, provider);
  const accountAlias = accountAliasFromError(error);
  const connectionId = isOwn ? stepUp.connectionId : nextActionFieldFromError(error, "connectionId");
  const toolName = (isOwn && stepUp.toolName) || nextActionFieldFromError(error, "toolName");
  return {
    provider,
    status,
    ...(accountAlias && { accountAlias }),
    ...(connectionId && { connectionId }),
    ...(toolName && { toolName }),
    ...(isOwn && { requestedScopes: stepUp.requestedScopes }),
  };
}
