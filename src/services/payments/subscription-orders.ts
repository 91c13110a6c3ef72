import { count, isRecord, text } from "#shared/readers.ts";
import type { BillingCycle } from "#src/services/billing/index.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { paymentCurrency } from "./money.ts";
import type { OrderDesk, ProviderOrder } from "./provider-order.ts";
import { isProvider, type Provider } from "./provider-pages.ts";
import { CloudPaymentError, cloudPaymentRequest } from "./request.ts";

/** What the user has chosen, with the price that stood there. */
export type SubscriptionSelection = {
  planCode: string;
  billingCycle: BillingCycle;
  /** In the smallest units. */
  expectedAmount: number;
  expectedCurrency: string;
  /** Only for a change of the present plan. */
  subscriptionId?: string;
  provider?: Provider;
};

export type SubscriptionPayment = ProviderOrder & {
  kind: "subscribe";
  subscriptionId: string;
  planCode: string;
  billingCycle: BillingCycle;
};

export type InternationalPaymentCapabilities = { paypalUpgrade: boolean; paypal: boolean; paypalPlans: string[] };

export function assertGlobal(): void {
  if (regionFacts().paysBy !== "provider") throw new Error("INTERNATIONAL_SUBSCRIPTION_UNAVAILABLE");
}

export const isCycle = (value: unknown): value is BillingCycle => value === "monthly" || value === "yearly";
/** Subscriptions have numbers for ids, which some answers give as text. */
export const idText = (value: unknown): string =>
  typeof value === "number" ? String(count(value) ?? "") : (text(100)(value) ?? "");

export async function subscriptionPaymentCapabilities(signal?: AbortSignal): Promise<InternationalPaymentCapabilities> {
  assertGlobal();
  const answer = await cloudPaymentRequest("payment-capabilities", { signal });
  const fields = isRecord(answer) ? answer : {};
  if (fields["region"] !== "US" || fields["vorn_subscription_checkout_enabled"] !== true)
    throw new Error("INTERNATIONAL_SUBSCRIPTION_UNAVAILABLE");
  const plans = fields["paypal_recurring_plans"];
  return {
    paypalUpgrade: fields["paypal_subscription_upgrade_enabled"] === true,
    paypal: fields["paypal_recurring_enabled"] === true,
    paypalPlans: Array.isArray(plans) ? plans.filter((plan) => typeof plan === "string") : [],
  };
}

export const offersPaypal = (
  { paypal, paypalPlans }: InternationalPaymentCapabilities,
  { planCode, billingCycle }: SubscriptionSelection,
): boolean => paypal && paypalPlans.includes(`${planCode}:${billingCycle}`);

function parseSubscriptionPayment(answer: unknown): SubscriptionPayment {
  const fields = isRecord(answer) ? answer : {};
  const said = (name: string) => text(400)(fields[name]) ?? "";
  const [id, subscriptionId, amount] = [said("order_no"), idText(fields["subscription_id"]), count(fields["amount"])];
  if (fields["order_type"] !== "subscribe" || !id || !subscriptionId || amount === undefined)
    throw new Error("INVALID_SUBSCRIPTION_ORDER");
  const { payment_provider: provider, billing_cycle: cycle } = fields;
  const [currency, planCode] = [paymentCurrency(fields["currency"]), said("plan_code")];
  if (!currency || !isProvider(provider) || !isCycle(cycle) || !planCode) throw new Error("INVALID_SUBSCRIPTION_TERMS");
  const state = said("status") || "unknown";
  return {
    kind: "subscribe",
    id,
    subscriptionId,
    planCode,
    billingCycle: cycle,
    provider,
    currency,
    amount,
    state,
    expiresAt: said("expires_at"),
    paymentUrl: "",
    canRecheck: fields["payment_recheck_available"] === true,
    confirming: fields["payment_confirmation_pending"] === true,
    isRefunded: state === "failed" && fields["provider_session_status"] === "complete",
  };
}

export async function createSubscriptionPayment(
  { subscriptionId, planCode, billingCycle }: SubscriptionSelection,
  provider: Provider,
  signal?: AbortSignal,
): Promise<{ orderNo: string; paymentUrl: string }> {
  assertGlobal();
  if (subscriptionId || !isProvider(provider)) throw new Error("INVALID_SUBSCRIPTION_SELECTION");
  const body = {
    plan_code: planCode,
    billing_cycle: billingCycle,
    payment_provider: provider,
    checkout_client: "vorn",
  };
  const answer = await cloudPaymentRequest("subscriptions", { method: "POST", body, signal });
  const { order_no: orderNo, redirect_url: address } = isRecord(answer) ? answer : {};
  if (typeof orderNo !== "string" || !orderNo) throw new Error("INVALID_SUBSCRIPTION_ORDER");
  return { orderNo, paymentUrl: text(8192)(address) ?? "" };
}

export async function fetchSubscriptionPayment(
  orderNo: string,
  recheck = false,
  signal?: AbortSignal,
): Promise<SubscriptionPayment> {
  assertGlobal();
  if (recheck) {
    const body = { order_no: orderNo };
    await cloudPaymentRequest("subscriptions/pending/recheck", {
      method: "POST",
      body,
      signal,
      repeatable: true,
    }).catch(() => signal?.throwIfAborted());
  }
  const path = `orders/${encodeURIComponent(orderNo)}/status`;
  const payment = parseSubscriptionPayment(await cloudPaymentRequest(path, { signal }));
  if (payment.id !== orderNo) throw new Error("SUBSCRIPTION_ORDER_CHANGED");
  return payment;
}

export async function pendingSubscriptionPayment(signal?: AbortSignal): Promise<SubscriptionPayment | undefined> {
  assertGlobal();
  let answer: unknown;
  try {
    answer = await cloudPaymentRequest("subscriptions/pending", { signal });
  } catch (error) {
    if (error instanceof CloudPaymentError && error.status === 404) return undefined;
    throw error;
  }
  const orderNo = isRecord(answer) ? text(400)(answer["order_no"]) : undefined;
  if (!orderNo) throw new Error("INVALID_PENDING_SUBSCRIPTION");
  return fetchSubscriptionPayment(orderNo, false, signal);
}

export async function cancelSubscriptionPayment(
  order: SubscriptionPayment,
  signal?: AbortSignal,
): Promise<SubscriptionPayment> {
  assertGlobal();
  if (order.kind !== "subscribe") throw new Error("INVALID_SUBSCRIPTION_ORDER");
  const body = { subscription_id: Number(order.subscriptionId) };
  // Whatever came back: what the order then says counts.
  await cloudPaymentRequest("subscriptions/pending/cancel", { method: "POST", body, signal, repeatable: true }).catch(
    () => signal?.throwIfAborted(),
  );
  return fetchSubscriptionPayment(order.id, false, signal);
}

export async function resumeSubscriptionPayment(
  order: SubscriptionPayment,
  signal?: AbortSignal,
): Promise<SubscriptionPayment> {
  assertGlobal();
  if (order.kind !== "subscribe" || order.state !== "pending") throw new Error("INVALID_SUBSCRIPTION_ORDER");
  const path = `orders/${encodeURIComponent(order.id)}/resume-checkout`;
  const answer = await cloudPaymentRequest(path, { method: "POST", body: {}, signal, repeatable: true });
  return { ...order, paymentUrl: (isRecord(answer) && text(8192)(answer["redirect_url"])) || "" };
}

export const matchesSubscriptionSelection = (
  payment: { kind: string; planCode: string; billingCycle: string; subscriptionId: string },
  selection: SubscriptionSelection,
): boolean =>
  payment.planCode === selection.planCode &&
  payment.billingCycle === selection.billingCycle &&
  (!selection.subscriptionId || payment.subscriptionId === selection.subscriptionId) &&
  payment.kind === (selection.subscriptionId ? "upgrade" : "subscribe");

/** How a plan is ordered by an account that has none. */
export const subscriptionDesk = (selection: SubscriptionSelection): OrderDesk<SubscriptionPayment> => ({
  kind: "plan",
  offersPaypal: async (signal) => offersPaypal(await subscriptionPaymentCapabilities(signal), selection),
  find: pendingSubscriptionPayment,
  fits: (order) => matchesSubscriptionSelection(order, selection),
  create: async (provider, signal) => {
    const { orderNo, paymentUrl } = await createSubscriptionPayment(selection, provider, signal);
    return { ...(await fetchSubscriptionPayment(orderNo, false, signal)), paymentUrl };
  },
  read: ({ id }, recheck, signal) => fetchSubscriptionPayment(id, recheck, signal),
  resume: resumeSubscriptionPayment,
  cancel: cancelSubscriptionPayment,
});
