import type { AnyRouter } from "@tanstack/react-router";
import type { WindowRole } from "#shared/bridge/kinds.ts";
import { keepDoubleClick } from "./components/ui/overlay/keep-double-click.ts";
import { keepUndoInPlace } from "./components/ui/overlay/undo-in-place.ts";
import { takeBackLeaving } from "./components/workspace/chat/composer/leaving-kept.ts";
import { installChatUxSessionLifecycle } from "./components/workspace/chat/panel/lease.ts";
import { settingsPages } from "./components/profile/settings/settings-pages.ts";
import { letBackClose } from "./routes/back-closes.ts";
import { followRent } from "./routes/entry/later-access.ts";
import { tellOfOffice } from "./routes/office-elsewhere.ts";
import { renewForOtherWindows } from "./services/account/for-other-windows.ts";
import { replayPlannerGrantRevokes } from "./services/local-server/index.ts";
import { askAboutComposerUploads } from "./services/page/ask-before-leaving.ts";
import { tellOfFullDisk } from "./services/page/disk-full.ts";
import { openMenusByHolding } from "./services/page/held-finger.ts";
import { keepKeysHere } from "./services/page/keys-stay-here.ts";
import { keepLongLines } from "./services/page/long-lines.ts";
import { refuseStrayFiles } from "./services/page/stray-files.ts";
import { tellOfLeaving } from "./services/page/tell-of-leaving.ts";
import { leaveNoRoomForTitleBar } from "./services/page/title-bar.ts";
import { startMainWindowMetrics } from "./services/performance-metrics/main-window.ts";
import { followFarewell } from "./stores/account-security/farewell.ts";
import { startFollowing } from "./stores/chat/following.ts";
import { holdUnasked } from "./stores/chat/send/consent.ts";
import { startClientLogRuntime } from "./stores/client-log/runtime.ts";
import { noteRentals } from "./stores/cloud-hosts/rentals-seen.ts";
import { followLeftDevice } from "./stores/relay/left-device.ts";
import { startAppGatewaySync } from "./stores/device-apps/gateway-sync.ts";
import { startFirmware } from "./stores/device-ota/firmware.ts";
import { startReports } from "./stores/improvement-consent/surroundings.ts";
import { startMeetings } from "./stores/meetings/index.ts";
import { refreshUnread } from "./stores/notifications/centre.ts";
import { startServerNotices } from "./stores/notifications/feed-sync.ts";
import { startNoticePreferences } from "./stores/notifications/preferences.ts";
import { startMemory } from "./stores/portable-memory/index.ts";
import { startDeviceTimezone } from "./stores/schedules/device-timezone.ts";
import { learnKeyboard } from "./stores/shortcuts/keyboard-layout.ts";
import { followTransfers } from "./stores/task-center/index.ts";
import { startTransferMetrics } from "./stores/task-center/metrics.ts";
import { desktop } from "./utils/desktop.ts";

type Page = { router: AnyRouter; role: WindowRole | "browser" };

/** A page that only ends a sign-out has these, too. */
export function followChats(): void {
  holdUnasked();
  startFollowing();
}

/** What the pages have running, and their first screen does without: in these windows, or else in all. */
const starts: readonly { start: (page: Page) => unknown; in?: readonly Page["role"][] }[] = [
  { start: followChats },
  { start: keepUndoInPlace },
  { start: askAboutComposerUploads },
  { start: leaveNoRoomForTitleBar },
  { start: openMenusByHolding },
  { start: tellOfLeaving },
  { start: noteRentals },
  { start: followLeftDevice, in: ["main", "browser"] },
  { start: () => learnKeyboard() },
  { start: startDeviceTimezone },
  { start: startFirmware },
  { start: startAppGatewaySync, in: ["main"] },
  { start: startMainWindowMetrics, in: ["main"] },
  { start: startTransferMetrics, in: ["main"] },
  { start: startNoticePreferences, in: ["main"] },
  { start: () => startServerNotices(() => void refreshUnread()), in: ["main"] },
  { start: startMemory, in: ["main"] },
  { start: renewForOtherWindows, in: ["main"] },
  { start: tellOfFullDisk, in: ["main"] },
  { start: startMeetings },
  { start: ({ router }) => installChatUxSessionLifecycle(router.history) },
  { start: ({ router }) => letBackClose(router.history) },
  { start: ({ router }) => tellOfOffice(router) },
  { start: takeBackLeaving },
  { start: followTransfers },
  { start: keepLongLines },
  { start: keepKeysHere },
  { start: followFarewell },
  { start: ({ router, role }) => role !== "detached-chat" && followRent(router) },
  { start: refuseStrayFiles },
  { start: keepDoubleClick },
  { start: ({ role }) => startReports(role === "main") },
  { start: ({ role }) => startClientLogRuntime(role === "main" || role === "browser") },
  { start: () => void prepareForOffline().catch(() => {}), in: ["browser"] },
  // A session may have ended before its device took everything back.
  { start: () => void replayPlannerGrantRevokes().catch(() => {}) },
];

export function startRest(router: AnyRouter): void {
  const role = desktop()?.window?.role ?? "browser";
  for (const { start, in: windows } of starts) if (!windows || windows.includes(role)) start({ router, role });
}

/** A browser that has lost its network can't load these any more, and its user signs out all the same. */
const prepareForOffline = (): Promise<unknown> =>
  Promise.all([
    import("./components/ui/confirm/confirm-dialog.tsx"),
    import("./components/auth/session-expired-dialog.tsx"),
    import("./components/profile/settings/settings-modal.tsx"),
    ...Object.values(settingsPages).map((page) => page.load?.()),
  ]);
