import { currentChatResourceKey } from "../principal.ts";
import { useChatStore } from "../store.ts";
import type { ConversationChange } from "./changes-under-way.ts";
import { conversationPatch } from "./rows.ts";

const CHANNEL = "morvane_conversations";

type Changed = { resourceKey: string; agentId: string; sessionId: string; change: ConversationChange };

let channel: BroadcastChannel | undefined;
const open = () => (channel ??= new BroadcastChannel(CHANNEL));

/** The device tells its clients of titles, but not of what was read or pinned. */
export function tellOtherWindows(agentId: string, sessionId: string, change: ConversationChange): void {
  const changed: Changed = { resourceKey: currentChatResourceKey(), agentId, sessionId, change };
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
  open().postMessage(changed);
}

export function followOtherWindows(): () => void {
  const take = ({ data }: MessageEvent<Changed>) => {
    const { resourceKey, agentId, sessionId, change } = data;
    if (resourceKey !== currentChatResourceKey()) return;
    useChatStore.setState((state) => conversationPatch(state, agentId, sessionId, (row) => ({ ...row, ...change })));
  };
  const heard = open();
  heard.addEventListener("message", take);
  return () => heard.removeEventListener("message", take);
}
