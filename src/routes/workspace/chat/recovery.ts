import { useEffect, useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import { agentIdFromSessionId } from "#shared/chat-protocol.ts";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { captureDraftScope, getDraft } from "#src/stores/chat/drafts/index.ts";
import { currentChatPrincipal } from "#src/stores/chat/principal.ts";
import { isChatSessionUnavailable } from "#src/stores/chat/sessions/unavailable.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { pickConversationToRestore } from "#src/stores/chat/view-state/conversation-choice.ts";
import { useChatNavigation } from "./navigation.ts";

/** Leads away from a conversation that is gone, or another agent's: to the one before it, or to a new chat. */
export function useConversationRecovery(agentId = "", conversationId: string | null): void {
  const { openConversation } = useChatNavigation();
  const asked = useRef<string>(null);
  const { isGone, isListed, isLoading } = useChatStore(
    useShallow((state) => {
      const isGone =
        conversationId !== null &&
        state.deletedInSight[conversationId] === undefined &&
        ((agentIdFromSessionId(conversationId) ?? agentId) !== agentId ||
          state.historyFailureWindowOverflow ||
          state.locallyDeletedSessionIds.includes(conversationId) ||
          state.sessionRouteRecoveryIds.includes(conversationId));
      return {
        isGone,
        // Until then, the page needn't be drawn anew whenever a list comes.
        isListed: isGone && state.sessionsFetchedAtByAgent[agentId] !== undefined,
        isLoading: isGone && (state.sessionsLoadingByAgent[agentId] ?? false),
      };
    }),
  );
  useEffect(() => {
    if (!agentId || !conversationId || !isGone || isLoading) return;
    const state = useChatStore.getState();
    const attempt = `${agentId}:${conversationId}`;
    if (!isListed && asked.current !== attempt) {
      asked.current = attempt;
      void state.fetchSessions(agentId);
      return;
    }
    asked.current = null;
    const isDeleted = isChatSessionUnavailable(conversationId);
    // Who was writing there goes on writing where the words are now, and in no other chat.
    const sub = currentChatPrincipal()?.sub ?? "";
    const isWriting = getDraft(newAgentDraftKey(sub, captureDraftScope().deviceSn, agentId)).trim() !== "";
    const next =
      state.historyFailureWindowOverflow || (isDeleted && isWriting)
        ? undefined
        : pickConversationToRestore(
            // Two that are gone and still listed would lead to each other for ever.
            state.conversationsByAgent[agentId]?.filter(
              ({ id }) => id !== conversationId && !isChatSessionUnavailable(id),
            ) ?? [],
            state.lastConversationIdByAgent[agentId],
          );
    useChatStore.setState({
      sessionRouteRecoveryIds: state.sessionRouteRecoveryIds.filter((id) => id !== conversationId),
    });
    void openConversation(agentId, next?.id, { replace: true }).then(
      // Until now the user could go on writing there.
      () => isDeleted && state.takeUnsentAlong(conversationId, { writtenSince: true }),
    );
  }, [agentId, conversationId, isGone, isListed, isLoading, openConversation]);
}
