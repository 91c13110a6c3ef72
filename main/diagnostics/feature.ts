import { randomUUID } from "node:crypto";
import { join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import type { Shell, ShellWindow } from "#platform/shell.ts";
import { crashReportCalls, performanceCalls } from "#shared/bridge/diagnostic-calls.ts";
import { CRASH_ENDPOINT_SETTING } from "#shared/cloud-addresses.ts";
import type { OperationalFailure } from "#shared/diagnostics/operational-failure.ts";
import { framesOf, thrownBy } from "#shared/diagnostics/page-report.ts";
import { buildSettings } from "../build-settings.ts";
import type { Feature } from "../host.ts";
import { Collection } from "./collection.ts";
import { reportFailuresTo } from "./failures.ts";
import { PerformanceMetrics } from "./figures.ts";
import { desktopHardwareDimensions } from "./hardware.ts";
import { ownFrames } from "./own-code.ts";
import { ProcessFigures } from "./process-figures.ts";
import { PagePulse } from "./pulse.ts";
import { recentActions, recordMainDiagnosticAction } from "./recent-actions.ts";
import { Reporting } from "./reporting.ts";
import { hostSurroundings } from "./surroundings.ts";

const TICK_MS = 5000;
const built = join(import.meta.dirname, "..");

/** A file of the application, below its folder; a path on this computer names its user. */
function fileOf(address: string): string | undefined {
  if (address.startsWith("node:")) return address;
  const path = address.startsWith("file:") ? fileURLToPath(address) : address;
  const own = relative(built, path).replaceAll("\\", "/");
  return own.startsWith("..") || own.includes("node_modules") ? undefined : own;
}

/** Nobody waits for a page that can't be seen, and asking would keep it awake. */
const canStandStill = ({ page, loading, state }: ShellWindow): boolean =>
  page !== undefined && !loading && state.visible && state.mode !== "minimized";

function windowsOf({ windows }: Shell) {
  const open = windows.filter(({ closed }) => !closed).map(({ state }) => state);
  return {
    count: open.length,
    visible_count: open.filter(({ visible }) => visible).length,
    focused_count: open.filter(({ focused }) => focused).length,
    minimized_count: open.filter(({ mode }) => mode === "minimized").length,
  };
}

/** Failures reach the makers, without a word of the user's, and only while the user agrees. */
export const diagnostics: Feature = ({ serve, shell, settings, bundles, quit }) => {
  const address = settings[CRASH_ENDPOINT_SETTING] ?? buildSettings.crashEndpoint;
  const collection = address && URL.canParse(address) ? new Collection(address) : undefined;
  let [lag, largestLag] = [0, 0];
  let ticking: NodeJS.Timeout | undefined;
  const measure = (isOn: boolean) => {
    clearInterval(ticking);
    ticking = undefined;
    if (!isOn) return;
    let last = performance.now();
    ticking = setInterval(() => {
      const now = performance.now();
      lag = Math.round(Math.max(0, now - last - TICK_MS));
      largestLag = Math.max(lag, largestLag);
      last = now;
    }, TICK_MS).unref();
  };

  const processes = new ProcessFigures(shell.native.browserProcesses);
  const figures = new PerformanceMetrics({
    dimensions: () => ({
      "sentry.release": `morvane-desktop@${buildSettings.version}`,
      "sentry.environment": "production",
      "os.platform": process.platform,
      ...desktopHardwareDimensions(),
      "shell.version": buildSettings.version,
      "renderer.version": bundles.version,
    }),
    send: (...envelope) => collection?.send(...envelope),
    onChanged: (snapshot) => onFiguresChanged(snapshot),
  });
  const { onChanged: onFiguresChanged } = serve(performanceCalls, {
    get: () => figures.snapshot,
    record: (report, { window }) => {
      figures.record(report);
      if ("operation" in report && report.epoch === figures.snapshot.epoch) reporting.timed(report, window.role);
    },
  });

  const own = { host: ownFrames(() => [built]), pages: ownFrames(bundles.folders) };
  const reporting = new Reporting({
    ownFrames: (isHost) => (isHost ? own.host : own.pages),
    version: buildSettings.version,
    pages: () => bundles.version,
    tags: { "os.platform": process.platform, "os.arch": process.arch, "runtime.browser": shell.browser.version },
    contexts: () => ({
      desktop_runtime: {
        uptime_sec: Math.round(process.uptime()),
        event_loop_lag_ms: lag,
        max_event_loop_lag_ms: largestLag,
      },
      desktop_window: windowsOf(shell),
      ...hostSurroundings(),
      desktop_performance: {
        available: figures.snapshot.active,
        epoch: figures.snapshot.epoch,
        ...(figures.ageMs !== undefined && { age_ms: figures.ageMs }),
        main_heap_used_bytes: process.memoryUsage().heapUsed,
        main_working_set_kib: Math.round(process.memoryUsage.rss() / 1024),
        ...processes.told,
      },
      desktop_recent_actions: recentActions(),
    }),
    send: (event) => collection?.sendEvent(event),
    onConsent: (snapshot) => {
      if (!snapshot.enabled) collection?.stop();
      const isOn = snapshot.enabled && collection !== undefined;
      measure(isOn);
      processes.follow(isOn);
      figures.measure(isOn);
      if (isOn) pulse.follow(() => shell.windows.filter((window) => followed.has(window) && canStandStill(window)));
      else pulse.stop();
      onConsentChanged(snapshot);
    },
  });

  const pulse = new PagePulse(
    (window) => onAsked(null, window),
    (window, stack) => {
      const frames = framesOf(stack, (address) => {
        const url = URL.parse(address);
        return url?.origin === shell.origin ? url.pathname.slice(1) : undefined;
      });
      const stands = { type: "StandstillError", message: "", frames };
      reporting.report({ id: newId(), errors: [stands] }, window.role);
    },
  );
  const followed = new WeakSet<ShellWindow>();
  const follow = (window: ShellWindow) => {
    if (followed.has(window)) return;
    followed.add(window);
    window.on("page-lost", ({ reason }) => {
      const lost = { type: "PageLostError", message: reason.replaceAll("-", " "), frames: [] };
      reporting.report({ id: newId(), errors: [lost], fatal: true }, window.role);
    });
  };
  const { onConsentChanged, onAsked } = serve(crashReportCalls, {
    answer: ({ window }) => pulse.answered(window),
    consent: ({ window }) => {
      follow(window);
      return reporting.consent;
    },
    setConsent: (enabled, reporter) => reporting.setConsent(enabled, reporter),
    report: (report, { window }) => reporting.report(report, window.role),
  });

  // Hears of what nobody has handled, and changes nothing about it.
  const onHostError = (error: unknown) =>
    reporting.report({ id: newId(), errors: thrownBy(error, fileOf), fatal: true }, "host");
  process.on("uncaughtExceptionMonitor", onHostError);
  reportFailuresTo((failure) => reporting.report({ id: newId(), errors: [], failure: told(failure) }, "host"));
  shell.on("before-quit", () => recordMainDiagnosticAction("app.before_quit"));
  quit.addStep("performance metrics", () => figures.dispose());
  quit.addStep("diagnostics", () => {
    reportFailuresTo(undefined);
    process.off("uncaughtExceptionMonitor", onHostError);
    measure(false);
    processes.follow(false);
    pulse.stop();
    collection?.stop();
  });
};

const told = ({ details = {}, ...words }: OperationalFailure) => ({ ...words, details: { ...details } });
const newId = () => randomUUID().replaceAll("-", "");
