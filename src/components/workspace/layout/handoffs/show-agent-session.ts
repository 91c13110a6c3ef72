import type { RegisteredRouter } from "@tanstack/react-router";
import type { AgentNavigationTarget } from "#shared/agent-session.ts";
import {
  type ChatAccess,
  type OpenConversation,
  revealAgentSession,
} from "#src/services/reveal-agent-session/index.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import { captureChatSendSource } from "#src/stores/chat/send/source.ts";
import { confirmChatSession, confirmConversationAvailable } from "#src/stores/chat/sessions/availability.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

const chat: ChatAccess = {
  resourceKey: currentChatResourceKey,
  client: () => useConnectionStore.getState().result?.client,
  captureSource: () => captureChatSendSource(null),
  overrideRevision: (id) => useChatStore.getState().connectorOverrideRevisionByConv[id] ?? 0,
  unavailability: (id) => {
    const failure = useChatStore.getState().historyLoadFailureByConv[id];
    return failure?.unavailable ? failure : undefined;
  },
  clearUnavailability: confirmConversationAvailable,
  isListed: (agentId, id) =>
    (useChatStore.getState().conversationsByAgent[agentId] ?? []).some(
      (conversation) => conversation.id === id && !conversation.isLocalPlaceholder,
    ),
  confirmSession: confirmChatSession,
  show: (agentId, id) => {
    useWorkspaceStore.getState().switchAgent(agentId);
    useChatStore.getState().setActiveConversation(id);
  },
  isShown: (agentId, id) =>
    useWorkspaceStore.getState().currentAgentId === agentId && useChatStore.getState().activeConversationId === id,
  messages: (id) => useChatStore.getState().messagesByConv[id] ?? [],
  subscribe: (changed) => useChatStore.subscribe(changed),
  markRead: (agentId, id) => void useChatStore.getState().markConversationRead(agentId, id),
};

/** Shows one turn of a conversation in this page. */
export function showAgentSession(
  router: Pick<RegisteredRouter, "navigate">,
  target: AgentNavigationTarget,
): Promise<void> {
  const open: OpenConversation = ({ agentId, conversationId, anchorMessageId, replace = false }) =>
    router.navigate({
      to: "/workspace/chat/$agentId",
      params: { agentId },
      search: { conversationId, ...(anchorMessageId !== undefined && { anchorMessageId }) },
      replace,
    });
  return revealAgentSession(chat, target, open);
}
