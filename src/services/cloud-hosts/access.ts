import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { cloudClockAhead, raceWithAbortSignal } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";
import type { DeviceBinding } from "../devices/binding.ts";
import { fetchManagedCloudHost, managedInventory } from "./calls.ts";
import { isCloudHostDeviceBinding } from "./cloud-host-binding.ts";
import type { CloudHostOrder, ManagedCloudHost } from "./records.ts";

const BUDGET_MS = 2000;
const RECENT_MS = 1000;

/** "retained": its time is over and its data is still there. "restricted": known to be unusable. */
export type CloudHostAccess = "allowed" | "retained" | "restricted" | "setup" | "unknown";
/** There is no device to work with, so one has to be added or paid for. */
export const needsSetup = (access: CloudHostAccess): boolean => ["retained", "restricted", "setup"].includes(access);
export type CloudHostAccessResult = { access: CloudHostAccess; bindings?: DeviceBinding[] };
type LoadBindings = () => Promise<DeviceBinding[]>;

const cloudNow = () => Date.now() + cloudClockAhead() * 1000;

/** Its time is over, and it comes back as it was when it is paid for. */
export const isRetainedCloudHost = (
  { resourceStatus, expiresAt = "", graceUntil = "" }: ManagedCloudHost,
  now: number,
): boolean => resourceStatus !== "destroyed" && Date.parse(expiresAt) <= now && Date.parse(graceUntil) > now;

export function accessForHost(host: ManagedCloudHost, now: number): CloudHostAccess {
  if (isRetainedCloudHost(host, now)) return "retained";
  const { resourceStatus: status, expiresAt = "" } = host;
  if (["destroyed", "destroying", "suspended", "stopped", "expired"].includes(status)) return "restricted";
  const end = Date.parse(expiresAt);
  if (status !== "ready" || Number.isNaN(end)) return "unknown";
  return end > now ? "allowed" : "restricted";
}

export function evaluateCloudHostAccess(
  bindings: readonly DeviceBinding[],
  hosts: readonly ManagedCloudHost[],
  now: number,
): CloudHostAccess {
  if (!bindings.length) return hosts.some((host) => isRetainedCloudHost(host, now)) ? "retained" : "setup";
  const isAtHome = (binding: DeviceBinding) =>
    !isCloudHostDeviceBinding(binding) &&
    Boolean(binding.device_model?.trim() || binding.basic_snapshot?.model_name?.trim());
  if (bindings.some(isAtHome)) return "allowed";
  const verdicts = bindings.map(({ device_sn: sn }): CloudHostAccess => {
    const own = canonicalSn(sn);
    const same = own ? hosts.filter((host) => canonicalSn(host.deviceSn) === own) : [];
    // Which of several is meant nobody knows.
    return same.length === 1 ? accessForHost(same[0]!, now) : "unknown";
  });
  return (["allowed", "unknown", "retained"] as const).find((verdict) => verdicts.includes(verdict)) ?? "restricted";
}

/** What is known while session and region stay the same. */
class AccessScope {
  readonly standing = standingNow();
  /** Rises with each payment that was proven; what was begun before is then older than it. */
  revision = 0;
  deciding: { result: Promise<CloudHostAccessResult>; stop: AbortController; budgetMs: number } | undefined;
  proving: AbortController | undefined;
  recent: { result: CloudHostAccessResult; at: number } | undefined;
  restriction: CloudHostAccessResult | undefined;

  constructor() {
    this.standing.signal.addEventListener("abort", () => {
      this.deciding?.stop.abort(new SessionBoundaryError());
      this.proving?.abort(new SessionBoundaryError());
    });
  }
}

let current: AccessScope | undefined;
function accessScope(): AccessScope {
  if (!current || current.standing.isOver()) current = new AccessScope();
  return current;
}

const budgetOf = (stop: AbortController, budgetMs: number) =>
  setTimeout(() => stop.abort(new Error("CLOUD_ACCESS_BUDGET_EXCEEDED")), budgetMs);

/**
 * Whether the account has a device to work with. All who ask at once get one decision. A slow cloud leaves it open: nobody
 * waits longer, and a restriction that is known stays.
 */
export function resolveCloudHostAccessWithinBudget(
  loadBindings: LoadBindings,
  budgetMs = BUDGET_MS,
): Promise<CloudHostAccessResult> {
  const scope = accessScope();
  // One that may take its time is no answer to whoever waits for it.
  if (scope.deciding && scope.deciding.budgetMs <= budgetMs) return scope.deciding.result;
  if (scope.recent && performance.now() - scope.recent.at < RECENT_MS) return Promise.resolve(scope.recent.result);
  const stop = new AbortController();
  const result = decide(scope, { stop, timer: budgetOf(stop, budgetMs) }, loadBindings).finally(() => {
    if (scope.deciding?.stop === stop) scope.deciding = undefined;
  });
  scope.deciding = { result, stop, budgetMs };
  return result;
}

async function decide(
  scope: AccessScope,
  { stop, timer }: { stop: AbortController; timer: ReturnType<typeof budgetOf> },
  loadBindings: LoadBindings,
): Promise<CloudHostAccessResult> {
  const { revision } = scope;
  const before = (): CloudHostAccessResult => scope.restriction ?? { access: "unknown" };
  let bindings: DeviceBinding[] | undefined;
  try {
    bindings = await raceWithAbortSignal(loadBindings(), stop.signal);
    scope.standing.check();
    let access = evaluateCloudHostAccess(bindings, [], cloudNow());
    if (access !== "allowed") {
      const hosts = await raceWithAbortSignal(managedInventory(stop.signal), stop.signal);
      scope.standing.check();
      access = evaluateCloudHostAccess(bindings, hosts, cloudNow());
    }
    if (scope.revision !== revision) return scope.recent?.result ?? before();
    const result = { access, bindings };
    if (access === "unknown") return scope.restriction ?? result;
    if (access === "restricted" || access === "retained") {
      scope.recent = undefined;
      return (scope.restriction = result);
    }
    scope.restriction = undefined;
    scope.recent = { result, at: performance.now() };
    return result;
  } catch (error) {
    scope.standing.check();
    if (scope.revision !== revision) return scope.recent?.result ?? before();
    if (error instanceof SessionBoundaryError) throw error;
    if (scope.restriction) return scope.restriction;
    return { access: bindings?.length === 0 ? "setup" : "unknown", ...(bindings && { bindings }) };
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Opens the workspace again after a renewal. Only payment, delivery and the device itself together prove that; without a
 * restriction there is nothing to prove.
 */
export async function confirmPaidCloudHostAccess(
  order: CloudHostOrder,
  deviceSn: string,
  loadBindings: LoadBindings,
  signal?: AbortSignal,
): Promise<void> {
  const scope = accessScope();
  if (!scope.restriction) return;
  scope.proving?.abort(new SessionBoundaryError());
  const own = (scope.proving = new AbortController());
  const timer = budgetOf(own, BUDGET_MS);
  const stop = signal ? AbortSignal.any([signal, own.signal]) : own.signal;
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await raceWithAbortSignal(work, stop);
    scope.standing.check();
    if (scope.proving !== own) throw new SessionBoundaryError();
    return result;
  };
  try {
    const isPaid =
      order.orderNo &&
      order.instanceId &&
      order.subscriptionId &&
      deviceSn.trim() &&
      order.status === "paid" &&
      order.fulfillmentStatus === "succeeded" &&
      !order.refundPending &&
      !order.refunded;
    if (!isPaid) throw new Error("CLOUD_ACCESS_PAYMENT_UNCONFIRMED");
    const host = await step(fetchManagedCloudHost(order.instanceId, stop));
    const bindings = await step(loadBindings());
    const isThere =
      host.instanceId === order.instanceId &&
      host.subscriptionId === order.subscriptionId &&
      snMatches(host.deviceSn, deviceSn) &&
      host.resourceStatus === "ready" &&
      Date.parse(host.expiresAt ?? "") > cloudNow() &&
      !host.refundPending &&
      bindings.some(({ device_sn: sn }) => snMatches(sn, deviceSn));
    if (!isThere) throw new Error("CLOUD_ACCESS_RESOURCE_UNCONFIRMED");
    scope.revision++;
    scope.restriction = undefined;
    scope.recent = { result: { access: "allowed", bindings }, at: performance.now() };
    scope.deciding?.stop.abort(new SessionBoundaryError());
    scope.deciding = undefined;
  } finally {
    clearTimeout(timer);
    if (scope.proving === own) scope.proving = undefined;
  }
}
