import { setTimeout as pause } from "node:timers/promises";
import type { Log } from "#platform/shell.ts";
import { snMatches } from "#shared/device-serial.ts";
import { isAtRest, SIDECAR_STATUS, type SidecarTaskView, type TaskRoute } from "#shared/transfer/sidecar-protocol.ts";

/** Lets one run of a task use a way to its device, for as long as who began it may. */
export type TaskRouteLease = {
  route: TaskRoute;
  authToken: string;
  /** Fires when the window, the account or the device's binding has gone. */
  signal: AbortSignal;
  assertCurrent: () => void;
  fileRoute: { id: string; nextOrigin: () => Promise<string> };
  dispose: () => void;
};

type Adopted = { lease: TaskRouteLease; off: () => void; pausing?: Promise<void> };

type Around = {
  call: (method: string, params: object) => Promise<unknown>;
  /** Ends the sidecar's run for certain and begins a new one. */
  settleRun: () => Promise<void>;
  resync: () => Promise<void>;
  viewOf: (taskId: string) => SidecarTaskView | undefined;
  log: Log;
};

const MAX_ACTIVE_TASK_ROUTE_LEASES = 512;
/** How often a paused task is looked at until it has stopped, and after which waits. */
const LOOKS = [0, 100, 300];

const UNSETTLED = "SIDECAR_RUN_UNCERTAIN_UNSETTLED";

/** Nobody knows whether a command was carried out: the task may exist, or run. */
export class SidecarRunUncertainError extends Error {
  constructor(method: string, cause: unknown, isUnsettled = false) {
    super(`${isUnsettled ? UNSETTLED : "SIDECAR_RUN_UNCERTAIN"}: ${method}`, { cause });
  }
}
export const isSidecarRunUncertain = (error: unknown): boolean => error instanceof SidecarRunUncertainError;

/** The sidecar itself has refused, so nothing has happened. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof Error && error.message.startsWith("sidecar rpc ");

const isSame = (a: TaskRoute, b: TaskRoute) => a.deviceSn === b.deviceSn && a.apiPrefix === b.apiPrefix;

/** Which task moves over which way. No way outlives the run that uses it, and none is given back twice. */
export class RouteLeases {
  readonly #around: Around;
  /** Held by a command that is under way. */
  readonly #reserved = new Set<TaskRouteLease>();
  readonly #adopted = new Map<string, Adopted>();
  /** Of runs that are being ended because nobody knows what they do. */
  readonly #unsettled = new Set<TaskRouteLease>();
  #isBlocked = false;
  #settling = 0;
  #hasExited = false;

  constructor(around: Around) {
    this.#around = around;
  }

  reserve(lease: TaskRouteLease): void {
    const refuse = (error: unknown): never => {
      lease.dispose();
      throw error;
    };
    if (this.#isBlocked) refuse(new SidecarRunUncertainError("previous sidecar run has not stopped", undefined, true));
    try {
      lease.assertCurrent();
    } catch (error) {
      refuse(error);
    }
    if (this.#reserved.has(lease)) throw new Error("TASK_ROUTE_LEASE_IN_USE: lease already reserved");
    if (this.#adopted.size + this.#reserved.size >= MAX_ACTIVE_TASK_ROUTE_LEASES)
      refuse(new Error("TASK_ROUTE_LEASE_LIMIT: too many active sidecar routes"));
    this.#reserved.add(lease);
  }

  /** Ends what `reserve` began. What a task has adopted meanwhile stays with it. */
  endReservation(lease: TaskRouteLease): void {
    if (this.#reserved.delete(lease)) lease.dispose();
  }

  adopt(taskId: string, lease: TaskRouteLease): void {
    const held = this.#adopted.get(taskId);
    if (held?.lease === lease) return;
    if (held) {
      if (!isAtRest(this.#around.viewOf(taskId)?.status ?? SIDECAR_STATUS.Doing))
        throw new Error("TASK_ROUTE_RUN_ACTIVE: task already has an active route lease");
      this.release(taskId);
    }
    this.#reserved.delete(lease);
    const aborted = () =>
      void this.#pauseAborted(taskId, lease).catch((error: unknown) =>
        this.#around.log("error", "[sidecar] could not settle an aborted task route", error),
      );
    lease.signal.addEventListener("abort", aborted, { once: true });
    this.#adopted.set(taskId, { lease, off: () => lease.signal.removeEventListener("abort", aborted) });
    if (!lease.signal.aborted) return;
    aborted();
    lease.signal.throwIfAborted();
  }

  release(taskId: string, expected?: TaskRouteLease): void {
    const held = this.#adopted.get(taskId);
    if (!held || (expected && held.lease !== expected)) return;
    this.#adopted.delete(taskId);
    held.off();
    held.lease.dispose();
  }

  isHeld(taskId: string): boolean {
    return this.#adopted.has(taskId);
  }

  /** Fails when the way doesn't lead to the task's device, or not as the task needs it. */
  assertFits(lease: TaskRouteLease, deviceSn: string, bound: TaskRoute | undefined): void {
    lease.assertCurrent();
    if (!snMatches(lease.route.deviceSn, deviceSn))
      throw new Error("TASK_ROUTE_MISMATCH: lease belongs to a different device");
    if (bound && !isSame(lease.route, bound)) throw new Error("TASK_ROUTE_MISMATCH: task route binding is immutable");
  }

  /** Sends a command that moves bytes. When its answer is lost, the run that may carry it out is ended first. */
  async callRouteRun(method: string, params: object, lease: TaskRouteLease): Promise<unknown> {
    try {
      return await this.#around.call(method, params);
    } catch (error) {
      if (isRefusal(error)) throw error;
      await this.#settle(method, error, lease);
      throw new SidecarRunUncertainError(method, error);
    }
  }

  /** Where the transfers of a run must go now. */
  async fileOrigin(id: string): Promise<string> {
    const held = [...this.#reserved, ...[...this.#adopted.values()].map(({ lease }) => lease)];
    const lease = held.find(({ fileRoute }) => fileRoute.id === id);
    if (!lease || this.#unsettled.has(lease)) throw new Error("the transfer's way has ended");
    lease.assertCurrent();
    return lease.fileRoute.nextOrigin();
  }

  /** The run has ended, so nothing moves any more. */
  exited(): void {
    this.#hasExited = true;
    this.#releaseAll();
    for (const lease of this.#unsettled) {
      this.#reserved.delete(lease);
      lease.dispose();
    }
    this.#unsettled.clear();
    if (this.#settling === 0) this.#isBlocked = false;
  }

  end(): void {
    this.#releaseAll();
    for (const lease of this.#reserved) lease.dispose();
    this.#reserved.clear();
    this.#unsettled.clear();
    this.#isBlocked = false;
    this.#settling = 0;
  }

  #releaseAll(): void {
    for (const taskId of this.#adopted.keys()) this.release(taskId);
  }

  /** Who began the transfer has gone while it may still run on their account. */
  #pauseAborted(taskId: string, lease: TaskRouteLease): Promise<void> {
    const held = this.#adopted.get(taskId);
    if (held?.lease !== lease) return Promise.resolve();
    return (held.pausing ??= this.#stop(taskId, lease));
  }

  async #stop(taskId: string, lease: TaskRouteLease): Promise<void> {
    const { call, viewOf, resync } = this.#around;
    const hasStopped = () => isAtRest(viewOf(taskId)?.status ?? SIDECAR_STATUS.Pause);
    try {
      await call("task.pause", { taskId });
      for (const wait of LOOKS) {
        if (hasStopped()) break;
        await pause(wait);
        await resync();
      }
      if (!hasStopped()) throw new Error("task remained active after pause acknowledgement");
    } catch (error) {
      await this.#settle("task.pause", error, lease);
    }
    this.release(taskId, lease);
  }

  async #settle(method: string, cause: unknown, lease: TaskRouteLease): Promise<void> {
    const { settleRun, resync } = this.#around;
    this.#isBlocked = true;
    this.#hasExited = false;
    this.#settling++;
    this.#unsettled.add(lease);
    try {
      await settleRun();
    } catch (error) {
      this.#settling--;
      if (!this.#hasExited) throw new SidecarRunUncertainError(method, new AggregateError([cause, error]), true);
      if (this.#settling === 0) this.#isBlocked = false;
      return;
    }
    this.#settling--;
    this.#unsettled.delete(lease);
    if (this.#settling === 0) this.#isBlocked = false;
    this.#releaseAll();
    await resync();
  }
}
