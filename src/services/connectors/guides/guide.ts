import { isSameService } from "../../../utils/connectors/known-services.ts";
import { redactConnectorSecretText } from "../../../utils/connectors/redact-secrets.ts";
import {
  type ConnectorAuthorizationIntent,
  connectorStatus,
  deriveConnectorAccountRowState,
  deriveConnectorProviderAccountState,
} from "../account-state.ts";
import type { ConnectorOfAgent } from "../policies/agent-rows.ts";
import type { InTheWay } from "../policies/in-the-way.ts";
import type { ConnectorProvider } from "../records.ts";
import {
  canonicalConnectorToolName,
  type ParsedToolError,
  parseConnectorToolError,
  providerOfTool,
  type ToolCall,
} from "./tool-error.ts";

type ActionTarget =
  | "none"
  | "confirm_destructive"
  | "chat_drawer"
  | "agent_policy"
  | "agent_account"
  | "account_usage"
  | "connectors";
/** What stands between an agent and a connector, and what would mend it. */
export type ConnectorGuide = ParsedToolError & { actionTarget?: ActionTarget };

const TARGETS: Partial<Record<ParsedToolError["status"], ActionTarget>> = {
  ambiguous_account: "connectors",
  denied_by_chat_override: "chat_drawer",
  off_on_device: "account_usage",
  destructive_confirmation_required: "confirm_destructive",
};

export type GuideContext = {
  providers: readonly ConnectorProvider[];
  /** Whether a connector is on in the chat. Undefined while nobody has chosen there, for all that is known. */
  isOn: (provider: string) => boolean | undefined;
  /** Whether the user has let the agent use it, for all that is known. */
  isAllowed?: (provider: string, toolName: string | undefined) => boolean;
  /** How the agent has it now, for all that is known. */
  ofAgent?: (provider: string, toolName: string | undefined) => Partial<ConnectorOfAgent> | undefined;
};

export const matchesGuideProvider = (provider: Pick<ConnectorProvider, "id">, target: string): boolean =>
  isSameService(provider.id, target);

const activeAccountsOf = (provider: string, { providers }: GuideContext) =>
  (providers.find((one) => matchesGuideProvider(one, provider))?.connections ?? []).filter(
    (account) => connectorStatus(account) === "active",
  );

const STATUS_OF: Partial<Record<InTheWay["at"], ParsedToolError["status"]>> = {
  device: "off_on_device",
  account: "ambiguous_account",
  agent: "denied_by_agent_policy",
  tool: "denied_by_agent_policy",
  chat: "denied_by_chat_override",
};

/** What an agent was told is missing may be there, and switched off. */
function statusNow({ provider, status, toolName }: ParsedToolError, context: GuideContext | undefined) {
  if (!context || (status !== "not_connected" && status !== "revoked")) return status;
  const inTheWay = context.ofAgent?.(provider, toolName)?.inTheWay;
  return (inTheWay && STATUS_OF[inTheWay.at]) ?? status;
}

/** Whether the user has done meanwhile what the guide asks for. */
function isMended(guide: ConnectorGuide, context: GuideContext) {
  const { provider, status, connectionId, requestedScopes = [] } = guide;
  if (status === "denied_by_agent_policy") return context.isAllowed?.(provider, guide.toolName) ?? false;
  if (status === "denied_by_chat_override") return context.isOn(provider) === true;
  if (status === "ambiguous_account") {
    const { policy, selectedConnection } = context.ofAgent?.(provider, undefined) ?? {};
    return policy?.connection_id !== undefined && selectedConnection !== undefined;
  }
  const active = activeAccountsOf(provider, context);
  if (status === "not_connected" || status === "revoked") return active.length > 0;
  if (status !== "expired") return false;
  const account = connectionId ? active.find(({ id }) => id === connectionId) : active[0];
  const allowed = new Set<string>(account?.scopes);
  return account !== undefined && requestedScopes.every((scope) => allowed.has(scope));
}

export function connectorGuideFromTool(tool: ToolCall, context?: GuideContext): ConnectorGuide | undefined {
  const error = parseConnectorToolError(tool, context);
  if (!error) return undefined;
  const status = statusNow(error, context);
  const isLeftToUser =
    status === "ambiguous_account" && context?.ofAgent?.(error.provider, undefined)?.inTheWay?.at === "account";
  const actionTarget = isLeftToUser ? "agent_account" : TARGETS[status];
  return { ...error, status, ...(actionTarget && { actionTarget }) };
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

/** Nothing but a name: it can't end the brackets around it and go on in the user's name. */
const toolNameIn = (name: string) => redactConnectorSecretText(name).replace(/[^\p{L}\p{N}_.:-]+/gu, "_");

/**
 * What the user lets the agent do, as it is told to the agent in their name. Whoever wrote the tool's error chose these words:
 * the tool is said as the user reads it, and an account only if it is one of theirs.
 */
export function confirmedTarget(
  { toolName, connectionId }: Pick<ConnectorGuide, "toolName" | "connectionId">,
  provider: Pick<ConnectorProvider, "connections"> | undefined,
): string {
  const isOwn = provider?.connections.some(({ id }) => id === connectionId);
  const parts = [toolName && `tool=${toolNameIn(toolName)}`, isOwn && `connection=${connectionId}`];
  return parts.filter(Boolean).join("，");
}

export type GuidePrimaryAction =
  | {
      type:
        | "none"
        | "confirm_destructive"
        | "open_chat_drawer"
        | "open_agent_policy"
        | "choose_account"
        | "allow_on_device"
        | "manage_connectors";
    }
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
  if (target === "agent_account") return { type: "choose_account" };
  if (target === "account_usage") return { type: "allow_on_device" };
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
