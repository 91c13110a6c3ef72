import { snMatches } from "#shared/device-serial.ts";
import { filledText, list } from "#shared/readers.ts";
import type { Scope } from "#shared/scope.ts";
import { confirmPaidCloudHostAccess, isRetainedCloudHost } from "#src/services/cloud-hosts/access.ts";
import { fetchCloudHostOrders, fetchCloudHostProducts, managedInventory } from "#src/services/cloud-hosts/calls.ts";
import { cloudRenewalState, orderTask } from "#src/services/cloud-hosts/progress.ts";
import type { CloudHostOrder, CloudHostProduct, ManagedCloudHost } from "#src/services/cloud-hosts/records.ts";
import { fetchOnboardingCloudHost, retryCloudHost } from "#src/services/cloud-hosts/set-up.ts";
import { listBindings } from "#src/services/devices/index.ts";
import { followWhileVisible } from "#src/stores/payments/follow.ts";
import { PurchaseRun } from "#src/stores/payments/purchase-run.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { refreshAndConnectCloudHostDevice, registerOnboardingCloudHost, setFirstClock } from "./register.ts";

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

export type RentalState = {
  products: CloudHostProduct[] | undefined;
  /** Everything that the account rents or has rented. */
  hosts: ManagedCloudHost[] | undefined;
  arrival: Arrival | undefined;
  /** Devices that run and that the user has taken from the account, by their ids. */
  unbound: string[];
  /** The last order for a device, when its money went back. */
  refunded: CloudHostOrder | undefined;
  /** A renewal is paid, and the device isn't back yet. */
  isRestoring: boolean;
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
/** Which rented devices were among the account's own. It outlives a restart: what the user has taken out stays out. */
const seen = list(filledText(200), 1000);
/** So long the user hears that money went back. */
const TOLD_FOR_MS = 7 * 86_400_000;
const COMING = ["provisioning", "starting", "ready", "failed"];

async function readRented(signal: AbortSignal) {
  const [hosts, orders, bindings] = await Promise.all([
    managedInventory(signal),
    fetchCloudHostOrders(signal),
    listBindings(),
  ]);
  return { hosts, orders, bindings };
}
type Rented = Awaited<ReturnType<typeof readRented>>;

/**
 * What the account rents in the cloud, and the way of a new device from its payment to the first connection. Nothing of
 * that is remembered here: the cloud knows what was paid and made, so each look goes on where any other one has stopped.
 */
export class RentalRun extends PurchaseRun<RentalState> {
  #isBuying = false;
  #wanted: string | undefined;
  readonly #onConnected: (deviceSn: string) => void;
  readonly #leadsOn: boolean;
  /** How often each device was registered without success. */
  readonly #failed = new Map<string, number>();

  /** With `leadsOn` the page goes on to the workspace, with the new device or the one that was renewed. */
  constructor(onConnected: (deviceSn: string) => void, leadsOn = false) {
    super({
      products: undefined,
      hosts: undefined,
      arrival: undefined,
      unbound: [],
      refunded: undefined,
      isRestoring: false,
      connected: undefined,
    });
    this.#onConnected = onConnected;
    this.#leadsOn = leadsOn;
  }

  protected begin(life: Scope): void {
    void this.retry();
    followWhileVisible(life, {
      look: async () => {
        const { busy, arrival, isRestoring, connected } = this.now;
        if (busy || !(arrival || isRestoring || this.#isBuying) || connected) return true;
        return this.look(
          (signal) => readRented(signal),
          (read) => this.#take(read),
        );
      },
      wait: (failed) => Math.min(30_000, 2000 * 2 ** Math.min(failed, 4)),
    });
  }

  /** While something is being paid, what comes of it is looked for. */
  watchPayment(isBuying: boolean): void {
    this.#isBuying = isBuying;
  }

  retry = (): Promise<void> =>
    this.alone(async (signal) => {
      const [read, products] = await Promise.all([
        readRented(signal),
        this.now.products ?? fetchCloudHostProducts(signal),
      ]);
      this.set({ products });
      this.#take(read);
    });

  #take({ hosts, orders, bindings }: Rented): void {
    const now = cloudNow();
    const isBound = ({ deviceSn }: ManagedCloudHost) => bindings.some(({ device_sn: sn }) => snMatches(sn, deviceSn));
    const before = seen(readOwnedRecord(STORAGE_KEYS.rentalsSeen)) ?? [];
    const wereBound = new Set([...before, ...hosts.filter(isBound).map(({ instanceId }) => instanceId)]);
    if (wereBound.size > before.length) writeOwnedRecord(STORAGE_KEYS.rentalsSeen, [...wereBound]);
    const apart = hosts.filter(
      (host) => COMING.includes(host.resourceStatus) && !isBound(host) && !isRetainedCloudHost(host, now),
    );
    // Only what is new comes by itself: an older one was taken from the account on purpose.
    const isNew = ({ instanceId, expiresAt = "" }: ManagedCloudHost) =>
      instanceId === this.#wanted ||
      (!wereBound.has(instanceId) && Date.parse(expiresAt) - now > MONTH_MS - NEW_FOR_MS);
    const coming = apart.find((host) => host.resourceStatus !== "ready" || isNew(host));
    const isMade = ({ orderNo, instanceId }: CloudHostOrder) =>
      hosts.some((host) => host.orderNo === orderNo || host.instanceId === instanceId);
    const paid = orders.find((order) => orderTask(order) && !isMade(order));
    const [latest] = orders.filter(({ operation }) => operation === "create");
    const isRecent = now - Date.parse(latest?.expiresAt ?? "") < TOLD_FOR_MS;
    const isRefunded = latest && isRecent && !isMade(latest) && (latest.refunded || latest.refundPending);
    const order = coming ? orders.find(({ orderNo }) => orderNo === coming.orderNo) : paid;
    const arrival = coming || paid ? arrivalOf(coming, order) : undefined;
    const renewals = orders
      .filter(({ operation, status }) => operation === "renew" && status === "paid")
      .map((renewal) => {
        const host = hosts.find(({ subscriptionId }) => subscriptionId === renewal.subscriptionId);
        return { renewal, host, state: cloudRenewalState(renewal, host, now) };
      });
    const isRestoring = renewals.some(({ state }) => state === "pending" || state === "restoring");
    const unbound = apart.filter((host) => host !== coming).map(({ instanceId }) => instanceId);
    this.set({ hosts, arrival, unbound, isRestoring, refunded: isRefunded ? latest : undefined, error: undefined });
    const back = renewals.find(({ host, state }) => state === "succeeded" && host && isBound(host));
    if (this.#leadsOn && back?.host) setTimeout(() => void this.#reopen(back.renewal, back.host!.deviceSn));
    const tried = this.#failed.get(coming?.instanceId ?? "") ?? 0;
    // What is made begins by itself, as soon as this look has ended.
    if (coming?.resourceStatus === "ready" && tried < MOST_TRIES) setTimeout(() => void this.finish());
  }

  /** Makes the finished device the account's own, and connects to it. */
  finish = (): Promise<void> =>
    this.alone(async (signal) => {
      const host = this.now.arrival?.host;
      if (host?.resourceStatus !== "ready") return;
      const show = (step: CreationStep) => this.set({ arrival: { ...this.now.arrival!, step, failed: false } });
      try {
        show("register");
        const reached = await fetchOnboardingCloudHost(host.instanceId, signal);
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
    const host = this.now.arrival?.host;
    if (host?.resourceStatus === "failed") await this.alone((signal) => retryCloudHost(host.instanceId, signal));
    if (host?.resourceStatus === "ready") await this.finish();
    else await this.retry();
  };
}

function arrivalOf(host: ManagedCloudHost | undefined, order: CloudHostOrder | undefined): Arrival {
  const failed = host?.resourceStatus === "failed" || (!host && order ? orderTask(order)?.status === "failed" : false);
  const step = host?.resourceStatus === "ready" ? "register" : (steps[host?.provisionStep ?? ""] ?? "deviceInfo");
  return { host, order, step, failed };
}
