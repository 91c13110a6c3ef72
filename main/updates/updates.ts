import type { ShellWindow, WindowState } from "#platform/shell.ts";
import { updateCalls } from "#shared/bridge/update-calls.ts";
import type { PendingRendererUpdate, UpdatesSnapshot } from "#shared/desktop-update.ts";
import { buildSettings } from "../build-settings.ts";
import type { Feature } from "../host.ts";
import { AppUpdater } from "./app-updater.ts";
import { UpdateSchedule } from "./update-schedule.ts";

/** The pages come with the application; nothing replaces them by themselves yet. */
const pageBundle = {
  pending: (): PendingRendererUpdate => ({ pending: false }),
  check: async (): Promise<void> => {},
};

/** Updates of the application and of its pages: when to look for them, and what pages see and ask of them. */
export const updates: Feature = ({ serve, shell, main, relaunch, quit, launches, log }) => {
  // A development build is replaced by its developer.
  const isReplaceable = buildSettings.packaged;
  const isMain = (window: ShellWindow) => window === main.current;
  const snapshot = (): UpdatesSnapshot => ({ app: app.state, renderer: pageBundle.pending() });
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
  const { onDesktopUpdateChanged } = serve(updateCalls, {
    getDesktopUpdateSnapshot: snapshot,
    checkForAppUpdate: ({ window }) => (isMain(window) ? app.check() : app.state),
    downloadAppUpdate: ({ window }) => (isMain(window) ? app.download() : app.state),
    installAppUpdate: (_locale, interrupts, { window }) =>
      isMain(window) ? app.install(window, interrupts === true) : app.state,
    installAppUpdateOnQuit: ({ window }) => (isMain(window) ? app.installOnQuit() : app.state),
    getRendererInfo: () => ({ current: buildSettings.version, shell: buildSettings.version }),
    getPendingRendererUpdate: pageBundle.pending,
  });

  const schedule = new UpdateSchedule({
    isEnabled: () => isReplaceable,
    checks: [pageBundle.check, () => app.check()],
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
