import { useChatConnectors } from "#src/components/workspace/connectors/use-chat-connectors.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import { policyOf } from "./connector-quick-entry.ts";
import { loadSkills } from "./offered-skills.ts";
import { communitySkillsForAgent } from "./visible-skills.ts";

/** The skills of all agents of the device. Whoever changes them refreshes them for all screens. */
export const useSkillInventory = () => useLoaded(`skills ${currentChatResourceKey()}`, loadSkills);

/** What an agent can be given in a chat. */
export function useCapabilities(agentId: string, conversationId: string | null) {
  const inventory = useSkillInventory();
  const connectors = useChatConnectors(agentId, conversationId);
  const { rows, choice, hasData } = connectors;
  const policies = hasData ? rows.map(policyOf) : undefined;
  return {
    connectors,
    skills: {
      ...inventory,
      value:
        inventory.value && communitySkillsForAgent(inventory.value, agentId, choice, policies, choice !== undefined),
    },
  };
}
export type Capabilities = ReturnType<typeof useCapabilities>;
