import type { ShellWindow, WindowState } from "#platform/shell.ts";
import { updateCalls } from "#shared/bridge/update-calls.ts";
import type { UpdatesSnapshot } from "#shared/desktop-update.ts";
import { buildSettings } from "../build-settings.ts";
import type { Feature } from "../host.ts";
import { AppUpdater } from "./app-updater.ts";
import { UpdateSchedule } from "./update-schedule.ts";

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
    downloadAppUpdate: ({ window }) => (isMain(window) ? app.download() : app.state),
    installAppUpdate: (_locale, interrupts, { window }) =>
      isMain(window) ? app.install(window, interrupts === true) : app.state,
    installAppUpdateOnQuit: ({ window }) => (isMain(window) ? app.installOnQuit() : app.state),
    getRendererInfo: () => ({ current: bundles.version, shell: buildSettings.version }),
    getPendingRendererUpdate: () => bundles.pending(),
    reportStarted: (caller) => bundles.started(caller),
  });

  const checkPages = async () => {
    await bundles.check();
    if (bundles.isRevoked && main.current) await bundles.reload(main.current);
    onPendingRendererUpdateChanged(bundles.pending());
  };

  const schedule = new UpdateSchedule({
    isEnabled: () => isReplaceable || bundles.hasSource,
    checks: [checkPages, () => app.check()],
    log,
  });
  schedule.start();
  quit.addStep("update schedule", () => schedule.stop());

  const returned = shell.platform === "win32" ? schedule.checkOnWindowsForeground : schedule.checkOnForeground;
  launches.offer(() => {
    void returned("second-instance");
    return false;
  });
  let hidden: ShellWindow | undefined;
  main.onState(({ now, before }, window) => {
    if (shell.platform !== "win32") {
      if (now.focused && !before.focused) void returned("focus");
    } else if (isAway(now)) {
      if (!isAway(before)) hidden = window;
    } else if (hidden === window) {
      hidden = undefined;
      void returned(before.visible ? "window-restore" : "window-show");
    }
  });
};

const isAway = ({ visible, mode }: WindowState) => !visible || mode === "minimized";
