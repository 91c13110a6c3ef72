import type { Log } from "#platform/shell.ts";

const EVERY_MS = 4 * 60 * 60_000;
/** Coming back to the application looks again, but not each time. */
const FOREGROUND_SPACING = 30 * 60_000;
const WINDOWS_FOREGROUND_SPACING = 30_000;

type SchedulerOptions = {
  isEnabled: () => boolean;
  checkRendererUpdate: () => Promise<unknown>;
  checkAppUpdate: () => Promise<unknown>;
  log: Log;
  intervalMs?: number;
};

/** Decides when to look for updates. One look runs at a time; who asks meanwhile isn't queued. */
export function createUpdateCheckScheduler(options: SchedulerOptions) {
  const { isEnabled, checkRendererUpdate, checkAppUpdate, log, intervalMs = EVERY_MS } = options;
  let timer: ReturnType<typeof setInterval> | undefined;
  let isRunning = false;
  let startedAt = -Infinity;

  const checkNow = async (reason: string) => {
    if (isRunning || !isEnabled()) return;
    isRunning = true;
    startedAt = Date.now();
    const outcomes = await Promise.allSettled([checkRendererUpdate, checkAppUpdate].map(async (check) => check()));
    for (const outcome of outcomes) {
      if (outcome.status === "rejected") log("error", `[update-check] ${reason} failed`, outcome.reason);
    }
    isRunning = false;
  };
  const checkAfter = (spacing: number) => async (reason: string) => {
    if (Date.now() - startedAt >= spacing) await checkNow(reason);
  };

  return {
    start() {
      if (timer || !isEnabled()) return;
      void checkNow("startup");
      timer = setInterval(() => void checkNow("interval"), intervalMs).unref();
    },
    stop() {
      clearInterval(timer);
      timer = undefined;
    },
    checkNow,
    checkOnForeground: checkAfter(FOREGROUND_SPACING),
    checkOnWindowsForeground: checkAfter(WINDOWS_FOREGROUND_SPACING),
  };
}

type ControllerOptions = { platform: string; check: (reason: string) => Promise<void> };

/** On Windows, the main window that comes back stands for the return to the application. Each answers if it looked. */
export function createWindowsUpdateForegroundController({ platform, check }: ControllerOptions) {
  const isWindows = platform === "win32";
  let wasAway = false;
  const leave = () => void (wasAway = isWindows);
  const look = (reason: string, isDue: boolean) => {
    wasAway = false;
    if (isDue) void check(reason);
    return isDue;
  };
  return {
    reset: () => void (wasAway = false),
    markHidden: leave,
    markMinimized: leave,
    handleWindowShow: () => look("window-show", wasAway),
    handleWindowRestore: () => look("window-restore", wasAway),
    handleSecondInstance: () => look("second-instance", isWindows),
  };
}
