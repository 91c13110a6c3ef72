import { create } from "zustand";
import { type DesktopNotificationPermission, notificationPermission } from "#shared/notifications/permission.ts";
import { desktop } from "#src/utils/desktop.ts";
import { again } from "#src/services/page/again.ts";
import { newestQuestion } from "#src/utils/session/index.ts";

const DEFAULT_APP_NAME = "Morvane Tolv";
const WATCH_EVERY_MS = 2000;
const WATCH_FOR_MS = 120_000;

/** Only on macOS does the system decide about notices in this way. */
const onMac = () => {
  const host = desktop();
  return host?.platform === "darwin" ? host.notifications : undefined;
};

export function notificationPermissionBridge() {
  const { getPermissionStatus, requestPermission, openSystemSettings, openAppSettings } = onMac() ?? {};
  return getPermissionStatus && requestPermission && openSystemSettings
    ? { getPermissionStatus, requestPermission, openSystemSettings, openAppSettings }
    : undefined;
}

export function normalizePermission(value: unknown, appName = DEFAULT_APP_NAME): DesktopNotificationPermission {
  const { status, appName: given } = notificationPermission(value) ?? { status: "unknown" as const, appName: "" };
  return { status, appName: given.trim() ? given : appName };
}

type PermissionStore = {
  /** As it was last read. */
  permission: DesktopNotificationPermission | undefined;
  refresh: () => Promise<void>;
  /** Asks the user, if the system has never done so. */
  request: () => Promise<void>;
  /** Whether they opened. What the user changes there shows here by itself for a while. */
  openSettings: () => Promise<boolean>;
  returnFromSettings: () => void;
  stopWatching: () => void;
  /** The first message of a new chat has been taken, and the user looks on: from now on there is something to tell. */
  considerFirstChatSend: (sessionId: string, resourceKey: string) => void;
};

let endWatching = (): void => {};
const reads = newestQuestion();
let hasConsidered = false;

/** Whether this computer may tell of what happens while the user looks elsewhere. */
export const useNotificationPermissionStore = create<PermissionStore>((set, get) => {
  const read = async (ask: (() => Promise<unknown>) | undefined) => {
    if (!ask) return;
    await reads.ask(async (isNewest) => {
      const answer = await ask().catch(() => undefined);
      if (isNewest()) set({ permission: normalizePermission(answer) });
    });
  };
  return {
    permission: undefined,
    refresh: () => read(notificationPermissionBridge()?.getPermissionStatus),
    request: () => read(notificationPermissionBridge()?.requestPermission),
    openSettings: async () => {
      const bridge = notificationPermissionBridge();
      if (!bridge) return false;
      const isOpen =
        (await bridge.openAppSettings?.().catch(() => false)) || (await bridge.openSystemSettings().catch(() => false));
      get().stopWatching();
      const end = Date.now() + WATCH_FOR_MS;
      if (isOpen)
        endWatching = again(WATCH_EVERY_MS, () => (Date.now() > end ? get().stopWatching() : void get().refresh()));
      return isOpen;
    },
    returnFromSettings: () => void get().refresh(),
    stopWatching: () => endWatching(),
    considerFirstChatSend: () => {
      if (hasConsidered || !notificationPermissionBridge()) return;
      hasConsidered = true;
      void get().request();
    },
  };
});
