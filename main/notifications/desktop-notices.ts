import { join } from "node:path";
import { jsonFileKeptTwice } from "#platform/state-file.ts";
import type { Log, Shell, ShellWindow } from "#platform/shell.ts";
import { notificationCalls, type NotificationOpen } from "#shared/bridge/notification-calls.ts";
import type { DesktopNotificationTarget } from "#shared/notifications/notice.ts";
import { DEFAULT_TRANSFER_COPY } from "#shared/notifications/transfer-copy.ts";
import type { TrayOpenRequest } from "#shared/tray.ts";
import type { AccountSession } from "../account-session/account-session.ts";
import type { Serve } from "../bridge/serve.ts";
import { buildSettings } from "../build-settings.ts";
import { latestForPage } from "../windows/latest-for-page.ts";
import type { MainWindow } from "../windows/main-window.ts";
import { NotificationDelivery } from "./delivery.ts";
import { createDesktopNotificationPermissions, loadPermissionModule, noticeSender } from "./permission.ts";
import { TransferNoticeQueue, waitingNotices } from "./transfer-queue.ts";

type TransferTarget = Extract<DesktopNotificationTarget, { type: "task-center" }>;

/** What a press on a notice leads to. */
export type NoticeDoors = {
  conversation: (request: TrayOpenRequest) => void;
  transfer: (target: TransferTarget) => void;
};

type Around = {
  serve: Serve;
  shell: Shell;
  main: MainWindow;
  account: AccountSession;
  folder: string;
  log: Log;
  settings: Readonly<Record<string, string | undefined>>;
};

/** Another module for the system's permission than the one beside the application. */
const PERMISSION_MODULE_SETTING = "MORVANE_NOTIFICATION_PERMISSION_MODULE";

/** Whether the user has a window before their eyes. */
export function isLookedAt(window: ShellWindow | undefined): boolean {
  const { visible, focused, mode } = window?.state ?? {};
  return Boolean(visible && focused && mode !== "minimized");
}

/** The system's notices: of the workspace page, and of transfers, which go on without one. */
export class DesktopNotices {
  readonly transfers: TransferNoticeQueue;
  /** Given by the features that show these things. */
  readonly doors: NoticeDoors = { conversation: () => {}, transfer: () => {} };
  /** Whether the user looks at a conversation in a window of its own. Given by the feature that opens these. */
  isConversationSeen = (_sessionId: string): boolean => false;
  readonly #show: (opened: NotificationOpen) => void;
  readonly #focus: () => void;

  constructor({ serve, shell, main, account, folder, log, settings }: Around) {
    const epoch = () => account.currentDesktopNotificationSession()?.sessionEpoch;
    let copy = DEFAULT_TRANSFER_COPY;
    const delivery = new NotificationDelivery({
      system: shell.native.notifications,
      isWatched: () => isLookedAt(main.current),
      isSeen: (target) => target?.type === "agent.session" && this.isConversationSeen(target.sessionId),
      open: (target) => this.#open(target),
      log,
    });
    this.transfers = new TransferNoticeQueue({
      file: jsonFileKeptTwice(join(folder, "notices-to-tell.json"), waitingNotices, log),
      session: () => {
        const session = account.currentDesktopNotificationSession();
        // Without the user's wishes nothing can be told yet.
        if (session) return delivery.preferences ? session : "unknown";
        return account.session.state === "unknown" ? "unknown" : undefined;
      },
      copy: () => copy,
      deliver: (notice) => delivery.deliver(notice),
    });
    account.onChanged(() => {
      delivery.endSession();
      this.transfers.flush();
    });

    const ownModule = join(import.meta.dirname, "..", "notification-permission.node");
    const sender = noticeSender(shell.browser.program);
    const permissions = createDesktopNotificationPermissions({
      platform: shell.platform,
      appName: sender?.name ?? buildSettings.name,
      loadNative: loadPermissionModule(settings[PERMISSION_MODULE_SETTING] ?? ownModule),
      openExternal: (address) => shell.native.openOutside(address),
      bundleId: async () => sender?.id ?? process.env["__CFBundleIdentifier"],
    });
    const { onOpen } = serve(notificationCalls, {
      getPermissionStatus: permissions.get,
      requestPermission: permissions.request,
      openSystemSettings: permissions.openSettings,
      openAppSettings: permissions.openAppSettings,
      show: async ({ sessionEpoch, ...notice }, { window }) =>
        window === main.current && sessionEpoch === epoch() && (await delivery.deliver(notice)) === "shown",
      syncPreferences: ({ ready, sessionEpoch, items, transferCopy = DEFAULT_TRANSFER_COPY }, { window }) => {
        if (window !== main.current || sessionEpoch !== epoch()) return false;
        copy = transferCopy;
        delivery.preferences = ready ? items : undefined;
        if (ready) this.transfers.flush();
        return true;
      },
    });
    this.#show = latestForPage(main, onOpen);
    this.#focus = () => main.focus();
  }

  #open(target: DesktopNotificationTarget | undefined): void {
    if (!target) return this.#focus();
    switch (target.type) {
      case "agent.session": {
        const { type: _, ...session } = target;
        return this.doors.conversation({ action: "session", ...session });
      }
      case "task-center":
        return this.doors.transfer(target);
      case "notification-center":
        return this.#show({ notificationId: target.notificationId });
      case "camera.event": {
        const { type, ...event } = target;
        return this.#show({ target: type, ...event });
      }
      default:
        return this.#show({ target: target.type });
    }
  }
}
