import { useNotificationPermissionStore } from "../../notification-permission.ts";
import { currentChatResourceKey } from "../principal.ts";
import { useChatStore } from "../store.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { agentIdForConversation, isUserMessage } from "../turns.ts";

/**
 * The device has taken the first message of a session that was made here. If the user looks on, it is the moment to
 * offer to tell of the answer.
 */
export function noteFirstChatSendAccepted(sessionId: string, userMsgId: string): void {
  const resourceKey = currentChatResourceKey();
  const { sessionsAwaitingFirstSend: awaiting, activeConversationId, messagesByConv } = useChatStore.getState();
  const others = awaiting.filter((made) => made.sessionId !== sessionId || made.resourceKey !== resourceKey);
  if (others.length === awaiting.length) return;
  useChatStore.setState({ sessionsAwaitingFirstSend: others });

  const messages = messagesByConv[sessionId] ?? [];
  const first = messages.findLast(isUserMessage(userMsgId));
  const isFromChat = first !== undefined && !first.action && ["main", "landing"].includes(first.entryId ?? "main");
  const isOnly = !messages.some((message) => message.role === "user" && message !== first && !isUnsent(message));
  // The conversation stays the current one while the user is on another page, or in the settings above it.
  const isOnPage = location.href.includes("/workspace/chat") && !/[?&]settings=/.test(location.href);
  const isShown = activeConversationId === sessionId && isOnPage;
  if (!isFromChat || !isOnly || !isShown || agentIdForConversation(sessionId) === null) return;
  useNotificationPermissionStore.getState().considerFirstChatSend(sessionId, resourceKey);
}
