import { waitAtMost } from "#shared/within-time.ts";
import type { ShellWindow, WindowState } from "#platform/shell.ts";
import { updateCalls } from "#shared/bridge/update-calls.ts";
import type { UpdatesSnapshot } from "#shared/desktop-update.ts";
import { buildSettings } from "../build-settings.ts";
import type { Feature } from "../host.ts";
import { AppUpdater } from "./app-updater.ts";
import { createUpdateCheckScheduler, createWindowsUpdateForegroundController } from "./update-schedule.ts";

/** Withdrawn pages wait so long for those that replace them. Mostly the window is loaded only once, then. */
const REPLACED_WITHIN_MS = 60_000;

/** Updates of the application and of its pages: when to look for them, and what pages see and ask of them. */
export const updates: Feature = ({ serve, shell, main, bundles, relaunch, quit, launches, log }) => {
  // A development build is replaced by its developer.
  const isReplaceable = buildSettings.packaged;
  const isMain = (window: ShellWindow) => window === main.current;
  const snapshot = (): UpdatesSnapshot => ({ app: app.state, renderer: bundles.pending() });
  const app = new AppUpdater({
    updater: isReplaceable ? shell.native.updater : undefined,
    feed: buildSettings.updateFeed,
    version: buildSettings.version,
    relaunch,
    log,
    onChanged: () => {
      for (const window of shell.windows) onDesktopUpdateChanged(snapshot(), window);
    },
  });
  const { onDesktopUpdateChanged, onPendingRendererUpdateChanged } = serve(updateCalls, {
    getDesktopUpdateSnapshot: snapshot,
    checkForAppUpdate: ({ window }) => (isMain(window) ? app.check() : app.state),
    downloadAppUpdate: ({ window }) => (isMain(window) ? app.downloadAppUpdate() : app.state),
    installAppUpdate: (_locale, interrupts, { window }) =>
      isMain(window) ? app.installAppUpdate(window, interrupts === true) : app.state,
    installAppUpdateOnQuit: ({ window }) => (isMain(window) ? app.installAppUpdateOnQuit() : app.state),
    getRendererInfo: () => ({ current: bundles.version, shell: buildSettings.version }),
    getPendingRendererUpdate: () => bundles.pending(),
    reportStarted: (caller) => bundles.started(caller),
  });

  const leaveRevoked = async () => {
    if (bundles.isRevoked && main.current && !main.isNeeded()) await bundles.reload(main.current);
  };
  const checkPages = async () => {
    const checked = bundles.check();
    await waitAtMost(REPLACED_WITHIN_MS, checked);
    await leaveRevoked();
    await checked;
    await leaveRevoked();
    onPendingRendererUpdateChanged(bundles.pending());
  };

  const scheduler = createUpdateCheckScheduler({
    isEnabled: () => isReplaceable || bundles.hasSource,
    checkRendererUpdate: checkPages,
    checkAppUpdate: () => app.check(),
    log,
  });
  scheduler.start();
  quit.addStep("update schedule", () => scheduler.stop());

  const onWindows = createWindowsUpdateForegroundController({
    platform: shell.platform,
    check: scheduler.checkOnWindowsForeground,
  });
  launches.offer(() => {
    // Without a window nobody comes back to the application: it begins anew.
    if (main.current && !onWindows.handleSecondInstance()) void scheduler.checkOnForeground("second-instance");
    return false;
  });
  let known: ShellWindow | undefined;
  main.onState(({ now, before }, window) => {
    if (shell.platform !== "win32") {
      if (now.focused && !before.focused) void scheduler.checkOnForeground("focus");
      return;
    }
    // A window that takes another's place hasn't been away.
    if (window !== known) onWindows.reset();
    known = window;
    if (!isAway(now)) {
      if (before.visible) onWindows.handleWindowRestore();
      else onWindows.handleWindowShow();
    } else if (!isAway(before)) {
      if (now.visible) onWindows.markMinimized();
      else onWindows.markHidden();
    }
  });
};

const isAway = ({ visible, mode }: WindowState) => !visible || mode === "minimized";
