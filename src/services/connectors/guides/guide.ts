import { isSameService } from "../../../utils/connectors/known-services.ts";
import {
  type ConnectorAuthorizationIntent,
  connectorStatus,
  deriveConnectorAccountRowState,
  deriveConnectorProviderAccountState,
} from "../account-state.ts";
import type { ConnectorProvider } from "../records.ts";
import {
  canonicalConnectorToolName,
  type ParsedToolError,
  parseConnectorToolError,
  providerOfTool,
  type ToolCall,
} from "./tool-error.ts";

type ActionTarget = "none" | "confirm_destructive" | "chat_drawer" | "agent_policy" | "connectors";
/** What stands between an agent and a connector, and what would mend it. */
export type ConnectorGuide = ParsedToolError & { actionTarget?: ActionTarget };

const TARGETS: Partial<Record<ParsedToolError["status"], ActionTarget>> = {
  ambiguous_account: "connectors",
  denied_by_chat_override: "chat_drawer",
  destructive_confirmation_required: "confirm_destructive",
};

export type GuideContext = {
  providers: readonly ConnectorProvider[];
  /** Whether a connector is on in the chat. Undefined while nobody has chosen there, for all that is known. */
  isOn: (provider: string) => boolean | undefined;
  /** Whether the user has let the agent use it, for all that is known. */
  isAllowed?: (provider: string, toolName: string | undefined) => boolean;
};

export const matchesGuideProvider = (provider: Pick<ConnectorProvider, "id">, target: string): boolean =>
  isSameService(provider.id, target);

/** Whether the user has done meanwhile what the guide asks for. */
function isMended(guide: ConnectorGuide, context: GuideContext) {
  const { provider, status, connectionId, requestedScopes = [] } = guide;
  if (status === "denied_by_agent_policy") return context.isAllowed?.(provider, guide.toolName) ?? false;
  if (status === "denied_by_chat_override") return context.isOn(provider) === true;
  const accounts = context.providers.find((one) => matchesGuideProvider(one, provider))?.connections ?? [];
  const active = accounts.filter((account) => connectorStatus(account) === "active");
  if (status === "not_connected" || status === "revoked") return active.length > 0 && context.isOn(provider) !== false;
  if (status !== "expired") return false;
  const account = connectionId ? active.find(({ id }) => id === connectionId) : active[0];
  const allowed = new Set<string>(account?.scopes);
  return account !== undefined && requestedScopes.every((scope) => allowed.has(scope));
}

export function connectorGuideFromTool(tool: ToolCall, context?: GuideContext): ConnectorGuide | undefined {
  const error = parseConnectorToolError(tool, context);
  if (!error) return undefined;
  const actionTarget = TARGETS[error.status];
  return { ...error, ...(actionTarget && { actionTarget }) };
}

/** Of each tool only the last finished call counts: what has worked since needs no help. */
export function connectorGuideFromActivities(
  activities: readonly { kind: string; tool?: ToolCall }[],
  context?: GuideContext,
): ConnectorGuide | undefined {
  const seen = new Set<string>();
  for (const { kind, tool } of activities.toReversed()) {
    if (kind !== "tool" || !tool || tool.status === "running") continue;
    const provider = providerOfTool(tool) ?? parseConnectorToolError(tool, context)?.provider;
    const name = canonicalConnectorToolName(tool.name);
    if (!provider || !name) continue;
    const key = `${provider} ${name}`.toLowerCase();
    if (seen.has(key)) continue;
    seen.add(key);
    const guide = connectorGuideFromTool(tool, context);
    if (guide && !(context && isMended(guide, context))) return guide;
  }
  return undefined;
}

export type GuidePrimaryAction =
  | { type: "none" | "confirm_destructive" | "open_chat_drawer" | "open_agent_policy" | "manage_connectors" }
  | { type: "authorize"; authorization: ConnectorAuthorizationIntent };

const FRESH = { kind: "authorize", accountSelection: "fresh" } as const;

/** The one step that mends it. */
export function resolveConnectorGuidePrimaryAction(
  { status, actionTarget, connectionId, accountAlias, requestedScopes = [] }: ConnectorGuide,
  provider: ConnectorProvider | undefined,
): GuidePrimaryAction {
  const target = actionTarget ?? (status === "denied_by_agent_policy" ? "agent_policy" : "connectors");
  if (target === "none" || target === "confirm_destructive") return { type: target };
  if (target === "chat_drawer") return { type: "open_chat_drawer" };
  if (target === "agent_policy") return { type: "open_agent_policy" };
  if (!provider || provider.authorization_disabled || provider.unified_state === "external_blocked") {
    return { type: "manage_connectors" };
  }
  if (status === "revoked") return { type: "authorize", authorization: FRESH };
  if (status === "not_connected") {
    const authorization = deriveConnectorProviderAccountState(provider).primaryAuthorization;
    if (authorization?.kind === "authorize") return { type: "authorize", authorization };
  }
  const account = connectionId === undefined ? undefined : provider.connections.find(({ id }) => id === connectionId);
  if (status === "expired" && account && (!accountAlias || account.account_alias === accountAlias)) {
    const { authorization, effectiveState } = deriveConnectorAccountRowState(account);
    const isDue = effectiveState === "expired" || (effectiveState === "active" && requestedScopes.length > 0);
    if (isDue && authorization?.kind === "reauthorize") return { type: "authorize", authorization };
  }
  return { type: "manage_connectors" };
}
