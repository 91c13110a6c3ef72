import type { CaptureRights } from "#platform/services.ts";
import type { MemoryPermissions } from "#shared/memory/snapshot.ts";

const WATCH_MS = 3000;
const NOT_APPLICABLE: MemoryPermissions = { accessibility: "not-applicable", screenRecording: "not-applicable" };
const UNKNOWN: MemoryPermissions = { accessibility: "unknown", screenRecording: "unknown" };

type Rights = Pick<CaptureRights, "accessibility" | "screenRecording">;

/** The collector, as far as rights of the system decide over it. */
export type PermittedEngine = {
  /** The memory is on, for an account that is served. */
  isWanted: () => boolean;
  isRunning: () => boolean;
  /** Whether the running collector sees the screen; undefined while it needn't, or hasn't told. */
  seesScreen: () => boolean | undefined;
  /** Takes nothing more from now on. */
  silence: () => void;
  start: () => void;
  stop: (isDrained: boolean) => Promise<void>;
  /** Runs in line with other changes, and only if the account is still the one from now. */
  inLine: (work: () => Promise<void>) => Promise<void>;
  changed: () => void;
};

/** Follows what the system lets this application hear and see, and brings the collector in line. */
export class CapturePermissions {
  readonly #rights: Rights | undefined;
  readonly #engine: PermittedEngine;
  #now: MemoryPermissions;
  #timer: NodeJS.Timeout | undefined;
  #hasRestarted = false;
  #isReconciling = false;
  #isDue = false;

  /** Without `rights` the system asks for none. */
  constructor(rights: Rights | undefined, engine: PermittedEngine) {
    this.#rights = rights;
    this.#engine = engine;
    this.#now = rights ? UNKNOWN : NOT_APPLICABLE;
  }

  get now(): MemoryPermissions {
    return { ...this.#now };
  }

  /** Asks the system anew, because the user may have changed their mind in its settings. */
  mayStart(): boolean {
    this.refresh();
    return !this.#rights || this.#now.accessibility === "granted";
  }

  refresh(): void {
    const rights = this.#rights;
    if (!rights) return;
    const ask = (right: () => boolean) => {
      try {
        return right() ? "granted" : "ungranted";
      } catch {
        return "unknown";
      }
    };
    const accessibility = ask(() => rights.accessibility());
    const screenRecording = ask(() => rights.screenRecording());
    this.#publish({ ...this.#now, accessibility, screenRecording });
  }

  /** Looks now and then while the memory is on. */
  watch(isOn: boolean): void {
    if (isOn === (this.#timer !== undefined) || !this.#rights) return;
    clearInterval(this.#timer);
    this.#timer = isOn ? setInterval(() => this.refresh(), WATCH_MS).unref() : undefined;
  }

  /** The user has changed something: one more restart may help. */
  forgetRestart(): void {
    this.#hasRestarted = false;
    this.#recoveryIs(undefined);
  }

  /** The collector has told how it is. */
  heard(): void {
    const sees = this.#rights && this.#engine.seesScreen();
    const recovery = this.#now.screenRecordingRecovery;
    if (sees === false ? recovery !== "restart-recommended" : sees && recovery) void this.#reconcile();
  }

  end(): void {
    clearInterval(this.#timer);
  }

  #recoveryIs(recovery: MemoryPermissions["screenRecordingRecovery"]): void {
    const { accessibility, screenRecording } = this.#now;
    this.#publish({ accessibility, screenRecording, ...(recovery && { screenRecordingRecovery: recovery }) });
  }

  #publish({ accessibility, screenRecording, screenRecordingRecovery: recovery }: MemoryPermissions): void {
    const before = this.#now;
    const hasRecovery = screenRecording === "granted" && recovery;
    this.#now = { accessibility, screenRecording, ...(hasRecovery && { screenRecordingRecovery: recovery }) };
    if (JSON.stringify(this.#now) === JSON.stringify(before)) return;
    if (screenRecording !== before.screenRecording) this.#hasRestarted = false;
    if (before.accessibility === "granted" && accessibility !== "granted") this.#engine.silence();
    this.#engine.changed();
    void this.#reconcile();
  }

  async #reconcile(): Promise<void> {
    this.#isDue = true;
    if (this.#isReconciling) return;
    this.#isReconciling = true;
    while (this.#isDue) {
      this.#isDue = false;
      await this.#engine
        .inLine(() => this.#bringInLine())
        .catch(() => this.#recoveryIs(this.#hasRestarted ? "restart-recommended" : undefined));
    }
    this.#isReconciling = false;
  }

  async #bringInLine(): Promise<void> {
    const engine = this.#engine;
    const { accessibility, screenRecording, screenRecordingRecovery: recovery } = this.#now;
    if (!engine.isWanted()) return;
    if (accessibility !== "granted") {
      if (engine.isRunning()) await engine.stop(false);
      return;
    }
    if (!engine.isRunning()) {
      if (recovery !== "restart-recommended") engine.start();
      return;
    }
    const sees = engine.seesScreen();
    if (sees) this.#recoveryIs(undefined);
    if (sees !== false || screenRecording !== "granted") return;
    // A program that runs already doesn't always get a right that was given later.
    if (this.#hasRestarted) return this.#recoveryIs("restart-recommended");
    this.#hasRestarted = true;
    this.#recoveryIs("checking");
    await engine.stop(true);
    if (engine.isWanted()) engine.start();
  }
}
