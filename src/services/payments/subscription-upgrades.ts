import { count, isRecord, matching, text } from "#shared/readers.ts";
import type { BillingCycle } from "#src/services/billing/index.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { paymentCurrency } from "./money.ts";
import { isProvider, type Provider } from "./provider-pages.ts";
import { cloudPaymentRequest } from "./request.ts";
import { assertGlobal, isCycle, type SubscriptionSelection } from "./subscription-orders.ts";

export type SavedCard = { reference: string; brand: string; last4: string; renewalEnabled?: boolean };

/** What moving to another plan costs, and what became of it. Amounts are in the smallest units. */
export type SubscriptionUpgrade = {
  kind: "upgrade";
  id: string;
  subscriptionId: string;
  planCode: string;
  billingCycle: BillingCycle;
  provider: Provider;
  currency: string;
  /** What is paid now: the price without what is left of the present plan. */
  amount: number;
  price: number;
  credit: number;
  paymentMethod?: SavedCard;
  paymentMethodStatus: "ready" | "missing" | "unavailable";
  renewalEnabled?: boolean;
  /** "quoted", "pending", "paid", "canceled", "expired", "failed". */
  state: string;
  expiresAt: string;
  paymentUrl: string;
};

const cardReference = matching(/^[0-9a-f]{64}$/);
const lastFour = matching(/^\d{4}$/);
const flagged = (value: unknown) => (typeof value === "boolean" ? { renewalEnabled: value } : {});

export function parseSubscriptionUpgrade(answer: unknown): SubscriptionUpgrade {
  const fields = isRecord(answer) ? answer : {};
  const terms = isRecord(fields["terms"]) ? fields["terms"] : {};
  const said = (from: Record<string, unknown>, name: string) => text(8192)(from[name]) ?? "";
  const [id, planCode, currency] = [
    said(fields, "quote_id"),
    said(terms, "target_plan_code"),
    paymentCurrency(terms["currency"]),
  ];
  const [price, credit, amount] = ["target_price", "credit_amount", "amount_due"].map((name) => count(terms[name]));
  const subscriptionId = count(terms["subscription_id"]);
  const { payment_provider: provider, billing_cycle: cycle } = terms;
  const isSound =
    id && planCode && currency && subscriptionId && price !== undefined && credit !== undefined && amount !== undefined;
  if (!isSound || !isProvider(provider) || !isCycle(cycle) || price !== credit + amount)
    throw new Error("INVALID_SUBSCRIPTION_UPGRADE");
  const card = savedCard(fields["payment_method_status"], fields["payment_method"]);
  const state = said(fields, "state") || "unknown";
  return {
    kind: "upgrade",
    id,
    subscriptionId: String(subscriptionId),
    planCode,
    billingCycle: cycle,
    provider,
    currency,
    amount,
    price,
    credit,
    ...(card && { paymentMethod: card }),
    paymentMethodStatus: card ? "ready" : fields["payment_method_status"] === "missing" ? "missing" : "unavailable",
    ...flagged(terms["renewal_enabled"]),
    state: state === "applied" ? "paid" : state,
    expiresAt: said(fields, "expires_at"),
    paymentUrl: said(fields, "payment_url"),
  };
}

function savedCard(status: unknown, method: unknown): SavedCard | undefined {
  if (status !== "ready" || !isRecord(method)) return undefined;
  const [reference, last4] = [cardReference(method["reference"]), lastFour(method["last4"])];
  if (!reference || !last4) return undefined;
  return { reference, last4, brand: text(40)(method["brand"]) ?? "", ...flagged(method["renewal_enabled"]) };
}

const quotePath = (id: string, action = "") =>
  `subscriptions/upgrade-quotes/${encodeURIComponent(id)}${action && `/${action}`}`;
const post = (path: string, body: Record<string, unknown>, signal?: AbortSignal, repeatable = true) =>
  cloudPaymentRequest(path, { method: "POST", body, signal, repeatable });

/** A quote binds nobody. */
export async function createSubscriptionUpgrade(
  { subscriptionId, planCode, provider = "stripe" }: SubscriptionSelection,
  signal?: AbortSignal,
): Promise<SubscriptionUpgrade> {
  assertGlobal();
  if (!subscriptionId) throw new Error("INVALID_SUBSCRIPTION_SELECTION");
  const body = { plan_code: planCode, payment_provider: provider };
  return parseSubscriptionUpgrade(await post("subscriptions/current/upgrade-quote", body, signal));
}

const unchanged = (quote: SubscriptionUpgrade, id: string): SubscriptionUpgrade => {
  if (quote.id !== id) throw new Error("SUBSCRIPTION_QUOTE_CHANGED");
  return quote;
};

export async function fetchSubscriptionUpgrade(
  id: string,
  recheck = false,
  signal?: AbortSignal,
): Promise<SubscriptionUpgrade> {
  assertGlobal();
  if (recheck) {
    try {
      return unchanged(parseSubscriptionUpgrade(await post(quotePath(id, "recheck"), {}, signal)), id);
    } catch {
      signal?.throwIfAborted();
    }
  }
  return unchanged(parseSubscriptionUpgrade(await cloudPaymentRequest(quotePath(id), { signal })), id);
}

export const isQuoteOver = ({ state, expiresAt }: Pick<SubscriptionUpgrade, "state" | "expiresAt">): boolean =>
  state === "quoted" && !(Date.parse(expiresAt) > Date.now() + cloudClockAhead() * 1000);

/**
 * Charges the saved card, or begins the payment at PayPal. It may have happened although this fails, so whoever tries again
 * reads the quote first and goes on only while it is still "quoted".
 */
export async function submitSubscriptionUpgrade(
  quote: SubscriptionUpgrade,
  signal?: AbortSignal,
): Promise<SubscriptionUpgrade> {
  assertGlobal();
  const isOpen = quote.state === "quoted" || quote.state === "pending";
  if (!isOpen || isQuoteOver(quote)) throw new Error("SUBSCRIPTION_QUOTE_EXPIRED");
  const needsCard = quote.provider === "stripe" && quote.state === "quoted" && quote.amount > 0;
  if (needsCard && !quote.paymentMethod) throw new Error("SUBSCRIPTION_PAYMENT_METHOD_UNAVAILABLE");
  const body = {
    quote_id: quote.id,
    payment_provider: quote.provider,
    checkout_client: "vorn",
    ...(needsCard && { payment_method_reference: quote.paymentMethod?.reference }),
  };
  const answer = parseSubscriptionUpgrade(await post("subscriptions/current/upgrade", body, signal, false));
  const kept = ["id", "subscriptionId", "planCode", "billingCycle", "currency", "amount"] as const;
  if (kept.some((name) => answer[name] !== quote[name])) throw new Error("SUBSCRIPTION_QUOTE_CHANGED");
  return answer;
}

/** Begins to replace the saved card on the provider's page, or with the session's id asks whether that has happened. */
export async function changeUpgradePaymentMethod(
  id: string,
  sessionId = "",
  signal?: AbortSignal,
): Promise<{ completed: boolean; sessionId: string; paymentUrl: string }> {
  assertGlobal();
  const answer = await post(quotePath(id, "payment-method"), sessionId ? { session_id: sessionId } : {}, signal);
  const { completed, session_id: session, redirect_url: address } = isRecord(answer) ? answer : {};
  const isWhole = sessionId || (typeof session === "string" && session && typeof address === "string" && address);
  if (typeof completed !== "boolean" || !isWhole) throw new Error("INVALID_PAYMENT_METHOD_SETUP");
  return { completed, sessionId: sessionId || String(session), paymentUrl: text(8192)(address) ?? "" };
}

export async function cancelSubscriptionUpgrade(id: string, signal?: AbortSignal): Promise<SubscriptionUpgrade> {
  assertGlobal();
  return unchanged(parseSubscriptionUpgrade(await post(quotePath(id, "cancel"), {}, signal)), id);
}
