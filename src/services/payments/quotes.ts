import { count, finite, isRecord, text } from "#shared/readers.ts";
import type { BillingCycle } from "#src/services/billing/index.ts";
import { regionFacts, standingNow } from "#src/utils/session/index.ts";
import { isCheckoutPaid } from "./checkout.ts";
import { fetchPendingCheckouts } from "./checkout-calls.ts";
import { paymentCurrency } from "./money.ts";
import { CloudPaymentError, cloudPaymentRequest } from "./request.ts";
import { idText } from "./subscription-orders.ts";
import { closeUnpaidCheckoutForSwitch, isUnpaidSelectionPredecessor } from "./switching.ts";

/** What was paid for the present plan, and how many of its credits are left. */
export type CreditBasis = { sourceValue: number; remainingCredits: number; sourceTotalCredits: number };

/** What moving to another plan costs now, in the smallest units of the currency. */
export type CreditUpgradeQuote = {
  id: string;
  subscriptionId: string;
  targetPlanCode: string;
  billingCycle: string;
  operation: string;
  targetPrice: number;
  /** What is left of the present plan. */
  credit: number;
  /** How that was worked out, where the cloud says so. */
  basis?: CreditBasis;
  amountDue: number;
  currency: string;
  /** "preview": an unpaid order is replaced by it. */
  state: string;
  expiresAt: string;
  replacesCheckoutId?: string;
};

const pendingRenewalMessage = "you have already purchased the next period; upgrade after it activates";

type Selection = { billingCycle: BillingCycle; operation: "upgrade" | "renew" };

export async function fetchCreditUpgradeQuote(
  planCode: string,
  signal: AbortSignal | undefined,
  allowReplacement: boolean,
  selection?: Selection,
): Promise<CreditUpgradeQuote> {
  const body = {
    plan_code: planCode,
    allow_replacement: allowReplacement,
    ...(selection && { billing_cycle: selection.billingCycle, operation: selection.operation }),
  };
  const answer = await cloudPaymentRequest("subscriptions/credit-quotes", {
    method: "POST",
    body,
    signal,
    repeatable: true,
  });
  const fields = isRecord(answer) ? answer : {};
  const said = (name: string) => text(400)(fields[name]) ?? "";
  const [price, credit, due] = ["target_price", "credit", "amount_due"].map((name) => count(fields[name]));
  const currency = paymentCurrency(fields["currency"]);
  const replacement = isRecord(fields["replacement"]) ? text(400)(fields["replacement"]["checkout_id"]) : undefined;
  const [sourceValue, remainingCredits, sourceTotalCredits] = [
    count(fields["source_value"]),
    finite(fields["remaining_credits"]),
    finite(fields["source_total_credits"]),
  ];
  const isExplained = sourceValue !== undefined && remainingCredits !== undefined && sourceTotalCredits !== undefined;
  const id = said("id");
  if (!id || price === undefined || credit === undefined || due === undefined || !currency)
    throw new CloudPaymentError("invalid_response");
  return {
    id,
    subscriptionId: idText(fields["subscription_id"]),
    targetPlanCode: said("target_plan_code"),
    billingCycle: said("billing_cycle"),
    operation: said("operation"),
    targetPrice: price,
    credit,
    ...(isExplained && { basis: { sourceValue, remainingCredits, sourceTotalCredits } }),
    amountDue: due,
    currency,
    state: said("state"),
    expiresAt: said("expires_at"),
    ...(replacement && { replacesCheckoutId: replacement }),
  };
}

/** The same, after an unpaid renewal that stands in the way was closed. */
export async function fetchUpgradeQuoteForSelection(
  planCode: string,
  subscriptionId: string,
  signal: AbortSignal | undefined,
  allowReplacement: boolean,
  selection?: Selection,
): Promise<CreditUpgradeQuote> {
  const { check } = standingNow();
  const ask = async () => {
    check();
    signal?.throwIfAborted();
    return fetchCreditUpgradeQuote(planCode, signal, allowReplacement, selection);
  };
  try {
    return await ask();
  } catch (error) {
    const isBlocked =
      regionFacts().paysBy === "scan" &&
      error instanceof CloudPaymentError &&
      error.status === 409 &&
      error.code === pendingRenewalMessage;
    if (!isBlocked) throw error;
  }
  const wanted = { product_type: "credit_subscription", intent: "upgrade", subscription_id: subscriptionId } as const;
  const renewals = (await fetchPendingCheckouts(signal)).filter((one) => isUnpaidSelectionPredecessor(one, wanted));
  if (!renewals[0] || renewals.length > 1) throw new CloudPaymentError("upgrade_renewal_blocked");
  const closed = await closeUnpaidCheckoutForSwitch(renewals[0], signal);
  if (isCheckoutPaid(closed) && !selection) throw new CloudPaymentError("upgrade_renewal_paid");
  return ask();
}
