import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { desktopTargetOf } from "./server-notices.ts";

function chatOf(notice: ServerNotification): string {
  const { type, deviceSn, sessionId } = desktopTargetOf(notice);
  return type === "agent.session" ? `${deviceSn} ${sessionId}` : notice.id;
}

/** Of what was told of one chat only the newest, which comes first. */
export function newestOfEachChat(notices: readonly ServerNotification[]): ServerNotification[] {
  const seen = new Set<string>();
  return notices.filter((notice) => {
    const chat = chatOf(notice);
    return !seen.has(chat) && seen.add(chat);
  });
}

/** A notice with the older ones of its chat, which nobody sees. */
export function withOlderOfChat(
  notice: ServerNotification,
  notices: readonly ServerNotification[],
): ServerNotification[] {
  const chat = chatOf(notice);
  const at = notices.findIndex(({ id }) => id === notice.id);
  return [notice, ...notices.slice(at + 1).filter((one) => at >= 0 && chatOf(one) === chat)];
}
