import { expect, test, vi } from "vitest";
import { useNotificationPermissionStore } from "../../notification-permission.ts";
import { currentChatResourceKey } from "../principal.ts";
import { useChatStore } from "../store.ts";
import { noteFirstChatSendAccepted } from "./first-send.ts";

test("whether the computer may tell of answers is asked where the new chat is on the page", () => {
  const considerFirstChatSend = vi.fn();
  useNotificationPermissionStore.setState({ considerFirstChatSend });
  const sessionId = "morvane:chat:main:1";
  const isAskedOn = (page: string): boolean => {
    considerFirstChatSend.mockClear();
    history.replaceState(null, "", page);
    useChatStore.setState({
      activeConversationId: sessionId,
      sessionsAwaitingFirstSend: [{ sessionId, resourceKey: currentChatResourceKey() }],
      messagesByConv: { [sessionId]: [{ id: "m", role: "user", content: "Hi", createdAt: "", userStatus: "sent" }] },
    });
    noteFirstChatSendAccepted(sessionId, "m");
    return considerFirstChatSend.mock.calls.length === 1;
  };
  const pages = ["/workspace/chat", "/#/workspace/chat/main", "/workspace/files", "/workspace/chat?settings=memory"];
  expect(pages.map(isAskedOn)).toEqual([true, true, false, false]);
});
