import type { Scope } from "#shared/scope.ts";
import { showOrder } from "#src/services/payments/begun-orders.ts";
import type { OrderDesk, ProviderOrder } from "#src/services/payments/provider-order.ts";
import { type Provider, reserveInternationalPaymentWindow } from "#src/services/payments/provider-pages.ts";
import { hasPaymentCode, isOutcomeUnknown } from "#src/services/payments/request.ts";
import type { Agreed } from "./checkout-run.ts";
import { followWhileVisible } from "./follow.ts";
import { PurchaseRun } from "./purchase-run.ts";

const OFTEN_FOR_MS = 120_000;

/** Providers are asked often at first, then less, and the less the more often that fails. */
export function providerWait(followedSince: number): (failed: number) => number {
  return (failed) => {
    const usual = performance.now() - followedSince < OFTEN_FOR_MS ? 3000 : 15_000;
    return Math.min(30_000, usual * 2 ** Math.min(failed, 4));
  };
}

export const isOrderOver = ({ state }: Pick<ProviderOrder, "state">): boolean =>
  state === "canceled" || state === "expired" || state === "failed";

export type ProviderState<Order extends ProviderOrder> = {
  order: Order | undefined;
  /** An unfinished order for something else, which has to be settled first. */
  other: Order | undefined;
  offersPaypal: boolean;
  /** The provider's page was opened, so the user is there now. */
  isOpened: boolean;
  /** What the user has agreed to pay. */
  agreed: Agreed;
};

/**
 * One purchase that is paid on a provider's page in the browser. Orders have no key there: when an answer is lost, the
 * account's unfinished order is looked for, and nothing is ordered before that is known.
 */
export class ProviderRun<Order extends ProviderOrder> extends PurchaseRun<ProviderState<Order>> {
  readonly #desk: OrderDesk<Order>;
  /** The price of what was chosen. */
  readonly #chosen: Agreed;
  readonly #onPaid: (order: Order) => void;
  #reported: string | undefined;
  /** The very order that the user goes on with, however it stands by now. */
  #taken: Order | undefined;

  constructor(desk: OrderDesk<Order>, agreed: Agreed, onPaid: (order: Order) => void, taken?: Order) {
    super({ order: undefined, other: undefined, offersPaypal: false, isOpened: false, agreed });
    this.#desk = desk;
    this.#chosen = agreed;
    this.#onPaid = onPaid;
    this.#taken = taken;
  }

  get #known(): Order | undefined {
    return this.now.order ?? this.#taken;
  }

  protected begin(life: Scope): void {
    if (!this.now.order) void this.retry();
    followWhileVisible(life, {
      look: async () => {
        const order = this.now.order ?? this.now.other;
        if (order?.state !== "pending") return true;
        return this.look(
          (signal) => this.#desk.read(order, order.canRecheck, signal),
          (read) => this.#apply(read),
        );
      },
      wait: providerWait(performance.now()),
    });
  }

  /** Looks at what can be had and what is unfinished. */
  retry = (): Promise<void> =>
    this.alone(async (signal) => {
      const known = this.#known;
      if (known) return this.#apply(await this.#desk.read(known, known.canRecheck, signal));
      this.set({ offersPaypal: await this.#desk.offersPaypal(signal) });
      this.#adopt(await this.#desk.find(signal));
    });

  #adopt(found: Order | undefined): void {
    if (found && !this.#desk.fits(found)) this.set({ other: found });
    else {
      this.set({ other: undefined });
      if (found) this.#apply(found);
    }
  }

  /** Opens the page to pay on. Has to be called within the click. */
  pay = (provider: Provider): Promise<void> => {
    if (this.now.busy) return Promise.resolve();
    return this.#withWindow(async (page, signal) => {
      const order = await this.#orderFor(provider, signal);
      if (order?.state !== "pending" || order.confirming || !isAgreed(order, this.now.agreed)) return;
      const address = order.paymentUrl || (await this.#desk.resume(order, signal)).paymentUrl;
      await page.open(address, order.provider);
      this.set({ isOpened: true });
    });
  };

  async #orderFor(provider: Provider, signal: AbortSignal): Promise<Order | undefined> {
    const known = this.#known;
    if (known) {
      this.#apply(await this.#desk.read(known, false, signal));
      return this.now.order;
    }
    this.#adopt(await this.#desk.find(signal));
    if (this.now.other || this.now.order) return this.now.order;
    try {
      this.#apply(await this.#desk.create(provider, signal));
    } catch (error) {
      signal.throwIfAborted();
      if (!isOutcomeUnknown(error) && !hasPaymentCode(error, "checkout_conflict", "cloud_host.checkout_pending"))
        throw error;
      this.#adopt(await this.#desk.find(signal));
      if (!this.now.other && !this.now.order) throw error;
    }
    return this.now.order;
  }

  async #withWindow(
    work: (page: ReturnType<typeof reserveInternationalPaymentWindow>, signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    let page: ReturnType<typeof reserveInternationalPaymentWindow>;
    try {
      page = reserveInternationalPaymentWindow();
    } catch (error) {
      this.set({ error });
      return;
    }
    await this.alone((signal) => work(page, signal));
    page.close();
  }

  /** The user agrees to what the order really costs. */
  agree = (): void => {
    const { order } = this.now;
    if (order) this.set({ agreed: { amount: order.amount, currency: order.currency } });
  };

  /** Gives the unfinished order up. What was paid in that moment stays. */
  cancel = (): Promise<void> =>
    this.alone(async (signal) => {
      const order = this.now.order ?? this.now.other;
      if (order) this.#apply(await this.#desk.cancel(order, signal));
    });

  /** After an order that is over. Its payment may have come later than its end, and then nobody has to pay again. */
  chooseAgain = (): Promise<void> =>
    this.alone(async (signal) => {
      const { order } = this.now;
      if (!order || !isOrderOver(order)) return;
      const read = await this.#desk.read(order, false, signal);
      if (!isOrderOver(read)) return this.#apply(read);
      const offersPaypal = await this.#desk.offersPaypal(signal);
      this.#taken = undefined;
      // What was agreed to for another order says nothing about what is ordered now.
      const agreed = this.#desk.fits(order) ? this.now.agreed : this.#chosen;
      this.set({ order: undefined, isOpened: false, agreed, offersPaypal });
    });

  /** Goes on with the unfinished order instead of what was chosen. */
  takeOther = (): void => {
    const { other } = this.now;
    if (!other || this.now.busy) return;
    this.set({ order: other, other: undefined, agreed: { amount: other.amount, currency: other.currency } });
  };

  #apply(order: Order): void {
    const { order: known, other } = this.now;
    const before = known ?? other;
    const kept = ["id", "provider", "amount", "currency"] as const;
    if (before && !isOrderOver(before) && kept.some((name) => before[name] !== order[name]))
      throw new Error("SUBSCRIPTION_PAYMENT_CHANGED");
    if (!known && other && order.id === other.id) {
      // It is out of the way now, or it was paid.
      this.set({ other: isOrderOver(order) ? undefined : order, error: undefined });
      if (order.state === "paid") this.set({ other: undefined, order });
    } else this.set({ order, error: undefined });
    if (this.life)
      showOrder(this.life, { kind: this.#desk.kind, id: order.id }, order.state === "paid" || isOrderOver(order));
    if (order.state !== "paid" || this.#reported === order.id) return;
    this.#reported = order.id;
    this.#onPaid(order);
  }
}

export const isAgreed = ({ amount, currency }: Agreed, agreed: Agreed): boolean =>
  amount === agreed.amount && currency === agreed.currency;
