import { snKey, snMatches } from "#shared/device-serial.ts";
import type { Scope } from "#shared/scope.ts";
import { confirmPaidCloudHostAccess, isRetainedCloudHost } from "#src/services/cloud-hosts/access.ts";
import { fetchCloudHostOrders, recoverCloudProvision, rentedDevices } from "#src/services/cloud-hosts/calls.ts";
import { type CloudRenewalState, cloudRenewalState, orderTask } from "#src/services/cloud-hosts/progress.ts";
import type { CloudHostOrder, CloudHostProduct, ManagedCloudHost } from "#src/services/cloud-hosts/records.ts";
import { fetchOnboardingCloudHost, fetchPaidCloudHost, retryCloudHost } from "#src/services/cloud-hosts/set-up.ts";
import { showRents } from "#src/services/payments/begun-orders.ts";
import { listBindings } from "#src/services/devices/index.ts";
import { followWhileVisible } from "#src/stores/payments/follow.ts";
import { PurchaseRun } from "#src/stores/payments/purchase-run.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { refreshAndConnectCloudHostDevice, registerOnboardingCloudHost, setFirstClock } from "./register.ts";
import { rentalsSeen } from "./rentals-seen.ts";

export const CREATION_STEPS = ["deviceInfo", "createHost", "startHost", "ready", "register"] as const;
export type CreationStep = (typeof CREATION_STEPS)[number] | "connection";

/** A device on its way from the payment to the user. */
export type Arrival = {
  /** Undefined while the cloud hasn't begun to make it. */
  host: ManagedCloudHost | undefined;
  order: CloudHostOrder | undefined;
  step: CreationStep;
  failed: boolean;
};

/** A month that was paid for a device that the account has. */
export type Renewal = { host: ManagedCloudHost; order: CloudHostOrder; state: CloudRenewalState };

export type RentalState = {
  products: CloudHostProduct[] | undefined;
  /** Everything that the account rents or has rented. */
  hosts: ManagedCloudHost[] | undefined;
  arrival: Arrival | undefined;
  /** Devices that run and that the user has taken from the account, by their ids. */
  unbound: string[];
  /** The last order for a device, when its money went back. */
  refunded: CloudHostOrder | undefined;
  /** What has become of the last renewal of each device, as long as there is something to say of it. */
  renewals: Renewal[];
  /** The device with which the user can work now. */
  connected: string | undefined;
};

const steps: Record<string, CreationStep> = {
  createHost: "createHost",
  initializeHost: "startHost",
  startServices: "startHost",
  ready: "ready",
};
const MOST_TRIES = 3;
const MONTH_MS = 28 * 86_400_000;
const NEW_FOR_MS = 86_400_000;
/** So long the user hears that money went back. */
const TOLD_FOR_MS = 7 * 86_400_000;
/** So long the cloud's lists may lag behind what it has delivered. */
const LISTED_WITHIN_MS = 86_400_000;
/** An order without a date is given up after so long. */
const UNCLEAR_FOR_MS = 15 * 60_000;
const COMING = ["provisioning", "starting", "ready", "failed"];

async function readRented(signal: AbortSignal, known: CloudHostProduct[] | undefined) {
  const [rented, orders, bindings] = await Promise.all([
    rentedDevices(signal, known),
    // What is rented shows without them, too.
    fetchCloudHostOrders(signal).catch(() => undefined),
    listBindings(),
  ]);
  return { ...rented, orders, bindings };
}
type Rented = Awaited<ReturnType<typeof readRented>>;

/**
 * What the account rents in the cloud, and the way of a new device from its payment to the first connection. Nothing of
 * that is remembered here: the cloud knows what was paid and made, so each look goes on where any other one has stopped.
 */
export class RentalRun extends PurchaseRun<RentalState> {
  #isBuying = false;
  /** Something may have been paid that nobody waits for here. */
  #isToLook = false;
  #wanted: string | undefined;
  readonly #onConnected: (deviceSn: string) => void;
  readonly #leadsOn: boolean;
  /** How often each device was registered without success. */
  readonly #failed = new Map<string, number>();
  /** Renewals that were over before this page was opened, so nobody waits for them here. */
  #settled: ReadonlySet<string> | undefined;
  /** Until when each device was paid for when this page was opened. The orders may come later than the devices. */
  #ends: ReadonlyMap<string, string | undefined> | undefined;
  #orders: CloudHostOrder[] | undefined;
  /** The attempt to get a device that was paid, by its order, until the cloud has heard of it. */
  readonly #recoveries = new Map<string, string>();
  /** Since when nobody understands what has become of an order. */
  readonly #unclearSince = new Map<string, number>();

  /** With `leadsOn` the page goes on to the workspace, with the new device or the one that was renewed. */
  constructor(onConnected: (deviceSn: string) => void, leadsOn = false) {
    super({
      products: undefined,
      hosts: undefined,
      arrival: undefined,
      unbound: [],
      refunded: undefined,
      renewals: [],
      connected: undefined,
    });
    this.#onConnected = onConnected;
    this.#leadsOn = leadsOn;
  }

  protected begin(life: Scope): void {
    showRents(life);
    void this.retry();
    followWhileVisible(life, {
      look: async () => {
        const { busy, arrival, renewals, connected } = this.now;
        const isAwaited = this.#isBuying || arrival !== undefined || renewals.some(isUnderWay);
        if (busy || !(isAwaited || this.#isToLook) || connected) return true;
        this.#isToLook = false;
        let hasOrders = false;
        const isRead = await this.look(
          (signal) => readRented(signal, this.now.products),
          (read) => {
            this.#take(read);
            hasOrders = read.orders !== undefined;
          },
        );
        // Only the orders tell of a device that was paid and isn't begun.
        this.#isToLook ||= !hasOrders;
        return isRead && (hasOrders || isAwaited);
      },
      wait: (failed) => Math.min(30_000, 2000 * 2 ** Math.min(failed, 4)),
    });
  }

  /** While something is being paid, what comes of it is looked for. */
  watchPayment(isBuying: boolean): void {
    this.#isBuying = isBuying;
  }

  /** An unpaid order is none any more: it may have been paid with a phone, or in another window. */
  lookSoon = (): void => {
    this.#isToLook = true;
  };

  retry = (): Promise<void> => this.alone(async (signal) => this.#take(await readRented(signal, this.now.products)));

  #take({ products, hosts, orders: read, bindings }: Rented): void {
    this.#orders = read ?? this.#orders;
    const orders = this.#orders ?? [];
    const now = cloudNow();
    const isBound = ({ deviceSn }: ManagedCloudHost) => bindings.some(({ device_sn: sn }) => snMatches(sn, deviceSn));
    const seen = rentalsSeen(hosts.filter(isBound).map(({ deviceSn }) => deviceSn));
    const wasBound = ({ instanceId, deviceSn }: ManagedCloudHost) => seen.has(snKey(deviceSn)) || seen.has(instanceId);
    const apart = hosts.filter(
      (host) => COMING.includes(host.resourceStatus) && !isBound(host) && !isRetainedCloudHost(host, now),
    );
    // Only what is new comes by itself: an older one was taken from the account on purpose.
    const isNew = (host: ManagedCloudHost) =>
      host.instanceId === this.#wanted ||
      (!wasBound(host) && Date.parse(host.expiresAt ?? "") - now > MONTH_MS - NEW_FOR_MS);
    const coming = apart.find((host) => host.resourceStatus !== "ready" || isNew(host));
    const isMade = ({ orderNo, instanceId }: CloudHostOrder) =>
      hosts.some((host) => host.orderNo === orderNo || host.instanceId === instanceId);
    const paid = orders.find((order) => orderTask(order) && !isMade(order) && !isOver(order, now));
    const [latest] = orders.filter(({ operation }) => operation === "create");
    const isRecent = now - Date.parse(latest?.expiresAt ?? "") < TOLD_FOR_MS;
    const isRefunded = latest && isRecent && !isMade(latest) && (latest.refunded || latest.refundPending);
    const order = coming ? orders.find(({ orderNo }) => orderNo === coming.orderNo) : paid;
    const tried = this.#failed.get(coming?.instanceId ?? "") ?? 0;
    const isGivenUp = coming?.resourceStatus === "ready" && tried >= MOST_TRIES;
    const arrival = coming || paid ? arrivalOf(coming, order, () => this.#isStuck(order, now)) : undefined;
    // Nothing goes on by itself any more, so the user has to be offered another try.
    if (arrival && isGivenUp) arrival.failed = true;
    const renewals = renewalsOf(hosts, orders, now);
    const unbound = apart.filter((host) => host !== coming && host.resourceStatus === "ready");
    this.set({
      products,
      hosts,
      arrival,
      unbound: unbound.map(({ instanceId }) => instanceId),
      renewals: renewals.filter((renewal) => isWorthTelling(renewal, now)),
      refunded: isRefunded ? latest : undefined,
      error: undefined,
    });
    const succeeded = renewals.filter(({ state }) => state === "succeeded");
    const ends = (this.#ends ??= new Map(hosts.map(({ instanceId, expiresAt }) => [instanceId, expiresAt])));
    const isOld = ({ host }: Renewal) => ends.get(host.instanceId) === host.expiresAt;
    if (this.#orders) this.#settled ??= new Set(succeeded.filter(isOld).map((renewal) => renewal.order.orderNo));
    const back = succeeded.find(
      (renewal) => this.#settled?.has(renewal.order.orderNo) === false && isBound(renewal.host),
    );
    if (this.#leadsOn && back) setTimeout(() => void this.#reopen(back.order, back.host.deviceSn));
    // What is made begins by itself, as soon as this look has ended.
    if (coming?.resourceStatus === "ready" && !isGivenUp) setTimeout(() => void this.finish());
  }

  /** What nobody understands may still come; the user needn't wait for that alone. */
  #isStuck(order: CloudHostOrder | undefined, now: number): boolean {
    if (!order) return false;
    const { orderNo, expiresAt } = order;
    const since = this.#unclearSince.get(orderNo) ?? now;
    this.#unclearSince.set(orderNo, since);
    const end = Date.parse(expiresAt);
    return Number.isNaN(end) ? now - since >= UNCLEAR_FOR_MS : end < now;
  }

  /** Makes the finished device the account's own, and connects to it. */
  finish = (): Promise<void> =>
    this.alone(async (signal) => {
      const host = this.now.arrival?.host;
      if (host?.resourceStatus !== "ready") return;
      const show = (step: CreationStep) => this.set({ arrival: { ...this.now.arrival!, step, failed: false } });
      try {
        show("register");
        const isPaid = host.source !== "redeem" && host.subscriptionId !== "";
        const reached = isPaid
          ? await fetchPaidCloudHost(host.subscriptionId, signal)
          : await fetchOnboardingCloudHost(host.instanceId, signal);
        await registerOnboardingCloudHost({ ...reached, status: "ready" });
        if (!this.#leadsOn) {
          // Whoever works with another device stays there.
          this.set({ arrival: undefined });
          setTimeout(() => void this.retry());
          return this.#onConnected(host.deviceSn);
        }
        show("connection");
        if (!(await refreshAndConnectCloudHostDevice(host.deviceSn, { signal })))
          throw new Error("DEVICE_CONNECTION_FAILED");
      } catch (error) {
        signal.throwIfAborted();
        const tried = (this.#failed.get(host.instanceId) ?? 0) + 1;
        this.#failed.set(host.instanceId, tried);
        this.set({ arrival: { ...this.now.arrival!, failed: tried >= MOST_TRIES } });
        throw error;
      }
      void setFirstClock();
      this.set({ connected: host.deviceSn });
      this.#onConnected(host.deviceSn);
    });

  /** The user wants a device back that runs and isn't the account's any more. */
  add = ({ instanceId }: Pick<ManagedCloudHost, "instanceId">): Promise<void> => {
    this.#wanted = instanceId;
    return this.retry();
  };

  /** Only payment, delivery and the device itself together open the workspace again. */
  #reopen = (order: CloudHostOrder, deviceSn: string): Promise<void> =>
    this.alone(async (signal) => {
      await confirmPaidCloudHostAccess(order, deviceSn, listBindings, signal);
      if (!(await refreshAndConnectCloudHostDevice(deviceSn, { signal }))) throw new Error("DEVICE_CONNECTION_FAILED");
      this.set({ connected: deviceSn });
      this.#onConnected(deviceSn);
    });

  /** After something has failed on the way. */
  again = async (): Promise<void> => {
    const { host, order } = this.now.arrival ?? {};
    if (host?.resourceStatus === "failed") await this.alone((signal) => retryCloudHost(host.instanceId, signal));
    if (host?.resourceStatus === "ready") await this.finish();
    else if (!host && order) await this.recover(order);
    else await this.retry();
  };

  /** Has the cloud deliver what was paid and didn't come. */
  recover = async ({ orderNo }: CloudHostOrder): Promise<void> => {
    await this.alone(async (signal) => {
      const key = this.#recoveries.get(orderNo) ?? crypto.randomUUID();
      this.#recoveries.set(orderNo, key);
      await recoverCloudProvision(orderNo, key, signal);
      this.#recoveries.delete(orderNo);
    });
    if (this.now.error === undefined) await this.retry();
  };
}

/** Delivered long ago, and not in the list any more: nobody waits for it. */
const isOver = ({ fulfillmentStatus, expiresAt }: CloudHostOrder, now: number): boolean =>
  fulfillmentStatus === "succeeded" && !(now - Date.parse(expiresAt) < LISTED_WITHIN_MS);

/** The last renewal of each device. One that was delivered long ago says nothing about a rent that has ended since. */
function renewalsOf(hosts: readonly ManagedCloudHost[], orders: readonly CloudHostOrder[], now: number): Renewal[] {
  return hosts.flatMap((host) => {
    const order = orders.find(
      ({ operation, status, subscriptionId }) =>
        operation === "renew" && status === "paid" && subscriptionId === host.subscriptionId,
    );
    if (!order) return [];
    const state = cloudRenewalState(order, host, now);
    return state !== "succeeded" && isOver(order, now) ? [] : [{ host, order, state }];
  });
}

const isUnderWay = ({ state }: Renewal): boolean => state === "pending" || state === "restoring";

function isWorthTelling(renewal: Renewal, now: number): boolean {
  const { state, order } = renewal;
  const isBack = order.refunded || order.refundPending;
  return isUnderWay(renewal) || (state === "failed" && (!isBack || now - Date.parse(order.expiresAt) < TOLD_FOR_MS));
}

function arrivalOf(
  host: ManagedCloudHost | undefined,
  order: CloudHostOrder | undefined,
  isStuck: () => boolean,
): Arrival {
  const task = !host && order ? orderTask(order) : undefined;
  const failed =
    host?.resourceStatus === "failed" || task?.status === "failed" || (task?.status === "unknown" && isStuck());
  const step = host?.resourceStatus === "ready" ? "register" : (steps[host?.provisionStep ?? ""] ?? "deviceInfo");
  return { host, order, step, failed };
}
