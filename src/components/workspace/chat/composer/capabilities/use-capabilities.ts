import { useChatConnectors } from "#src/components/workspace/connectors/use-chat-connectors.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import { loadSkills } from "./offered-skills.ts";
import { skillsOfChat } from "./visible-skills.ts";

/** The skills of all agents of the device. Whoever changes them refreshes them for all screens. */
export const useSkillInventory = () => useLoaded(`skills ${currentChatResourceKey()}`, loadSkills);

/** What an agent can be given in a chat. */
export function useCapabilities(agentId: string, conversationId: string | null) {
  const inventory = useSkillInventory();
  const connectors = useChatConnectors(agentId, conversationId);
  const { choice, hasData } = connectors;
  return {
    connectors,
    skills: {
      ...inventory,
      value: inventory.value && skillsOfChat(inventory.value, agentId, hasData ? connectors : undefined, choice),
    },
  };
}
export type Capabilities = ReturnType<typeof useCapabilities>;
