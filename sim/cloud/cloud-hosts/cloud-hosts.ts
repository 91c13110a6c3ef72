import { randomUUID } from "node:crypto";
import { DEMO_DEVICE_CODE } from "#shared/demo-accounts.ts";
import { monthsLater } from "../billing/billing.ts";
import { Refusal } from "../envelopes.ts";
import type { CloudState, PaymentOrder, RentedHost } from "../state.ts";

const DAY = 86_400;
/** So long a device's data is kept after its rent has run out. */
const KEPT_FOR = 7 * DAY;
/** Codes that give a device for a month. */
const CODE = new RegExp(`^${DEMO_DEVICE_CODE}\\d{3}$`);

/** Answers the name at which the device is reached, as soon as it runs. */
export type StartHost = (sn: string) => string;
type Made = { product: string; readyAt: number; order?: PaymentOrder; code?: string };

/** The devices that accounts rent in this region's cloud. */
export class CloudHosts {
  /** How long it takes to set one up, and whether that fails. */
  setUpSeconds = 6;
  fails = false;
  /** Until when a window has the right to show a warning. */
  readonly claims = new Map<string, number>();
  readonly #state: CloudState;
  readonly #now: () => number;
  readonly #start: StartHost | undefined;

  constructor(state: CloudState, now: () => number, start: StartHost | undefined) {
    this.#state = state;
    this.#now = now;
    this.#start = start;
  }

  ofAccount = (owner: string): RentedHost[] => this.#state.rentedHosts.filter((host) => host.owner === owner);

  /** By its own id, its subscription or its serial number. */
  require(owner: string, key: string): RentedHost {
    const host = this.ofAccount(owner).find(({ id, subscription, sn }) => [id, subscription, sn].includes(key));
    if (!host) throw new Refusal("not_found", "SUBSCRIPTION_NOT_FOUND");
    return host;
  }

  create(owner: string, { product, readyAt, order, code }: Made): RentedHost {
    const known = this.ofAccount(owner).find((host) => order && host.orderNo === order.no);
    if (known) return known;
    const number = this.#state.rentedHosts.length + 1;
    const now = this.#now();
    const host: RentedHost = {
      id: `host_${randomUUID()}`,
      subscription: String(now * 100 + number),
      sn: `MVC${String(now % 10_000_000).padStart(7, "0")}${String(number).padStart(3, "0")}`,
      owner,
      source: order ? "paid" : "redeem",
      product,
      ...(order && { orderNo: order.no }),
      ...(order?.provider === "paypal" && { provider: "paypal" as const }),
      ...(code && { code }),
      createdAt: now,
      readyAt,
      expiresAt: monthsLater(now, 1),
      ...(this.fails && { failed: true }),
      shown: [],
    };
    this.#state.rentedHosts.push(host);
    this.addressOf(host);
    return host;
  }

  /** Its name in the public net; it starts if it doesn't run. */
  addressOf = (host: RentedHost): string | undefined => (this.#isGone(host) ? undefined : this.#start?.(host.sn));

  /** What a code has given already. It belongs to whoever was first. */
  usedCode(owner: string, code: string): RentedHost | undefined {
    if (!CODE.test(code)) throw new Refusal("unprocessable", "CODE_INVALID");
    const used = this.#state.rentedHosts.find((host) => host.code === code);
    if (used && used.owner !== owner) throw new Refusal("conflict", "CODE_USED");
    return used;
  }

  /** Typed again, a code gives the same device. */
  redeem(owner: string, code: string): RentedHost {
    return (
      this.usedCode(owner, code) ??
      this.create(owner, { product: "cloud-s", code, readyAt: this.#now() + this.setUpSeconds })
    );
  }

  mayRenew(owner: string, subscription: string): void {
    const host = this.require(owner, subscription);
    if (this.#isGone(host)) throw new Refusal("conflict", "host_destroyed");
    if (host.renewedBy && host.expiresAt - this.#now() > 31 * DAY)
      throw new Refusal("conflict", "cloud_host_renewal_scheduled", { renewal_window: this.windowOf(host) });
  }

  windowOf = ({ expiresAt, renewedBy }: RentedHost) => ({
    reason: "already_renewed",
    opens_at: new Date((expiresAt - 30 * DAY) * 1000).toISOString(),
    closes_at: new Date(expiresAt * 1000).toISOString(),
    order_no: renewedBy,
  });

  /** The next month comes after those that are paid; another product begins now, for as long as all that was paid lasts. */
  extend(
    owner: string,
    subscription: string,
    { product, order, worth }: { product: string; order: PaymentOrder; worth: (code: string) => number },
  ): void {
    const host = this.require(owner, subscription);
    const now = this.#now();
    const isChange = product !== "" && product !== host.product;
    const isConversion = order.provider === "paypal" && !host.provider;
    if (isConversion && order.credit > 0) host.expiresAt = monthsLater(now, 1);
    else if (isChange) {
      const left = (Math.max(0, host.expiresAt - now) * worth(host.product)) / worth(product);
      host.expiresAt = Math.max(monthsLater(now, 1), now + Math.floor(left));
    } else host.expiresAt = monthsLater(Math.max(host.expiresAt, now), 1);
    host.renewedBy = order.no;
    if (order.provider === "paypal") host.provider = "paypal";
    delete host.trouble;
    if (product) host.product = product;
  }

  giveUp(orderNo: string): void {
    this.#state.rentedHosts = this.#state.rentedHosts.filter((host) => host.orderNo !== orderNo);
  }

  /** What nobody has renewed in time is deleted. */
  #isGone = (host: RentedHost): boolean => host.destroyedAt !== undefined || this.keptUntil(host) <= this.#now();

  statusOf(host: RentedHost): string {
    const { failed, readyAt, expiresAt } = host;
    const now = this.#now();
    if (this.#isGone(host)) return "destroyed";
    if (failed) return "failed";
    if (readyAt > now) return "provisioning";
    return expiresAt > now ? "ready" : "expired";
  }

  stepOf({ createdAt, readyAt }: RentedHost): string {
    const steps = ["deviceInfo", "createHost", "initializeHost", "startServices"];
    const done = (this.#now() - createdAt) / Math.max(1, readyAt - createdAt);
    return steps[Math.floor(done * steps.length)] ?? "ready";
  }

  keptUntil = ({ expiresAt }: RentedHost): number => expiresAt + KEPT_FOR;
}
