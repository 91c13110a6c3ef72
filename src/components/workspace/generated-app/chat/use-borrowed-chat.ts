import { useLayoutEffect } from "react";
import { conversationActivationPatch } from "#src/stores/chat/activation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

type Selection = { agentId: string | null; conversationId: string | null };

const select = ({ agentId, conversationId }: Selection) => {
  const { currentAgentId, switchAgent } = useWorkspaceStore.getState();
  if (agentId !== null && agentId !== currentAgentId) switchAgent(agentId);
  useChatStore.setState((state) =>
    state.activeConversationId === conversationId ? state : conversationActivationPatch(state, conversationId),
  );
};
const selected = (): Selection => ({
  agentId: useWorkspaceStore.getState().currentAgentId,
  conversationId: useChatStore.getState().activeConversationId,
});

/**
 * A window has one chat that is at the front. This one takes its place as long as it is wanted, and gives it back
 * afterwards, unless somebody else has taken it meanwhile.
 */
export function useBorrowedChat(agentId: string | undefined, conversationId: string | null, isWanted = true): void {
  useLayoutEffect(() => {
    if (!isWanted || agentId === undefined) return undefined;
    const before = selected();
    select({ agentId, conversationId });
    return () => {
      const now = selected();
      if (now.agentId === agentId && now.conversationId === conversationId) select(before);
    };
  }, [agentId, conversationId, isWanted]);
}
