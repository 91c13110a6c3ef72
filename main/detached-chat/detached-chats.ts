import { displayOf } from "#platform/displays.ts";
import type { Bounds, Point, Size, ShellWindow } from "#platform/shell.ts";
import { type DetachedChat, detachedChatCalls } from "#shared/bridge/detached-chat-calls.ts";
import type { Feature } from "../host.ts";
import { isLookedAt } from "../notifications/desktop-notices.ts";

const SIZE = { width: 840, height: 800 };
const LEAST_SIZE = { width: 420, height: 480 };
/** The pointer then lies on the new window's title, where it lay on the conversation's. */
const FROM_POINTER = { x: -80, y: -16 };

type Shown = { deviceSn: string | undefined; conversationId: string | null };

/** Conversations in windows of their own. They belong to the page that opened them, and go with it. */
export const detachedChats: Feature = ({ serve, shell, main, windows, devices, notices }) => {
  const opened = new Map<ShellWindow, Shown>();
  const closeAll = () => {
    const closing = [...opened.keys()];
    // Nobody gets a window back that belongs to an account that has gone.
    opened.clear();
    for (const window of closing) windows.destroySafely(window);
  };
  notices.isConversationSeen = (sessionId) =>
    [...opened].some(([window, { conversationId }]) => conversationId === sessionId && isLookedAt(window));

  serve(detachedChatCalls, {
    openDetachedChat: (chat, { window: from, page }) => {
      const { conversationId, title, deviceSn, droppedAt } = chat;
      if (from !== main.current || (droppedAt && isWithin(droppedAt, from.state.bounds))) return false;
      const [standing] =
        [...opened].find(([, shown]) => shown.deviceSn === deviceSn && shown.conversationId === conversationId) ?? [];
      if (standing) {
        windows.comeBack(standing);
        return true;
      }
      const { workArea } = displayOf(
        shell.displays,
        droppedAt ? { ...droppedAt, width: 1, height: 1 } : from.state.bounds,
      );
      const window = windows.openBeside(page, {
        role: "detached-chat",
        address: addressOf(chat),
        bounds: droppedAt ? { ...SIZE, ...clampWindowPosition(droppedAt, workArea, SIZE, FROM_POINTER) } : SIZE,
        leastSize: LEAST_SIZE,
        ...(title ? { title } : {}),
      });
      if (deviceSn) devices.onlyDeviceOf.set(window, deviceSn);
      const shown: Shown = { deviceSn, conversationId };
      opened.set(window, shown);
      // The user may go on to another conversation in it.
      window.on("navigation", ({ address }) => {
        const now = conversationAt(address);
        if (now !== undefined) shown.conversationId = now;
      });
      window.on("closed", () => opened.delete(window));
      return true;
    },
    closeDetachedChats: closeAll,
    closeCurrentDetachedChat: ({ window }) => {
      // The main window says why, to whoever was looking here.
      const isInUse = window.state.focused;
      windows.destroySafely(window);
      if (isInUse) main.focus();
    },
    setDetachedChatTitle: (title, { window }) => window.change({ title }),
  });
};

/** The conversation that a page of chats shows: null for one that is only beginning, undefined on other pages. */
function conversationAt(address: string): string | null | undefined {
  const [path, search] = (URL.parse(address)?.hash ?? "").split("?");
  return path && /^#\/workspace\/chat(?:\/|$)/.test(path)
    ? new URLSearchParams(search).get("conversationId")
    : undefined;
}

function addressOf({ agentId, conversationId, deviceSn }: DetachedChat): string {
  const query = new URLSearchParams({
    detachedChat: "1",
    detachedAgentId: agentId,
    detachedConversationId: conversationId,
    ...(deviceSn && { detachedDeviceSn: deviceSn }),
  });
  return `/index.html?${query.toString()}`;
}

const isWithin = ({ x, y }: Point, bounds: Bounds): boolean =>
  x >= bounds.x && y >= bounds.y && x < bounds.x + bounds.width && y < bounds.y + bounds.height;

/** Near the point, and within the work area as far as the window fits into it. */
export function clampWindowPosition(point: Point, workArea: Bounds, size: Size, offset: Point): Point {
  const clamp = (at: number, least: number, most: number) => Math.max(least, Math.min(at, most));
  return {
    x: clamp(point.x + offset.x, workArea.x, workArea.x + workArea.width - size.width),
    y: clamp(point.y + offset.y, workArea.y, workArea.y + workArea.height - size.height),
  };
}
