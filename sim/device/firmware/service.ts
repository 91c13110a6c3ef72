import { count, optional, record, text } from "#shared/readers.ts";
import { type Device, keptFor } from "../device.ts";
import { FIRMWARE_STATE } from "../files/device-files.ts";
import { hiddenJson } from "../files/hidden-json.ts";
import { rememberedFor } from "../remembered.ts";
import { type Component, firstComponents, firstModels, type Model } from "./packages.ts";
import { type Release, releaseOf } from "./releases.ts";

type Status = Record<string, unknown> & { state: string; busy: boolean; rebooting: boolean };
type SyncEvent = { seq: number; type: string; payload: unknown };

const FIRMWARE_SIZE = 2.1e9;
const MOST_EVENTS = 5000;
/** Steps of the work, of which each takes a moment. */
const STEPS = { load: 20, write: 12, silence: 10, start: 4, package: 8 };

const kept = record({ version: text(32), loaded: optional(count) });
const stepsOf = { 0: 20, 1: 400 };

/** Models and components that were brought up to date, each with its version. */
const installed = rememberedFor("installed packages", () => new Map<string, string>());

/** Installs what a device runs on. It goes on with it whoever has asked, and tells each step. */
export class FirmwareService {
  /** How long a step takes, in milliseconds. */
  stepMs: number;
  /** The newest one that the makers offer; none when the device is up to date. */
  release: Release | undefined;
  models: Model[] = firstModels();
  components: Component[] = firstComponents();
  /** Some devices tell only one version, of all models together. */
  tellsModelsAsOne = false;
  readonly events: SyncEvent[] = [];
  readonly #device: Device;
  readonly #kept;
  readonly #waiting = new Set<() => void>();
  #status: Status = { state: "idle", busy: false, rebooting: false };
  #work: (() => void) | undefined;
  /** Bytes of the release that are there already, also after a power failure. */
  #loaded = 0;
  #modelUpdate: Record<string, unknown> = { state: "idle", phase: "idle", busy: false, percent: 0 };
  #revision = 0;

  constructor(device: Device) {
    this.#device = device;
    this.stepMs = stepsOf[device.pace];
    this.#kept = hiddenJson(device.files, FIRMWARE_STATE, kept, () => ({ version: "4.2.0" }));
    // Tests offer one when they want it.
    if (device.pace === 1 && this.version === "4.2.0") this.release = releaseOf("4.3.0");
    for (const model of this.models) {
      const version = installed(device).get(model.id);
      if (version === model.version) Object.assign(model, { status: "installed", current_version: version });
    }
    for (const one of this.components) {
      const version = installed(device).get(one.component_id);
      if (version === one.target_version) Object.assign(one, { state: "installed", installed_version: version });
    }
    device.scope.add(() => this.#work?.());
    device.power.onReturn(() => this.#restarted());
    device.power.onLoss(() => this.#work?.());
  }

  get version(): string {
    return this.#kept.value.version;
  }

  get status(): Status {
    return { ...this.#status, current_version: this.version };
  }

  get modelUpdate() {
    return this.#modelUpdate;
  }

  get isBusy(): boolean {
    return this.#status.busy;
  }

  load(): void {
    const { release } = this;
    if (!release) return;
    const from = Math.round((this.#loaded / FIRMWARE_SIZE) * STEPS.load);
    const told = () =>
      this.#tell({
        ...this.#about("firmware"),
        state: "downloading",
        busy: true,
        percent: Math.round((100 * this.#loaded) / FIRMWARE_SIZE),
        downloaded_bytes: this.#loaded,
        total_bytes: FIRMWARE_SIZE,
      });
    told();
    this.#steps(
      STEPS.load - from,
      (step) => {
        this.#loaded = ((from + step) / STEPS.load) * FIRMWARE_SIZE;
        told();
      },
      () => this.#tell({ ...this.#about("firmware"), state: "downloaded", busy: false, percent: 100 }),
    );
  }

  get isLoaded(): boolean {
    return this.#loaded >= FIRMWARE_SIZE;
  }

  install(): void {
    const { power } = this.#device;
    const installing = (stage: string, percent: number) =>
      this.#tell({ ...this.#about("firmware"), state: "upgrading", stage, busy: true, percent });
    // The service needs a moment until it begins.
    this.#steps(
      STEPS.write,
      (step) => {
        if (step === 3) this.#device.services = "starting";
        installing(
          step < 3 ? "preparing" : step > STEPS.write - 2 ? "finalizing" : "installing",
          Math.round((100 * step) / STEPS.write),
        );
      },
      () => {
        this.#tell({ ...this.#about("firmware"), state: "rebooting", busy: true, rebooting: true, percent: 100 });
        power.cut();
        if (this.release?.fate === "never-returns") return;
        this.#work = this.#device.world.at(this.#device.world.now() + STEPS.silence * this.stepMs, () => power.back());
      },
    );
  }

  /** What was being done when the power went decides with what it starts again. */
  #restarted(): void {
    const { state } = this.#status;
    const { release } = this;
    if (state === "downloading") {
      this.load();
      return;
    }
    if (!["upgrading", "rebooting"].includes(state)) return;
    const isNew = state === "rebooting" && release?.fate === "works";
    this.#device.services = "starting";
    if (isNew) {
      this.#kept.value.version = release.version;
      this.#kept.save();
      this.release = undefined;
    }
    this.#loaded = 0;
    this.#steps(
      STEPS.start,
      () => {},
      () => {
        this.#device.services = "up";
        const target_version = release?.version;
        const about = { operation: "firmware", target_version, firmware_id: release?.id };
        this.#tell({ ...about, state: isNew ? "completed" : "rollback_completed", busy: false });
      },
    );
  }

  loadModels(ids: readonly string[]): void {
    const chosen = this.models.filter(({ id, status }) => ids.includes(id) && status === "update_available");
    const operation_id = `models-${++this.#revision}`;
    const started_at = this.#device.world.now();
    const update = (state: string, phase: string, percent: number) => {
      const updated_at = this.#device.world.now();
      const target_model_ids = chosen.map(({ id }) => id);
      const busy = state === "running";
      this.#modelUpdate = {
        operation_id,
        state,
        phase,
        target_model_ids,
        started_at,
        updated_at,
        revision: ++this.#revision,
        busy,
        percent,
      };
      this.#tell({ operation: "ai_models", state: busy ? "downloading" : "idle", busy, percent });
    };
    this.#steps(
      STEPS.package,
      (step) => {
        for (const model of chosen)
          Object.assign(model, { status: "downloading", downloaded_bytes: (model.size * step) / STEPS.package });
        update("running", "downloading", Math.round((95 * step) / STEPS.package));
      },
      () => {
        for (const model of chosen) {
          Object.assign(model, { status: "installed", current_version: model.version });
          this.#keep(model.id, model.version);
        }
        update("completed", "completed", 100);
      },
    );
    update("running", "downloading", 0);
  }

  loadComponent(one: Component): void {
    const told = () =>
      this.#tell({
        operation: "component",
        component_id: one.component_id,
        component_state: one.state,
        state: one.state === "downloading" || one.state === "installing" ? one.state : "idle",
        busy: one.state === "downloading" || one.state === "installing",
      });
    const fail = () => {
      Object.assign(one, { state: "failed", phase: "", error_code: one.fault });
      told();
    };
    Object.assign(one, { state: "downloading", error_code: "", downloaded_bytes: 0 });
    if (one.fault === "insufficient_storage" || this.#device.room < one.size) {
      one.fault ||= "insufficient_storage";
      fail();
      return;
    }
    this.#steps(
      STEPS.package,
      (step) => {
        one.downloaded_bytes = (one.size * step) / STEPS.package;
        if (step === STEPS.package) one.state = "installing";
        told();
      },
      () => {
        // Only a whole package can be checked.
        if (one.fault) {
          fail();
          return;
        }
        Object.assign(one, { state: "installed", installed_version: one.target_version });
        this.#keep(one.component_id, one.target_version);
        told();
      },
    );
    told();
  }

  cancelComponent(one: Component): void {
    this.#work?.();
    Object.assign(one, { state: one.installed_version ? "installed" : "available", downloaded_bytes: 0 });
    this.#tell({
      operation: "component",
      component_id: one.component_id,
      component_state: one.state,
      state: "idle",
      busy: false,
    });
  }

  /** The events after a place, and those that come later. */
  async *after(seq: number): AsyncGenerator<SyncEvent> {
    let next = seq;
    for (;;) {
      for (const event of this.events.filter((one) => one.seq > next)) {
        next = event.seq;
        yield event;
      }
      await new Promise<void>((resolve) => {
        const wake = () => {
          this.#waiting.delete(wake);
          resolve();
        };
        this.#waiting.add(wake);
      });
    }
  }

  get cursor(): number {
    return this.events.at(-1)?.seq ?? 0;
  }

  /** Something happens at the device that clients hear of. */
  announce(type: string, payload: unknown): void {
    this.events.push({ seq: this.cursor + 1, type, payload });
    if (this.events.length > MOST_EVENTS) this.events.shift();
    for (const wake of this.#waiting) wake();
  }

  #keep(id: string, version: string): void {
    installed(this.#device).set(id, version);
    this.#device.onChange();
  }

  #about(operation: string) {
    const { release } = this;
    return { operation, firmware_id: release?.id, target_version: release?.version };
  }

  #tell(status: Partial<Status> & { state: string }): void {
    this.#status = {
      busy: false,
      rebooting: false,
      ...status,
      updated_at: this.#device.world.now() + ++this.#revision / 1000,
    };
    this.announce("ota.status", this.status);
  }

  #steps(count: number, each: (step: number) => void, end: () => void): void {
    const { world } = this.#device;
    const next = (step: number) => {
      this.#work = world.at(world.now() + this.stepMs, () => {
        if (step > count) end();
        else {
          next(step + 1);
          each(step);
        }
      });
    };
    next(1);
  }
}

export const firmwareOf = keptFor((device) => new FirmwareService(device));
