import type { Scope } from "#shared/scope.ts";
import { showOrder } from "#src/services/payments/begun-orders.ts";
import {
  checkoutAvailable,
  checkoutCompleted,
  checkoutMatchesRequest,
  isCheckoutClosed,
  isCheckoutOver,
  isCheckoutPaid,
  type PaymentCheckout,
  type PaymentCheckoutRequest,
  trustedCashierUrl,
  type UnifiedCheckoutCapabilities,
} from "#src/services/payments/checkout.ts";
import {
  actOnPaymentCheckout,
  createPaymentCheckout,
  fetchPaymentCapabilities,
  fetchPaymentCheckout,
  fetchPendingCheckouts,
} from "#src/services/payments/checkout-calls.ts";
import { forget, remember, remembered, type RememberedPurchase } from "#src/services/payments/remembered.ts";
import { CloudPaymentError, hasPaymentCode } from "#src/services/payments/request.ts";
import { closeUnpaidCheckoutForSwitch, isUnpaidSelectionPredecessor } from "#src/services/payments/switching.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { followWhileVisible } from "./follow.ts";
import { PurchaseRun } from "./purchase-run.ts";

const AFTER_DELIVERY_MS = 15_000;
const MOST_MS = 60_000;
/** Credits and new devices can be bought again and again, everything else once for a period. */
const REPEATABLE = ["purchase", "create"];

export type Agreed = { amount: number; currency: string };

export type CheckoutInput = {
  request: PaymentCheckoutRequest;
  /** Tells the same purchase at another time from this one: what the plan was paid for when it was chosen. */
  occasion?: string | undefined;
  /** What the user has agreed to pay. Nothing else can be paid. */
  agreed: Agreed;
  /** The user has agreed just now, not before a reload. */
  isNew?: boolean;
  /** An order of the account that is taken up again; nothing is ordered. */
  resumeCheckoutId?: string | undefined;
  /** Called once, when everything is paid and there. */
  onComplete?: (checkout: PaymentCheckout) => void;
};

export type CheckoutState = {
  checkout: PaymentCheckout | undefined;
  /** What a phone has to scan. */
  cashier: string | undefined;
  agreed: Agreed;
  /** Unfinished orders for the same thing, of which the user has to choose one. */
  pending: PaymentCheckout[];
  /** Unfinished orders that stand in the way. */
  otherPending: PaymentCheckout[];
  /** The price that the user has seen no longer holds. */
  quoteRejected: boolean;
  /** Milliseconds by which the cloud's clock is ahead of this computer's. */
  clockAhead: number;
};

/**
 * One purchase that is paid by scanning a code. It finds the order that already belongs to it, closes an earlier choice or
 * opens a new order, and follows that until it is paid and delivered. Whatever gets lost on the way, it never opens a
 * second one: the order's key is stored before it is asked for.
 */
export class PaymentCheckoutRun extends PurchaseRun<CheckoutState> {
  readonly #input: CheckoutInput;
  #capabilities: UnifiedCheckoutCapabilities | undefined;
  #reported: string | undefined;
  /** What the same wish was remembered by when the user agreed anew. */
  readonly #earlierKey: string | undefined;

  constructor(input: CheckoutInput) {
    super({
      checkout: undefined,
      cashier: undefined,
      agreed: input.agreed,
      pending: [],
      otherPending: [],
      quoteRejected: false,
      clockAhead: cloudClockAhead() * 1000,
    });
    this.#input = input;
    this.#earlierKey = input.isNew ? this.#remembered?.key : undefined;
  }

  get #remembered(): RememberedPurchase | undefined {
    return remembered(this.#input.request, this.#input.occasion);
  }
  #remember(purchase: RememberedPurchase): RememberedPurchase {
    return remember(this.#input.request, purchase, this.#input.occasion);
  }
  #forget(): void {
    forget(this.#input.request, this.#input.occasion);
  }

  protected begin(life: Scope): void {
    if (!this.now.checkout) void this.retry();
    followWhileVisible(life, {
      look: async () => {
        const id = this.now.checkout?.checkout_id;
        if (!id) return true;
        return this.look(
          (signal) => fetchPaymentCheckout(id, signal),
          (checkout) => this.#apply(this.#checked(checkout, id)),
        );
      },
      wait: (failed) => {
        const { checkout } = this.now;
        const usual = checkout && checkoutCompleted(checkout) ? AFTER_DELIVERY_MS : (checkout?.poll_after_ms ?? 3000);
        const longer = Math.min(MOST_MS, usual * 2 ** Math.min(failed, 4));
        return failed ? Math.min(MOST_MS, longer + Math.random() * 500) : longer;
      },
    });
  }

  /** Goes on where it stopped. */
  retry = (): Promise<void> =>
    this.now.checkout
      ? this.alone((signal) => this.#resolve(this.now.checkout!.checkout_id, signal))
      : this.alone((signal) => this.#enter(signal), this.#explain);

  /** Takes up one of the orders that were offered. Its amount stood beside it. */
  resume = ({ checkout_id: id, amount_minor: amount, currency }: PaymentCheckout): Promise<void> =>
    this.alone(async (signal) => {
      const checkout = this.#checked(await fetchPaymentCheckout(id, signal), id);
      this.set({ agreed: { amount, currency } });
      await this.#show(checkout, signal);
      this.set({ pending: [], otherPending: [] });
    });

  /** The user agrees to the amount that the order has. */
  agree = (): void => {
    const { checkout } = this.now;
    if (checkout) this.set({ agreed: { amount: checkout.amount_minor, currency: checkout.currency } });
  };

  /** Orders anew after an order that is over. */
  startNew = (): Promise<void> => {
    const { checkout, pending } = this.now;
    const { request, agreed: chosen } = this.#input;
    const isOver = checkout ? isCheckoutOver(checkout) : pending.length > 0;
    if (!isOver || request.quote_id) return Promise.resolve();
    return this.alone(async (signal) => {
      this.#forget();
      // What was agreed to for another order says nothing about this one.
      const agreed = checkout && checkoutMatchesRequest(checkout, request) ? this.now.agreed : chosen;
      this.set({ checkout: undefined, cashier: undefined, pending: [], otherPending: [], agreed });
      await this.#issue(signal);
    }, this.#explain);
  };

  /** Gives the order up. If it was paid in that moment, it stays and is shown. */
  cancel = (): Promise<void> =>
    this.alone(async (signal) => {
      const { checkout } = this.now;
      if (!checkout) return;
      const closed = await closeUnpaidCheckoutForSwitch(checkout, signal);
      if (isCheckoutClosed(closed)) this.#forget();
      this.#apply(closed);
    });

  /** The dialog closes. What is finished must not come back when the same thing is bought again. */
  leave = (): void => {
    const { checkout } = this.now;
    if (checkout && (checkoutCompleted(checkout) || isCheckoutOver(checkout))) this.#forget();
  };

  async #enter(signal: AbortSignal): Promise<void> {
    const { request, resumeCheckoutId } = this.#input;
    const purchase = this.#remembered;
    const known = resumeCheckoutId ?? purchase?.checkoutId;
    this.set({ pending: [], otherPending: [], quoteRejected: false });
    try {
      this.#capabilities = await fetchPaymentCapabilities(signal);
    } catch (error) {
      // What is paid shows as paid, whatever else can't be read.
      if (known) return this.#resolve(known, signal);
      throw error;
    }
    if (resumeCheckoutId) return this.#resolve(resumeCheckoutId, signal);
    if (purchase?.closingCheckoutId)
      return this.#replace(await fetchPaymentCheckout(purchase.closingCheckoutId, signal), purchase, signal);
    if (known) {
      const checkout = this.#checked(await fetchPaymentCheckout(known, signal), known);
      if (!isCheckoutOver(checkout) && !this.#wasBoughtBefore(checkout)) return this.#show(checkout, signal);
      // The user has agreed anew, so it gets an order that can be paid.
      this.#forget();
    }
    if (!checkoutAvailable(this.#capabilities, request, this.now.agreed.amount === 0))
      throw new CloudPaymentError("checkout_unavailable");
    if (purchase && !known) return this.#issue(signal);
    if (!request.replace_checkout_id && (await this.#recoverPending(await fetchPendingCheckouts(signal), signal)))
      return;
    await this.#issue(signal);
  }

  async #issue(signal: AbortSignal): Promise<void> {
    const { request } = this.#input;
    const before = this.#remembered;
    const purchase = before ?? this.#remember({ key: crypto.randomUUID() });
    const checkout = await createPaymentCheckout(request, purchase.key, signal);
    if (!checkoutMatchesRequest(checkout, request)) throw new CloudPaymentError("checkout_target_mismatch");
    if (before && (this.#wasBoughtBefore(checkout) || (isCheckoutOver(checkout) && !request.quote_id))) {
      // The order of an earlier try, whose answer was lost, is over or was paid elsewhere meanwhile.
      this.#forget();
      return this.#issue(signal);
    }
    this.#remember({ key: purchase.key, checkoutId: checkout.checkout_id });
    await this.#show(checkout, signal);
  }

  /** Whether what is remembered was bought and delivered before the user wished for the same once more. */
  #wasBoughtBefore(checkout: PaymentCheckout): boolean {
    const isOfEarlier = this.#earlierKey !== undefined && this.#remembered?.key === this.#earlierKey;
    return isOfEarlier && REPEATABLE.includes(this.#input.request.intent) && checkoutCompleted(checkout);
  }

  /** Whether one of the account's unfinished orders settles what the user wants. */
  async #recoverPending(unfinished: PaymentCheckout[], signal: AbortSignal): Promise<boolean> {
    const { request } = this.#input;
    const purchase = this.#remembered ?? { key: crypto.randomUUID() };
    const same = unfinished.filter((checkout) => checkoutMatchesRequest(checkout, request));
    if (same.length > 1) {
      this.set({ pending: same });
      return true;
    }
    if (same[0]) {
      this.#remember({ key: purchase.key, checkoutId: same[0].checkout_id });
      await this.#resolve(same[0].checkout_id, signal);
      return true;
    }
    // Something else was paid just now. It is shown, and nothing is sold beside it.
    const paid = unfinished.find((checkout) => isCheckoutPaid(checkout) && isInTheWay(checkout, request));
    if (paid) {
      await this.#show(paid, signal);
      return true;
    }
    const earlier = unfinished.filter((checkout) => isUnpaidSelectionPredecessor(checkout, request));
    if (earlier.length > 1) {
      this.set({ otherPending: earlier });
      throw new CloudPaymentError("checkout_switch_unconfirmed");
    }
    if (!earlier[0]) return false;
    await this.#replace(earlier[0], purchase, signal);
    return true;
  }

  /** Closes an earlier choice and orders the new one. If the earlier one was paid in that moment, it is shown instead. */
  async #replace(earlier: PaymentCheckout, purchase: RememberedPurchase, signal: AbortSignal): Promise<void> {
    this.#remember({ key: purchase.key, closingCheckoutId: earlier.checkout_id });
    const closed = await closeUnpaidCheckoutForSwitch(earlier, signal);
    if (isCheckoutPaid(closed)) {
      this.#remember({ key: purchase.key, checkoutId: closed.checkout_id });
      return this.#show(closed, signal);
    }
    this.#remember({ key: purchase.key });
    await this.#issue(signal);
  }

  async #resolve(id: string, signal: AbortSignal): Promise<void> {
    await this.#show(this.#checked(await fetchPaymentCheckout(id, signal), id), signal);
  }

  #checked(checkout: PaymentCheckout, id: string): PaymentCheckout {
    if (checkout.checkout_id !== id) throw new CloudPaymentError("checkout_target_mismatch");
    return checkout;
  }

  /** Shows it, with a code that can be scanned. */
  async #show(checkout: PaymentCheckout, signal: AbortSignal): Promise<void> {
    this.#apply(checkout);
    if (checkout.state !== "pending" || this.now.cashier) return;
    this.#capabilities ??= await fetchPaymentCapabilities(signal);
    this.#apply(checkout);
    if (this.now.cashier) return;
    const id = checkout.checkout_id;
    this.#apply(this.#checked(await actOnPaymentCheckout(id, "cashier-access", signal), id));
    if (!this.now.cashier && this.now.checkout?.state === "pending") throw new CloudPaymentError("cashier_unavailable");
  }

  #apply(checkout: PaymentCheckout): void {
    const before = this.now.checkout;
    const isSame = before?.checkout_id === checkout.checkout_id;
    const fresh = trustedCashierUrl(checkout.cashier_url, this.#capabilities?.cashier_origin ?? "");
    const time = Date.parse(checkout.server_time);
    this.set({
      checkout: { ...checkout, ...(!checkout.request && isSame && before.request && { request: before.request }) },
      cashier: checkout.state === "pending" ? (fresh ?? (isSame ? this.now.cashier : undefined)) : undefined,
      error: undefined,
      ...(Number.isFinite(time) && { clockAhead: time - Date.now() }),
    });
    const isOver = checkoutCompleted(checkout) || isCheckoutOver(checkout);
    if (this.life) showOrder(this.life, { kind: "checkout", id: checkout.checkout_id }, isOver);
    if (!checkoutCompleted(checkout) || this.#reported === checkout.checkout_id) return;
    this.#reported = checkout.checkout_id;
    this.#input.onComplete?.(checkout);
  }

  #explain = async (error: unknown, signal: AbortSignal): Promise<void> => {
    const { replace_checkout_id: replaced, product_type: type } = this.#input.request;
    if (hasPaymentCode(error, "upgrade_quote_expired", "upgrade_quote_changed", "upgrade_replacement_conflict")) {
      this.#forget();
      this.set({ quoteRejected: true });
    } else if (hasPaymentCode(error, "upgrade_replacement_paid") && replaced) {
      this.#remember({ key: this.#remembered?.key ?? crypto.randomUUID(), checkoutId: replaced });
      await this.#resolve(replaced, signal);
    } else if (hasPaymentCode(error, "checkout_conflict")) {
      // Another window was faster, or something else is unfinished.
      const unfinished = await fetchPendingCheckouts(signal);
      if (await this.#recoverPending(unfinished, signal)) this.set({ error: undefined });
      else this.set({ otherPending: unfinished.filter((checkout) => checkout.product_type === type) });
    }
  };
}

/** Whether both can't be had side by side: an account has one plan, and gets one new device at a time. */
function isInTheWay({ product_type: type, intent, request }: PaymentCheckout, wanted: PaymentCheckoutRequest): boolean {
  if (type !== wanted.product_type || type === "credit_booster") return false;
  if (type !== "cloud_host") return true;
  if (wanted.intent === "create" || intent === "create") return wanted.intent === intent;
  // Each rented device is paid for by itself. What nobody can tell apart isn't sold again.
  const paidFor = request?.["subscription_id"] ?? wanted.subscription_id;
  return paidFor === wanted.subscription_id;
}

/** The amount of an order that the user hasn't agreed to. */
export const isOtherAmount = ({ checkout, agreed }: CheckoutState): boolean =>
  checkout?.state === "pending" && (checkout.amount_minor !== agreed.amount || checkout.currency !== agreed.currency);
