import { connectorsOfChat } from "#src/services/connectors/policies/agent-rows.ts";
import { connectorChoiceKey, loadConnectorChoice } from "#src/stores/chat/connectors/choice.ts";
import { keepSkillNames } from "#src/stores/chat/skill-names.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { loadConnectorPolicyFreshnessSources } from "#src/stores/connectors/sources.ts";
import { currentConnectorAccountUsageView } from "#src/stores/connectors/usage.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { type LocalSkill, readLocalSkills } from "#src/stores/workspace/agent-skills.ts";
import { skillsOfChat } from "./visible-skills.ts";

export async function loadSkills(): Promise<LocalSkill[]> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("no device is connected");
  const { items } = await client.getLocalSkillsInventory();
  const skills = readLocalSkills(items);
  // Their names stand in the message that asks for them.
  keepSkillNames(skills);
  return skills;
}

/** The skills that can be named in a chat now. */
export async function offeredSkills(agentId: string, conversationId: string | null): Promise<LocalSkill[]> {
  const [skills, sources] = await Promise.all([
    loadSkills(),
    loadConnectorPolicyFreshnessSources(agentId),
    conversationId !== null && loadConnectorChoice(agentId, conversationId),
  ]);
  const choice = useChatStore.getState().connectorOverridesByConv[connectorChoiceKey(agentId, conversationId)];
  return skillsOfChat(skills, agentId, connectorsOfChat(sources, currentConnectorAccountUsageView()), choice);
}
