import { windowChannel } from "#src/utils/window-channel.ts";
import { currentChatResourceKey } from "../principal.ts";
import { useChatStore } from "../store.ts";
import type { ConversationChange } from "./changes-under-way.ts";
import { conversationPatch } from "./rows.ts";

type Changed = { resourceKey: string; agentId: string; sessionId: string; change: ConversationChange };

const otherWindows = windowChannel<Changed>("morvane_conversations");

/** The device tells its clients of titles, but not of what was read or pinned. */
export function tellOtherWindows(agentId: string, sessionId: string, change: ConversationChange): void {
  otherWindows.tell({ resourceKey: currentChatResourceKey(), agentId, sessionId, change });
}

export function followOtherWindows(): () => void {
  return otherWindows.hear(({ resourceKey, agentId, sessionId, change }) => {
    if (resourceKey !== currentChatResourceKey()) return;
    useChatStore.setState((state) => conversationPatch(state, agentId, sessionId, (row) => ({ ...row, ...change })));
  });
}
