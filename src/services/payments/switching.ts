import {
  checkoutMatchesRequest,
  isCheckoutClosed,
  isCheckoutPaid,
  type PaymentCheckout,
  type PaymentCheckoutRequest,
} from "./checkout.ts";
import { actOnPaymentCheckout, fetchPaymentCheckout } from "./checkout-calls.ts";
import { CloudPaymentError } from "./request.ts";
import { standingNow } from "#src/utils/session/index.ts";

/** Whether an unpaid checkout is only an earlier choice of the same thing, which the new one may replace. */
export function isUnpaidSelectionPredecessor(previous: PaymentCheckout, selected: PaymentCheckoutRequest): boolean {
  const earlier = previous.request as Partial<PaymentCheckoutRequest> | undefined;
  const isSound =
    previous.state === "pending" &&
    earlier?.product_type === previous.product_type &&
    earlier.intent === previous.intent &&
    previous.product_type === selected.product_type;
  if (!earlier || !isSound || checkoutMatchesRequest(previous, selected)) return false;
  const both = [earlier, selected];
  const intents = both.map(({ intent }) => intent).join(" ");
  if (selected.product_type === "cloud_host")
    return intents === "create create" && both.every((one) => !one.quote_id && !one.subscription_id);
  if (selected.product_type !== "credit_subscription") return false;
  if (intents === "subscribe subscribe") {
    return both.every(
      (one) => !one.subscription_id && !one.quote_id && !one.replace_checkout_id && one.plan_code && one.billing_cycle,
    );
  }
  const isSame = Boolean(selected.subscription_id) && selected.subscription_id === earlier.subscription_id;
  return isSame && (intents === "renew upgrade" || intents === "upgrade renew");
}

/**
 * Closes an unpaid checkout so that something else can be bought. Only a plain word of the cloud counts: it is closed, or
 * it was paid after all. Anything else fails, and then nothing new may be bought.
 */
export async function closeUnpaidCheckoutForSwitch(
  checkout: PaymentCheckout,
  signal?: AbortSignal,
): Promise<PaymentCheckout> {
  const { check } = standingNow();
  const verified = (answer: PaymentCheckout): PaymentCheckout => {
    check();
    signal?.throwIfAborted();
    const isSame =
      answer.checkout_id === checkout.checkout_id &&
      answer.product_type === checkout.product_type &&
      answer.intent === checkout.intent &&
      checkout.request !== undefined &&
      (!answer.request || checkoutMatchesRequest(answer, checkout.request as PaymentCheckoutRequest));
    if (!isSame) throw new CloudPaymentError("checkout_target_mismatch");
    if (isCheckoutPaid(answer)) return answer;
    const isUntouched = answer.fulfillment_state === "not_started" && !answer.refunds.length;
    if (isUntouched && (answer.state === "pending" || isCheckoutClosed(answer))) return answer;
    throw new CloudPaymentError("checkout_switch_unconfirmed");
  };
  const isSettled = (answer: PaymentCheckout) => isCheckoutPaid(answer) || answer.state === "canceled";

  const { checkout_id: id } = checkout;
  const before = verified(await fetchPaymentCheckout(id, signal));
  if (isSettled(before)) return before;
  let answer: PaymentCheckout;
  try {
    answer = await actOnPaymentCheckout(id, "cancel", signal);
  } catch {
    signal?.throwIfAborted();
    const after = verified(await fetchPaymentCheckout(id, signal));
    if (isSettled(after)) return after;
    throw new CloudPaymentError("checkout_switch_unconfirmed");
  }
  if (verified(answer).state === "pending") throw new CloudPaymentError("checkout_switch_unconfirmed");
  return answer;
}
