import { buildChatConnectorAccountRows } from "#src/services/connectors/policies/chat-rows.ts";
import { connectorChoiceKey, loadConnectorChoice } from "#src/stores/chat/connectors/choice.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { loadChatConnectorAccountSources } from "#src/stores/connectors/sources.ts";
import { currentConnectorAccountUsageView } from "#src/stores/connectors/usage.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { type LocalSkill, readLocalSkills } from "#src/stores/workspace/agent-skills.ts";
import { policyOf } from "./connector-quick-entry.ts";
import { communitySkillsForAgent } from "./visible-skills.ts";

export async function loadSkills(): Promise<LocalSkill[]> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("no device is connected");
  const { items } = await client.getLocalSkillsInventory();
  return readLocalSkills(items);
}

/** The skills that can be named in a chat now. */
export async function offeredSkills(agentId: string, conversationId: string | null): Promise<LocalSkill[]> {
  const [skills, { providers, customConnections, publications }] = await Promise.all([
    loadSkills(),
    loadChatConnectorAccountSources(),
    conversationId !== null && loadConnectorChoice(agentId, conversationId),
  ]);
  const choice = useChatStore.getState().connectorOverridesByConv[connectorChoiceKey(agentId, conversationId)];
  const usage = currentConnectorAccountUsageView();
  const rows = buildChatConnectorAccountRows(providers, customConnections, new Map(), publications, usage);
  return communitySkillsForAgent(skills, agentId, choice, rows.map(policyOf), choice !== undefined);
}
