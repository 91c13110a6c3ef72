import type { ChildProcess } from "node:child_process";
import type { CaptureRights } from "#platform/services.ts";
import type { Capabilities } from "#shared/memory/capture.ts";
import { PORTABLE_MEMORY_RESTART_LIMIT, type PortableMemorySnapshot, type SilentApp } from "#shared/memory/snapshot.ts";
import type { CollectorStatus, FromCollector, Heartbeat, ToCollector } from "../collector/messages.ts";
import { CapturePermissions } from "./capture-permissions.ts";
import { CollectorSupervisor, type SupervisorTimes } from "./collector-supervisor.ts";

/** What a collector is told first, without what the engine knows by itself. */
type Order = Omit<Extract<ToCollector, { type: "start" }>, "type" | "revision" | "isAway">;
type Written = Extract<FromCollector, { type: "event" }>;

type Options = {
  fork: () => ChildProcess;
  /** What may be taken now; undefined when that is nothing. */
  order: () => Order | undefined;
  rights: CaptureRights | undefined;
  inLine: (work: () => Promise<void>) => Promise<void>;
  onEvent: (event: Written) => void;
  /** The user has paused by keys, or goes on. */
  onToggled: (isPaused: boolean) => void;
  changed: () => void;
  log: (line: string) => void;
  times?: Partial<SupervisorTimes>;
};

type State = {
  status: CollectorStatus;
  capabilities: Capabilities | null;
  restartRequired: boolean;
  isJournalStuck: boolean;
  droppedEvents: number;
  todayEventCount: number;
  silentApps: readonly SilentApp[];
};

/** What takes down: the collector, what the system lets it do, and the orders that it has got. */
export class MemoryEngine {
  readonly collector: CollectorSupervisor;
  readonly permissions: CapturePermissions;
  readonly #options: Options;
  readonly state: State = {
    status: "disabled",
    capabilities: null,
    restartRequired: false,
    isJournalStuck: false,
    droppedEvents: 0,
    todayEventCount: 0,
    silentApps: [],
  };
  /** What the collector tells of an older order says nothing any more. */
  #revision = 0;
  #isSilenced = false;
  #isAway = false;

  constructor(options: Options) {
    this.#options = options;
    this.collector = new CollectorSupervisor({
      fork: options.fork,
      begin: () => this.#firstOrder(),
      onHeartbeat: (heartbeat) => this.#heard(heartbeat),
      // Something newer may have been ordered here meanwhile.
      onToggled: ({ isPaused, revision }) => revision === this.#revision && options.onToggled(isPaused),
      onEvent: (event) => {
        options.onEvent(event);
        if (this.state.todayEventCount === event.todayCount) return;
        this.state.todayEventCount = event.todayCount;
        options.changed();
      },
      onLost: () => this.#is({ capabilities: null }),
      onFuse: () => this.#is({ restartRequired: true, status: "degraded" }),
      log: options.log,
      ...(options.times && { times: options.times }),
    });
    this.permissions = new CapturePermissions(options.rights, {
      isWanted: () => options.order() !== undefined,
      isRunning: () => this.collector.isRunning,
      seesScreen: () => {
        const sight = this.state.capabilities?.screenOcr;
        if (!sight || sight.available) return sight?.available;
        return sight.reason === "screen-permission-denied" ? false : undefined;
      },
      silence: () => {
        Object.assign(this.state, { status: "degraded", capabilities: null } satisfies Partial<State>);
        this.#order(true);
      },
      start: () => this.start(),
      stop: (isDrained) => this.stop(isDrained),
      inLine: options.inLine,
      changed: options.changed,
    });
  }

  /** It was told to take nothing more, and not to go on since. */
  get isSilenced(): boolean {
    return this.#isSilenced;
  }

  get degradationReason(): PortableMemorySnapshot["degradationReason"] {
    if (this.state.restartRequired) return PORTABLE_MEMORY_RESTART_LIMIT;
    if (this.state.droppedEvents > 0) return "journal-queue-full";
    return this.state.isJournalStuck ? "journal-not-written" : undefined;
  }

  /** Nothing more is taken from now on, whatever still has to be done. */
  silence(): void {
    this.#isSilenced = true;
    this.#order(true);
  }

  start(): void {
    this.#isSilenced = false;
    this.collector.start();
    this.#options.changed();
  }

  async stop(isDrained = false): Promise<void> {
    const isOn = this.#options.order() !== undefined;
    Object.assign(this.state, {
      restartRequired: false,
      status: isOn ? "degraded" : "disabled",
      capabilities: null,
    } satisfies Partial<State>);
    await this.collector.stop(++this.#revision, isDrained);
    this.#is({ todayEventCount: 0 });
  }

  /** The break that the user takes or ends has reached its turn. */
  pause(isPaused: boolean): void {
    this.state.status = this.#options.order() ? "degraded" : "disabled";
    if (isPaused) this.#order(true);
    else {
      this.#revision++;
      this.start();
    }
  }

  /** The user wishes for it anew: what went wrong before doesn't count any more. */
  beginAfresh(): void {
    this.collector.resetRestartBudget();
    this.permissions.forgetRestart();
  }

  awayIs(isAway: boolean): void {
    this.#isAway = isAway;
    this.collector.send({ type: "away", isAway });
  }

  end(): void {
    this.permissions.end();
    this.collector.end();
  }

  #order(isPaused: boolean): void {
    this.collector.send({ type: "privacy", isPaused, revision: ++this.#revision });
  }

  #is(change: Partial<State>): void {
    Object.assign(this.state, change);
    this.#options.changed();
  }

  #firstOrder(): ToCollector | undefined {
    const order = this.#options.order();
    if (!order) return undefined;
    Object.assign(this.state, { restartRequired: false, status: "degraded" } satisfies Partial<State>);
    if (!this.permissions.mayStart()) return undefined;
    return { type: "start", ...order, revision: this.#revision, isAway: this.#isAway };
  }

  #heard({ status, capabilities, revision, todayCount, journalDropped, isJournalStuck, silentApps }: Heartbeat): void {
    if (revision !== this.#revision) return;
    const next: State = {
      ...this.state,
      status,
      capabilities,
      todayEventCount: todayCount,
      droppedEvents: journalDropped,
      isJournalStuck,
      silentApps,
    };
    if (JSON.stringify(next) !== JSON.stringify(this.state)) this.#is(next);
    this.permissions.heard();
  }
}
