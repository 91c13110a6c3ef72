import { snMatches } from "#shared/device-serial.ts";
import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { markNotificationRead } from "#src/services/notifications/feed.ts";
import { useChatStore } from "../chat/store.ts";
import { useConnectionStore } from "../connection/index.ts";
import { desktopTargetOf } from "./server-notices.ts";

/** The cloud, the device and this computer don't have quite the same time. */
const CLOCKS_APART_MS = 10_000;

/** An answer that the user has read in its chat is no news behind the bell. */
export async function markReadInChats(notices: readonly ServerNotification[]): Promise<void> {
  const deviceSn = useConnectionStore.getState().result?.deviceSn;
  const { conversationsByAgent } = useChatStore.getState();
  const isReadInChat = (notice: ServerNotification) => {
    const { type, agentId = "", sessionId, deviceSn: sn } = desktopTargetOf(notice);
    const chat = conversationsByAgent[agentId]?.find(({ id }) => id === sessionId);
    if (type !== "agent.session" || !snMatches(sn, deviceSn) || !chat || chat.isRead === false) return false;
    // After a computer has slept, the cloud tells of answers that the list of chats doesn't know yet.
    return chat.updatedAt >= Date.parse(notice.created_at ?? "") - CLOCKS_APART_MS;
  };
  const read = notices.filter((notice) => !notice.read_at && isReadInChat(notice));
  // Those that the cloud doesn't take are tried again with the next look at the feed.
  await Promise.allSettled(read.map(({ id }) => markNotificationRead(id)));
}
