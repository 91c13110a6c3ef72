import { useEffect, useRef } from "react";
import { listConnectors } from "#src/services/connectors/index.ts";
import { chooseConnectors, connectorChoiceKey, loadConnectorChoice } from "#src/stores/chat/connectors/choice.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { connectorItem, policyOf } from "./connector-quick-entry.ts";
import { loadSkills } from "./offered-skills.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { communitySkillsForAgent } from "./visible-skills.ts";

/** What an agent can be given in a chat. */
export function useCapabilities(agentId: string, conversationId: string | null) {
  const asked = currentChatResourceKey();
  const inventory = useLoaded(`skills ${asked}`, loadSkills);
  const catalogue = useLoaded(`connectors ${asked}`, () => listConnectors());
  const key = connectorChoiceKey(agentId, conversationId);
  const choice = useChatStore(({ connectorOverridesByConv }) => connectorOverridesByConv[key]);
  const isConnected = useConnectionStore(selectIsConnected);
  const loading = useRef<Promise<void>>(undefined);
  useEffect(() => {
    loading.current = undefined;
    if (conversationId === null || !isConnected) return;
    loading.current = loadConnectorChoice(agentId, conversationId);
    loading.current.catch((error: unknown) => {
      console.warn("[chat] the conversation's connectors couldn't be read:", error);
    });
  }, [agentId, conversationId, isConnected]);

  const connectors = catalogue.value?.map(connectorItem);
  const policies = connectors?.map(policyOf);
  const isOn = (provider: string) => (choice ? choice.some((one) => one.provider === provider && one.enabled) : true);
  return {
    skills: {
      ...inventory,
      value:
        inventory.value && communitySkillsForAgent(inventory.value, agentId, choice, policies, choice !== undefined),
    },
    connectors: { ...catalogue, value: connectors },
    isConnectorOn: isOn,
    switchConnector: async (provider: string, enabled: boolean) => {
      // What the device keeps may not be here yet, and would be overwritten.
      const load = () => (conversationId === null ? undefined : loadConnectorChoice(agentId, conversationId));
      await (loading.current?.catch(load) ?? load());
      // From the first choice on only what is listed is on, so everything that was on until now is listed.
      const all =
        useChatStore.getState().connectorOverridesByConv[key] ??
        (connectors ?? []).flatMap(({ accountActive, row }) =>
          accountActive ? [{ provider: row.providerId, enabled: true }] : [],
        );
      const others = all.filter((one) => one.provider !== provider);
      return chooseConnectors(agentId, conversationId, [...others, { provider, enabled }]);
    },
  };
}
export type Capabilities = ReturnType<typeof useCapabilities>;
