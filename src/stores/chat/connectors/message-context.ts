import { withinTime } from "#shared/within-time.ts";
import type { ConnectorPolicySnapshot } from "#src/services/connectors/policies/snapshots.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { loadChatConnectorAccountSources } from "../../connectors/sources.ts";
import { useChatStore } from "../store.ts";
import { connectedSince } from "./activation.ts";
import { choiceSettled, chooseConnectors, refreshConnectorChoice } from "./choice.ts";
import { owedChoice } from "./owed-choices.ts";
import { type Choice, MOST_TARGETS, selectionTargetOf } from "./selection.ts";
import { readFreshChatConnectorRuntimePolicies, readFreshNewChatConnectorDefaults } from "./usable.ts";

/** A message waits no longer for this; the device knows the chat's connectors by itself. */
const LONGEST_WAIT_MS = 2000;

type RuntimePolicy = Omit<
  ConnectorPolicySnapshot,
  "policy_origin" | "connection_status" | "disabled_tools_truncated" | "agent_id"
>;
/** What a message says about the connectors of its chat. */
export type ConnectorRuntimeContext = {
  agent_id?: string;
  conversation_id: string;
  policy_schema_version: 2;
  policy_snapshot_complete: boolean;
  overrides: object[];
  policies: RuntimePolicy[];
};

function runtimePolicy(snapshot: ConnectorPolicySnapshot): RuntimePolicy {
  const { policy_origin: _o, connection_status: _s, disabled_tools_truncated: _t, agent_id: _a, ...policy } = snapshot;
  return policy;
}

function contextOf(agentId: string, conversationId: string, choice: Choice): ConnectorRuntimeContext {
  const policies = readFreshChatConnectorRuntimePolicies(agentId, conversationId, choice);
  // After a new connection, for one, nobody may have asked yet. The next message will know them.
  if (!policies && choice.length <= MOST_TARGETS) void loadChatConnectorAccountSources();
  const targets = choice.map(selectionTargetOf).filter((target) => target !== undefined);
  return {
    ...(agentId && { agent_id: agentId }),
    conversation_id: conversationId,
    policy_schema_version: 2,
    policy_snapshot_complete: policies !== undefined,
    overrides: targets.map((target) => ({
      provider: target.target_kind === "app" ? target.target_id : `${target.target_kind}:${target.target_id}`,
      ...target,
    })),
    policies: (policies ?? []).map(runtimePolicy),
  };
}

/** What the chat may use by now, as the device has it. A chat in which nobody has chosen gets what is connected. */
async function currentChoice(agentId: string, conversationId: string): Promise<Choice | undefined> {
  await choiceSettled(conversationId);
  const owed = owedChoice(conversationId);
  if (owed) {
    await chooseConnectors(agentId, conversationId, owed).catch(() => {});
    return owed;
  }
  const kept = await refreshConnectorChoice(agentId, conversationId);
  if (kept) return kept;
  const defaults = readFreshNewChatConnectorDefaults(agentId);
  if (!defaults || defaults.length > MOST_TARGETS) {
    // The next message will know them.
    void loadChatConnectorAccountSources();
    return undefined;
  }
  const joined = connectedSince(conversationId);
  const first = [...defaults.filter(({ provider }) => joined.every((one) => one.provider !== provider)), ...joined];
  await chooseConnectors(agentId, conversationId, first);
  return first;
}

/** Never fails, and is never late: no message stays behind because of its connectors. */
export async function connectorContextOf(
  agentId: string,
  conversationId: string,
): Promise<ConnectorRuntimeContext | undefined> {
  if (!getCurrentLocalServerClient()) return undefined;
  let choice: Choice | undefined;
  try {
    const late = () => new Error("the device took too long");
    choice = await withinTime(LONGEST_WAIT_MS, currentChoice(agentId, conversationId), late);
  } catch (error) {
    console.warn("[connectors] the connectors of a chat couldn't be read:", error);
    choice = owedChoice(conversationId) ?? useChatStore.getState().connectorOverridesByConv[conversationId];
  }
  return choice && contextOf(agentId, conversationId, choice);
}
