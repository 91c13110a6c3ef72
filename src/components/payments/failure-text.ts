import { CloudPaymentError, isOutcomeUnknown } from "#src/services/payments/request.ts";

const sentences = {
  unavailable: [
    "checkout_unavailable",
    "INTERNATIONAL_SUBSCRIPTION_UNAVAILABLE",
    "INTERNATIONAL_BOOSTER_UNAVAILABLE",
    "PAYPAL_UPGRADE_UNAVAILABLE",
    "product_unavailable",
  ],
  unconfirmed: ["checkout_switch_unconfirmed", "checkout_target_mismatch", "SUBSCRIPTION_PAYMENT_CHANGED"],
  conflict: [
    "checkout_conflict",
    "CLOUD_ORDER_RESULT_UNCONFIRMED",
    "cloud_host.checkout_pending",
    "cloud_host.fulfillment_pending",
    "invalid cloud host request: previous fulfillment needs reconciliation",
  ],
  noCode: ["cashier_unavailable"],
  planChanged: ["renewal_not_open", "subscription_exists", "no active subscription"],
  nextPaid: ["upgrade_renewal_blocked", "upgrade_renewal_paid", "cloud_host_renewal_scheduled"],
  priceChanged: [
    "upgrade_quote_expired",
    "upgrade_quote_changed",
    "upgrade_replacement_conflict",
    "SUBSCRIPTION_QUOTE_CHANGED",
    "SUBSCRIPTION_QUOTE_EXPIRED",
    "quote_expired",
    "cloud_host.quote_changed",
    "cloud host quote changed; request a new quote",
  ],
  timeOver: ["order_expired"],
  noWindow: ["PAYMENT_POPUP_BLOCKED"],
  unsafePage: ["INVALID_PAYMENT_URL"],
  card: ["SUBSCRIPTION_PAYMENT_METHOD_UNAVAILABLE", "payment_method_changed"],
} as const;

type Sentence = keyof typeof sentences | "noAnswer" | "failed";

/** The sentence of `payments:error` for what went wrong. */
export function paymentFailure(error: unknown): Sentence {
  const code = error instanceof CloudPaymentError ? error.code : error instanceof Error ? error.message : "";
  for (const [sentence, codes] of Object.entries(sentences))
    if ((codes as readonly string[]).includes(code)) return sentence as Sentence;
  return isOutcomeUnknown(error) ? "noAnswer" : "failed";
}
