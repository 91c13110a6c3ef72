import type { Updater, UpdaterEvent } from "#platform/services.ts";
import type { Log, ShellWindow } from "#platform/shell.ts";
import { type DesktopUpdateSnapshot, updateProgress } from "#shared/desktop-update.ts";
import { captureMainOperationalFailure } from "../diagnostics/failures.ts";
import { recordMainDiagnosticAction } from "../diagnostics/recent-actions.ts";
import { describeWith } from "../diagnostics/surroundings.ts";
import type { Relaunch } from "../life/relaunch.ts";

type Surroundings = {
  /** Absent where the application can't replace itself. */
  updater: Updater | undefined;
  feed: string;
  version: string;
  relaunch: Pick<Relaunch, "runningTransfers" | "endWith">;
  log: Log;
  onChanged: (now: DesktopUpdateSnapshot) => void;
};

const refusals = {
  now: (count: number) => `还有 ${count} 个传输任务正在进行，请完成或暂停后再安装更新。`,
  onQuit: (count: number) => `还有 ${count} 个传输任务正在进行，请完成或暂停后再退出安装更新。`,
};

/** A check would forget what these have reached. */
const underWay: ReadonlySet<string> = new Set(["checking", "available", "downloading", "downloaded", "restarting"]);

/** Looks for newer versions of the whole application, loads them and installs them when the user says so. */
export class AppUpdater {
  readonly #around: Surroundings;
  #state: DesktopUpdateSnapshot;

  constructor(around: Surroundings) {
    this.#around = around;
    this.#state = {
      phase: around.updater ? "idle" : "unsupported",
      channel: around.updater?.channel ?? "",
      currentVersion: around.version,
      update: null,
      progress: null,
      installOnQuit: false,
      lastCheckedAt: null,
      error: null,
    };
    around.updater?.on((event) => this.#hear(event));
    describeWith("desktop_update", () => {
      const { phase, update, progress, installOnQuit } = this.#state;
      return { phase, version: update?.version, percent: progress?.percent, install_on_quit: installOnQuit };
    });
  }

  get state(): DesktopUpdateSnapshot {
    return this.#state;
  }

  /** Answers as soon as the check runs. */
  async check(): Promise<DesktopUpdateSnapshot> {
    const { updater, feed } = this.#around;
    if (!updater || underWay.has(this.#state.phase)) return this.#state;
    this.#patchState({ phase: "checking", update: null, progress: null, error: null, lastCheckedAt: Date.now() });
    updater.check(feed).catch((error: Error) => this.#reportUpdateError(error.message));
    return this.#state;
  }

  async downloadAppUpdate(): Promise<DesktopUpdateSnapshot> {
    const { updater } = this.#around;
    const { phase, update } = this.#state;
    if (!updater || !(phase === "available" || (phase === "error" && update))) return this.#state;
    // An earlier wish to install at the end was for an earlier download.
    updater.atEnd("nothing");
    this.#patchState({ phase: "downloading", progress: null, error: null, installOnQuit: false });
    await updater.download().catch((error: Error) => this.#reportUpdateError(error.message));
    return this.#state;
  }

  installAppUpdateOnQuit(): DesktopUpdateSnapshot {
    const { updater, relaunch } = this.#around;
    if (!updater || this.#state.phase !== "downloaded") return this.#state;
    const running = relaunch.runningTransfers();
    if (running > 0) return this.#patchState({ phase: "downloaded", error: refusals.onQuit(running) });
    updater.atEnd("install");
    return this.#patchState({ installOnQuit: true, error: null });
  }

  /** Ends the application for it. Running transfers are interrupted only when the user has agreed to that. */
  async installAppUpdate(parent: ShellWindow | undefined, interruptTransfers: boolean): Promise<DesktopUpdateSnapshot> {
    const { updater, relaunch } = this.#around;
    if (!updater || this.#state.phase !== "downloaded") return this.#state;
    const running = interruptTransfers ? 0 : relaunch.runningTransfers();
    if (running > 0) return this.#patchState({ phase: "downloaded", error: refusals.now(running) });
    const request = this.#patchState({ phase: "restarting", error: null });
    const back = (error: string | null) =>
      this.#state === request ? this.#patchState({ phase: "downloaded", error }) : this.#state;
    try {
      const isEnding = await relaunch.endWith(parent, () => updater.atEnd("install-and-start"));
      return isEnding ? this.#state : back("restart-prevented");
    } catch (error) {
      return back((error as Error).message);
    }
  }

  #hear(event: UpdaterEvent): void {
    const settled = { progress: null, error: null };
    switch (event.kind) {
      case "checking":
        return;
      case "not-available":
        this.#patchState({ phase: "not-available", update: null, ...settled });
        return;
      case "available":
        this.#patchState({ phase: "available", update: { version: event.version }, ...settled });
        void this.downloadAppUpdate();
        return;
      case "progress":
        this.#patchState({ phase: "downloading", progress: updateProgress(event.progress) ?? null, error: null });
        return;
      case "downloaded":
        this.#patchState({ phase: "downloaded", update: { version: event.version }, ...settled });
        return;
      case "error":
        this.#reportUpdateError(event.message);
    }
  }

  #reportUpdateError(message: string): void {
    const { phase } = this.#state;
    if (phase !== "error") {
      const { updater, version, log } = this.#around;
      log("error", `[update] failed while "${phase}"`, message);
      captureMainOperationalFailure({
        operation: "app_update",
        stage: phase.replaceAll("-", "_"),
        reason: "update_failed",
        details: {
          channel: updater?.channel,
          current_version: version,
          update_version: this.#state.update?.version ?? null,
        },
      });
    }
    this.#patchState({ phase: "error", progress: null, error: message });
  }

  #patchState(change: Partial<DesktopUpdateSnapshot>): DesktopUpdateSnapshot {
    if (change.phase && change.phase !== this.#state.phase) {
      const { update = this.#state.update, installOnQuit = false } = change;
      const data = { phase: change.phase, version: update?.version ?? null, install_on_quit: installOnQuit };
      recordMainDiagnosticAction(`update.${change.phase}`, data);
    }
    this.#state = { ...this.#state, ...change };
    this.#around.onChanged(this.#state);
    return this.#state;
  }
}
