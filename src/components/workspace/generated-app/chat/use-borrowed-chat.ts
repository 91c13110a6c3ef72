import { useLayoutEffect } from "react";
import { conversationActivationPatch } from "#src/stores/chat/activation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { currentAmong } from "#src/stores/workspace/agent.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

type Selection = { agentId: string | null; conversationId: string | null };

const select = ({ agentId, conversationId }: Selection) => {
  // The next page begins with the agent that the user has chosen, not with this one.
  if (agentId !== null) useWorkspaceStore.setState({ currentAgentId: agentId });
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
      if (now.agentId !== agentId || now.conversationId !== conversationId) return;
      const { agents } = useWorkspaceStore.getState();
      select({ ...before, agentId: agents.length ? currentAmong(agents, before.agentId) : before.agentId });
    };
  }, [agentId, conversationId, isWanted]);
}
