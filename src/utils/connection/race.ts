import type { RouteKind } from "#shared/device-route.ts";
import { DeviceUnboundError } from "#src/services/local-server/index.ts";
import type { ConnectionResult } from "./connection-result.ts";
import { NoWayError } from "./no-way-error.ts";

export function messageOf(error: unknown): string {
  const said: unknown = error instanceof Error ? error.message : (error ?? "unknown");
  return String(said);
}

export const firstUnbound = (errors: readonly unknown[]): unknown =>
  errors.find((error) => error instanceof DeviceUnboundError);

/** The first value to come. When none does, the failure has all failures in `errors`, in the order of the list. */
export async function firstFulfilled<T>(
  pending: readonly PromiseLike<T>[],
  allFailed = "All probes failed",
): Promise<T> {
  if (!pending.length) throw new Error("No promises to resolve");
  return Promise.any(pending).catch((error: AggregateError) => {
    throw new AggregateError(error.errors, allFailed);
  });
}

/** One way of getting to the device, under way. */
export type StrategyTask = { mode: RouteKind; outcome: Promise<ConnectionResult> };

/**
 * The first way that works wins. The preferred one gets a start: until `preferredWindowMs` have passed, others only
 * wait for it to fail.
 */
export function raceTasks(
  tasks: readonly StrategyTask[],
  preferredMode: RouteKind,
  preferredWindowMs: number,
): Promise<ConnectionResult> {
  return new Promise((resolve, reject) => {
    let left = tasks.length;
    let isPreferredAwaited = preferredWindowMs > 0 && tasks.some(({ mode }) => mode === preferredMode);
    let fallback: ConnectionResult | undefined;
    const failures: { mode: RouteKind; error: unknown }[] = [];

    const win = (result: ConnectionResult) => {
      clearTimeout(timer);
      resolve(result);
    };
    const waitNoLonger = () => {
      isPreferredAwaited = false;
      if (fallback) win(fallback);
    };
    const timer = isPreferredAwaited ? setTimeout(waitNoLonger, preferredWindowMs) : undefined;
    const settled = () => {
      left -= 1;
      if (left > 0) return;
      waitNoLonger();
      clearTimeout(timer);
      const reasons = failures.map(({ mode, error }) => `${mode}: ${messageOf(error)}`).join("; ");
      reject(
        firstUnbound(failures.map(({ error }) => error)) ??
          new NoWayError(reasons || "All connection strategies failed"),
      );
    };

    const follow = async ({ mode, outcome }: StrategyTask) => {
      try {
        const result = await outcome;
        if (isPreferredAwaited && mode !== preferredMode) fallback = result;
        else win(result);
      } catch (error) {
        failures.push({ mode, error });
        if (mode === preferredMode) waitNoLonger();
      }
      settled();
    };
    if (!tasks.length) reject(new NoWayError("No connection strategies available"));
    for (const task of tasks) void follow(task);
  });
}
