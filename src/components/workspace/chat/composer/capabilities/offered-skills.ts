import { listConnectors } from "#src/services/connectors/index.ts";
import { connectorChoiceKey, loadConnectorChoice } from "#src/stores/chat/connectors/choice.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { type LocalSkill, readLocalSkills } from "#src/stores/workspace/agent-skills.ts";
import { connectorItem, policyOf } from "./connector-quick-entry.ts";
import { communitySkillsForAgent } from "./visible-skills.ts";

export async function loadSkills(): Promise<LocalSkill[]> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("no device is connected");
  const { items } = await client.getLocalSkillsInventory();
  return readLocalSkills(items);
}

/** The skills that can be named in a chat now. */
export async function offeredSkills(agentId: string, conversationId: string | null): Promise<LocalSkill[]> {
  const [skills, connectors] = await Promise.all([
    loadSkills(),
    listConnectors(),
    conversationId !== null && loadConnectorChoice(agentId, conversationId),
  ]);
  const choice = useChatStore.getState().connectorOverridesByConv[connectorChoiceKey(agentId, conversationId)];
  const policies = connectors.map(connectorItem).map(policyOf);
  return communitySkillsForAgent(skills, agentId, choice, policies, choice !== undefined);
}
