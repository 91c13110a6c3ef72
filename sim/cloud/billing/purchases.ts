import { createHash, randomBytes, randomUUID } from "node:crypto";
import type { Region } from "#shared/cloud-protocol.ts";
import { Refusal } from "../envelopes.ts";
import type { CloudState, PaymentOrder } from "../state.ts";
import { type Billing, isManual, monthsLater, type Plan, renewalDays } from "./billing.ts";
import type { CloudHosts } from "../cloud-hosts/cloud-hosts.ts";
import { HOSTS, PACKS, planOf, PLANS, yearly } from "./plans.ts";

const DAY = 86_400;
/** So long an order can be paid, and a quote holds. */
const OPEN_FOR = 15 * 60;
const CASHIER_ORIGIN = "https://pay.sim-cloud.example";

/** What is bought, in the words of the wire. */
export type Wish = Partial<
  Record<
    | "product_type"
    | "intent"
    | "plan_code"
    | "billing_cycle"
    | "booster_code"
    | "product_code"
    | "subscription_id"
    | "quote_id"
    | "replace_checkout_id",
    string
  >
>;
type Terms = { price: number; credit: number; amount: number };
type Made = Pick<PaymentOrder, "way"> & Partial<Pick<PaymentOrder, "key" | "provider" | "state">>;
/** "stuck": it is paid and can't be delivered, and nobody gives the money back. */
export type How = "now" | "late" | "never" | "twice" | "stuck" | "nothing";

export const wishOf = (order: PaymentOrder): Wish => order.request;
const tokenOf = ({ id }: PaymentOrder) => createHash("sha256").update(`cashier ${id}`).digest("base64url");

/** All orders of one region's accounts with their charges, deliveries and refunds. */
export class Purchases {
  /** What happens outside of the orders: other prices, another currency, cards that want to be confirmed. */
  readonly trouble = {
    dearer: 0,
    currency: undefined as string | undefined,
    cardAsks: false,
    cardMissing: false,
    /** What is left of a plan counts for a larger one only. */
    noCreditTransfer: false,
  };
  readonly cashierOrigin = CASHIER_ORIGIN;
  readonly #state: CloudState;
  readonly #now: () => number;
  readonly #region: Region;
  readonly #billing: Billing;
  readonly #hosts: CloudHosts;

  constructor(state: CloudState, now: () => number, region: Region, billing: Billing, hosts: CloudHosts) {
    this.#hosts = hosts;
    this.#state = state;
    this.#now = now;
    this.#region = region;
    this.#billing = billing;
    billing.deliverDue = () => this.all;
  }

  /** Everybody's, as they stand at this moment. */
  get all(): PaymentOrder[] {
    for (const order of this.#state.paymentOrders) this.#settle(order);
    return this.#state.paymentOrders;
  }

  ofAccount = (owner: string): PaymentOrder[] => this.all.filter((order) => order.owner === owner);

  find(owner: string, id: string): PaymentOrder {
    const order = this.ofAccount(owner).find((one) => one.id === id || one.no === id);
    if (!order) throw new Refusal("not_found", "order_not_found");
    return order;
  }

  /** What can still be paid, or was paid and isn't there yet. */
  isUnfinished = ({ state, delivery, refunds, charges }: PaymentOrder): boolean =>
    state === "pending" ||
    (state === "paid" && (delivery === "processing" || (delivery === "failed" && refunds.length < charges.length)));

  get currency(): string {
    return this.trouble.currency ?? (this.#region === "CN" ? "CNY" : "USD");
  }

  priceOf(code: string, cycle: string | undefined): number {
    const plan = [...PLANS, ...PACKS, ...HOSTS].find((one) => one.code === code);
    const price = this.#region === "CN" ? plan?.cn : plan?.intl;
    if (!price) throw new Refusal("unprocessable", "product_unavailable");
    return (cycle === "yearly" ? yearly(price) : price) + this.trouble.dearer;
  }

  /** What moving to another plan, or to a new period of the same one, costs today. */
  #planTerms(owner: string, { intent, plan_code: code = "", billing_cycle: cycle = "monthly" }: Wish): Terms {
    const plan = this.runningPlan(owner);
    if (intent === "renew") this.#mayRenew(plan, code, cycle);
    else if (plan.code === code && plan.cycle === cycle) throw new Refusal("conflict", "subscription_exists");
    const price = this.priceOf(code, cycle);
    const paid = this.priceOf(plan.code, plan.cycle);
    const left = (plan.endsAt - this.#now()) / (plan.endsAt - plan.startsAt);
    const credit = Math.min(price, Math.floor(paid * Math.min(1, left)) + (plan.hasNext ? paid : 0));
    return { price, credit, amount: price - credit };
  }

  /** What is left of a rented device's months counts for another one. */
  #hostTerms(owner: string, { subscription_id: subscription, product_code: code = "" }: Wish): Terms {
    const host = this.#hosts.require(owner, subscription ?? "");
    const price = this.priceOf(code, undefined);
    const left = Math.max(0, host.expiresAt - this.#now()) / (30 * DAY);
    const credit = Math.min(price, Math.floor(this.priceOf(host.product, undefined) * left));
    return { price, credit, amount: price - credit };
  }

  /** From what the credit for a running plan is worked out. */
  basisOf(plan: Plan): Record<string, number> {
    const total = planOf(plan.code).monthlyMilli / 1000;
    const left = Math.min(1, (plan.endsAt - this.#now()) / (plan.endsAt - plan.startsAt));
    return {
      source_value: this.priceOf(plan.code, plan.cycle),
      remaining_credits: Math.round(total * left),
      source_total_credits: total,
    };
  }

  runningPlan(owner: string): Plan {
    const { plan } = this.#billing.bookOf(owner);
    if (!plan || plan.endsAt <= this.#now()) throw new Refusal("not_found", "no active subscription");
    return plan;
  }

  /** A price that holds for a while. */
  quote(owner: string, wish: Wish, made: Made): PaymentOrder {
    const terms = wish.product_type === "cloud_host" ? this.#hostTerms(owner, wish) : this.#planTerms(owner, wish);
    return this.#add(owner, wish, terms, { ...made, state: "quoted" });
  }

  /** Opens an order. The same key gives the same one, whatever has changed since. */
  order(owner: string, wish: Wish, made: Made): PaymentOrder {
    const known = made.key && this.ofAccount(owner).find(({ key }) => key === made.key);
    if (known) return known;
    this.#replace(owner, wish.replace_checkout_id);
    const inTheWay = this.ofAccount(owner).find(
      (other) => this.isUnfinished(other) && subjectOf(wishOf(other)) === subjectOf(wish),
    );
    if (inTheWay?.state === "paid" && wish.product_type === "cloud_host")
      throw new Refusal("conflict", "cloud_host.fulfillment_pending", { order_no: inTheWay.no });
    if (inTheWay) throw new Refusal("conflict", "checkout_conflict");
    const quoted = wish.quote_id ? this.#quoteFor(owner, wish.quote_id) : undefined;
    const terms = quoted ?? this.#termsOf(owner, wish);
    const order = this.#add(owner, wish, terms, made);
    if (quoted) order.bought = wishOf(quoted);
    if (order.amount === 0) {
      order.state = "no_payment_required";
      this.#deliverIn(order, 0);
    }
    return order;
  }

  /** As when another program of the account had ordered it, which asks nobody. */
  orderElsewhere(owner: string, wish: Wish): PaymentOrder {
    return this.#add(owner, wish, this.#termsOf(owner, wish), { way: this.#region === "CN" ? "code" : "page" });
  }

  #replace(owner: string, id: string | undefined): void {
    if (!id) return;
    const replaced = this.find(owner, id);
    if (replaced.charges.length) throw new Refusal("conflict", "upgrade_replacement_paid");
    this.cancel(replaced);
  }

  #quoteFor(owner: string, id: string): PaymentOrder {
    const quote = this.ofAccount(owner).find((one) => one.id === id);
    if (!quote || quote.state !== "quoted") throw new Refusal("conflict", "upgrade_quote_expired");
    const { plan_code: plan, product_code: product, billing_cycle: cycle } = wishOf(quote);
    if (quote.price !== this.priceOf(plan ?? product ?? "", cycle))
      throw new Refusal("conflict", "upgrade_quote_changed");
    return quote;
  }

  #termsOf(owner: string, wish: Wish): Terms {
    const code = wish.plan_code ?? wish.booster_code ?? wish.product_code ?? "";
    if (wish.product_type === "cloud_host") {
      if (wish.intent !== "create") this.#hosts.mayRenew(owner, wish.subscription_id ?? "");
    } else if (wish.intent === "renew") this.#mayRenew(this.runningPlan(owner), code, wish.billing_cycle);
    if (wish.intent === "subscribe") {
      const { plan } = this.#billing.bookOf(owner);
      if (plan && plan.endsAt > this.#now()) throw new Refusal("conflict", "subscription_exists");
    }
    const price = this.priceOf(code, wish.billing_cycle);
    return { price, credit: 0, amount: price };
  }

  #mayRenew(plan: Plan, code: string, cycle = plan.cycle as string): void {
    const isOpen = plan.endsAt - this.#now() <= renewalDays(plan) * DAY;
    if (!isManual(plan) || plan.hasNext || !isOpen || plan.code !== code || plan.cycle !== cycle)
      throw new Refusal("conflict", "renewal_not_open");
  }

  #add(owner: string, wish: Wish, { price, credit, amount }: Terms, made: Made): PaymentOrder {
    const now = this.#now();
    const day = new Date(now * 1000).toISOString().slice(0, 10).replaceAll("-", "");
    const order: PaymentOrder = {
      id: randomUUID(),
      no: `TV${day}${String(randomBytes(4).readUInt32BE() % 1_000_000).padStart(6, "0")}`,
      owner,
      request: wish,
      state: "pending",
      ...made,
      price,
      credit,
      amount,
      currency: this.currency,
      delivery: "not_started",
      createdAt: now,
      expiresAt: now + OPEN_FOR,
      charges: [],
      refunds: [],
    };
    this.#state.paymentOrders.push(order);
    return order;
  }

  /** The user pays. A second payment of the same order goes back. */
  pay(order: PaymentOrder, how: How = "now"): void {
    this.#settle(order);
    if (how === "nothing") return;
    const at = this.#now();
    const wasOpen = order.state === "pending" || order.state === "quoted";
    if (!wasOpen && !order.charges.length) throw new Refusal("conflict", "order_closed");
    order.charges.push({ at, amount: order.amount });
    if (!wasOpen || how === "twice") {
      if (how === "twice" && wasOpen) order.charges.push({ at, amount: order.amount });
      order.refunds.push({ at, amount: order.amount });
    }
    if (!wasOpen) return;
    order.state = "paid";
    const isRent = wishOf(order).product_type === "cloud_host";
    // Their terms were those of the plan that is changed now.
    for (const other of this.#state.paymentOrders)
      if (other.owner === order.owner && other.state === "quoted") other.state = "canceled";
    if (how === "stuck") {
      order.delivery = "failed";
      return;
    }
    this.#deliverIn(order, how === "late" ? 60 : how === "never" ? undefined : isRent ? this.#hosts.setUpSeconds : 1);
    if (isRent && wishOf(order).intent === "create" && how !== "late")
      this.#hosts.create(order.owner, { product: wishOf(order).product_code ?? "", order, readyAt: order.dueAt ?? at });
  }

  /** Delivers once more what was paid and didn't come. The same key begins nothing new. */
  recover(order: PaymentOrder, key: string | undefined): void {
    this.#settle(order);
    if (key === undefined || order.recoveries?.includes(key)) return;
    const isOwed = order.state === "paid" && order.refunds.length < order.charges.length;
    if (!isOwed) throw new Refusal("conflict", "recovery_unavailable");
    order.recoveries = [...(order.recoveries ?? []), key];
    if (order.delivery === "failed") this.#deliverIn(order, this.#hosts.setUpSeconds);
  }

  #deliverIn(order: PaymentOrder, seconds: number | undefined): void {
    order.delivery = "processing";
    order.dueAt = this.#now() + (seconds ?? 5);
    if (seconds === undefined) order.failsThen = true;
  }

  /** Answers the order as it then is: one that was paid in the last moment stays paid. */
  cancel(order: PaymentOrder): PaymentOrder {
    this.#settle(order);
    if (order.state === "pending" || order.state === "quoted") order.state = "canceled";
    return order;
  }

  /** What time alone does to an order. */
  #settle(order: PaymentOrder): void {
    const now = this.#now();
    if ((order.state === "pending" || order.state === "quoted") && order.expiresAt <= now) order.state = "expired";
    if (order.delivery !== "processing" || (order.dueAt ?? 0) > now) return;
    if (order.failsThen) {
      order.delivery = "failed";
      this.#hosts.giveUp(order.no);
      order.refunds.push({ at: now, amount: order.amount });
    } else {
      order.delivery = "succeeded";
      this.#deliver(order);
    }
  }

  #deliver(order: PaymentOrder): void {
    const book = this.#billing.bookOf(order.owner);
    const wish = { ...wishOf(order), ...order.bought };
    const now = this.#now();
    if (wish.product_type === "cloud_host") {
      const { product_code: product = "", subscription_id: subscription = "" } = wish;
      if (wish.intent === "create") this.#hosts.create(order.owner, { product, order, readyAt: now });
      else
        this.#hosts.extend(order.owner, subscription, {
          product,
          order,
          worth: (code) => this.priceOf(code, undefined),
        });
      return;
    }
    const pack = PACKS.find(({ code }) => code === wish.booster_code);
    if (pack) book.bought.push({ at: now, milli: pack.milli });
    if (!wish.plan_code) return;
    const { plan } = book;
    const cycle = wish.billing_cycle === "yearly" ? "yearly" : "monthly";
    // Where what was left of the running period was taken off the price, the new one begins at once.
    const { intent } = wishOf(order);
    if (intent === "renew" && plan && plan.endsAt > now) {
      plan.hasNext = true;
      return;
    }
    book.plan = {
      id: intent === "upgrade" && plan ? (plan.id ?? plan.startsAt) : now,
      code: wish.plan_code,
      cycle,
      provider: this.#region === "CN" ? "wechat" : order.provider === "paypal" ? "paypal" : "stripe",
      startsAt: now,
      endsAt: monthsLater(now, cycle === "yearly" ? 12 : 1),
    };
  }

  refunded = ({ refunds }: PaymentOrder): number => refunds.reduce((sum, { amount }) => sum + amount, 0);

  cashierOf = (order: PaymentOrder): string => `${CASHIER_ORIGIN}/payment/checkout#token=${tokenOf(order)}`;

  /** The order of a code that a phone has scanned. */
  byCashier = (token: string): PaymentOrder | undefined => this.all.find((order) => tokenOf(order) === token);
}

/** Of these an account can have one order at a time. */
const subjectOf = ({ product_type: type, booster_code: booster, subscription_id: subscription, intent }: Wish) =>
  type === "cloud_host" ? `${type} ${intent === "create" ? "" : subscription}` : `${type} ${booster ?? ""}`;
