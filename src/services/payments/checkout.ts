import { count, finite, isRecord, text } from "#shared/readers.ts";
import { subscriptionPlanName } from "#src/services/billing/index.ts";
import { paymentCurrency } from "./money.ts";

const PRODUCT_TYPES = ["credit_subscription", "credit_booster", "cloud_host"] as const;

/** What is bought. The cloud gives it back with the checkout that it has opened for it. */
export type PaymentCheckoutRequest = {
  product_type: (typeof PRODUCT_TYPES)[number];
  /** "subscribe", "renew" or "upgrade" a plan; "purchase" credits; "create", "renew" or "change" a rented device. */
  intent: string;
  plan_code?: string;
  billing_cycle?: string;
  booster_code?: string;
  product_code?: string;
  subscription_id?: string;
  /** Its terms have to be kept. */
  quote_id?: string;
  /** An unpaid checkout that this one replaces. */
  replace_checkout_id?: string;
};

const REQUEST_FIELDS = [
  "product_type",
  "intent",
  "plan_code",
  "billing_cycle",
  "booster_code",
  "product_code",
  "subscription_id",
  "quote_id",
  "replace_checkout_id",
] as const;

export type PaymentCheckout = {
  checkout_id: string;
  /** The number that the user sees. */
  business_order_no: string;
  product_type: PaymentCheckoutRequest["product_type"];
  intent: string;
  /** "pending", "paid", "no_payment_required", "canceled" or "expired". */
  state: string;
  fulfillment_state: string;
  amount_minor: number;
  currency: string;
  product: { title: string; billing_cycle?: string };
  expires_at: string;
  server_time: string;
  available_providers: string[];
  cashier_url?: string;
  poll_after_ms: number;
  refunds: { status: string; amount_minor?: number; currency?: string }[];
  request?: Record<string, unknown>;
  domain_result?: Partial<Record<(typeof RESULT_FIELDS)[number], string>>;
};

const RESULT_FIELDS = [
  "subscription_id",
  "instance_id",
  "order_no",
  "effective_at",
  "period_end",
  "operation",
] as const;

const paymentString = (value: unknown): string => text()(value) ?? "";
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];

const pollAfter = (value: unknown) => Math.min(60_000, Math.max(1500, finite(value) ?? 3000));

export function parsePaymentCheckout(value: unknown): PaymentCheckout {
  const fields = isRecord(value) ? value : {};
  const type = PRODUCT_TYPES.find((known) => known === fields["product_type"]);
  const [id, orderNo] = [paymentString(fields["checkout_id"]), paymentString(fields["business_order_no"])];
  const [amount, currency] = [count(fields["amount_minor"]), paymentCurrency(fields["currency"])];
  if (!id || !orderNo || !type || amount === undefined || !currency) throw new Error("INVALID_CHECKOUT_RESPONSE");
  const request = isRecord(fields["request"]) ? fields["request"] : undefined;
  const product = isRecord(fields["product"]) ? fields["product"] : {};
  const title = paymentString(product["title"]);
  const planCode = paymentString(request?.["plan_code"]);
  const [cycle, cashier, result] = [
    text()(product["billing_cycle"]),
    text()(fields["cashier_url"]),
    fields["domain_result"],
  ];
  return {
    checkout_id: id,
    business_order_no: orderNo,
    product_type: type,
    intent: paymentString(fields["intent"]),
    state: paymentString(fields["state"]) || "unknown",
    fulfillment_state: paymentString(fields["fulfillment_state"]) || "unknown",
    amount_minor: amount,
    currency,
    product: {
      title: type === "credit_subscription" && planCode ? subscriptionPlanName(planCode, title) : title,
      ...(cycle && { billing_cycle: cycle }),
    },
    expires_at: paymentString(fields["expires_at"]),
    server_time: paymentString(fields["server_time"]),
    available_providers: texts(fields["available_providers"]),
    ...(cashier && { cashier_url: cashier }),
    poll_after_ms: pollAfter(fields["poll_after_ms"]),
    refunds: (Array.isArray(fields["refunds"]) ? fields["refunds"] : []).filter(isRecord).map(refundOf),
    ...(request && { request }),
    ...(isRecord(result) && {
      domain_result: Object.fromEntries(
        RESULT_FIELDS.flatMap((name) => {
          const said = text()(result[name]);
          return said === undefined ? [] : [[name, said]];
        }),
      ),
    }),
  };
}

function refundOf(refund: Record<string, unknown>): PaymentCheckout["refunds"][number] {
  const { status, amount_minor: minor, currency: named } = refund;
  const currency = paymentCurrency(named);
  const amount = named == null || currency ? count(minor) : undefined;
  return {
    status: paymentString(status) || "unknown",
    ...(amount !== undefined && { amount_minor: amount }),
    ...(currency && { currency }),
  };
}

export const isCheckoutPaid = ({ state }: Pick<PaymentCheckout, "state">): boolean =>
  state === "paid" || state === "no_payment_required";

/** Nothing is left to do: it is paid, and the user has what was bought. */
export const checkoutCompleted = (checkout: PaymentCheckout): boolean =>
  isCheckoutPaid(checkout) && checkout.fulfillment_state === "succeeded";

/** Nothing can be paid any more, and nothing was. */
export const isCheckoutClosed = ({ state }: Pick<PaymentCheckout, "state">): boolean =>
  state === "canceled" || state === "expired";

export const refundedAmount = ({ refunds }: Pick<PaymentCheckout, "refunds">): number =>
  refunds.reduce((sum, { amount_minor: amount = 0 }) => sum + amount, 0);

/** The user has neither what was ordered nor paid for it, so the same can be ordered again. */
export const isCheckoutOver = (checkout: PaymentCheckout): boolean =>
  isCheckoutClosed(checkout) ||
  (isCheckoutPaid(checkout) &&
    checkout.fulfillment_state === "failed" &&
    refundedAmount(checkout) >= checkout.amount_minor);

export type UnifiedCheckoutCapabilities = {
  enabled: boolean;
  /** What costs nothing may be confirmed without a code. */
  zero_cash_enabled: boolean;
  /** Codes lead nowhere else. */
  cashier_origin: string;
  credit_upgrade_replacement: boolean;
  /** What is left of one plan counts for another one, also of another cycle. */
  subscription_credit_transfer: boolean;
  providers: string[];
  operations: { product_type: string; intent: string; enabled: boolean; zero_cash_enabled: boolean }[];
};

export function parseUnifiedCapabilities(value: unknown): UnifiedCheckoutCapabilities {
  const unified = isRecord(value) ? value["unified_checkout"] : undefined;
  const fields = isRecord(unified) ? unified : {};
  const isOn = (name: string) => fields[name] === true;
  return {
    enabled: isOn("enabled"),
    zero_cash_enabled: isOn("zero_cash_enabled"),
    cashier_origin: paymentString(fields["cashier_origin"]),
    credit_upgrade_replacement: isOn("credit_upgrade_replacement"),
    subscription_credit_transfer: isOn("subscription_credit_transfer"),
    providers: texts(fields["providers"]),
    operations: (Array.isArray(fields["operations"]) ? fields["operations"] : []).filter(isRecord).map((operation) => ({
      product_type: paymentString(operation["product_type"]),
      intent: paymentString(operation["intent"]),
      enabled: operation["enabled"] === true,
      zero_cash_enabled: operation["zero_cash_enabled"] === true,
    })),
  };
}

const isSafeOrigin = (origin: string): boolean => {
  const url = URL.parse(origin);
  return url?.protocol === "https:" && url.origin === origin;
};

const ZERO_CASH = ["credit_subscription upgrade", "cloud_host renew", "cloud_host change"];

/** Whether something can be bought with a code for the phone, or confirmed when it costs nothing. */
export function checkoutAvailable(
  capabilities: UnifiedCheckoutCapabilities,
  { product_type: type, intent, quote_id: quote }: PaymentCheckoutRequest,
  confirmedZeroCash = false,
): boolean {
  const operations = capabilities.operations.filter((one) => one.product_type === type && one.intent === intent);
  if (confirmedZeroCash && quote && capabilities.zero_cash_enabled && ZERO_CASH.includes(`${type} ${intent}`))
    return operations.some((one) => one.zero_cash_enabled);
  return (
    isSafeOrigin(capabilities.cashier_origin) &&
    capabilities.enabled &&
    capabilities.providers.some((provider) => provider === "wechat" || provider === "alipay") &&
    operations.some(({ enabled }) => enabled)
  );
}

/** The address that may stand in a code. Only the capabilities say where the cashier is, never a checkout. */
export function trustedCashierUrl(address: string | undefined, origin: string): string | undefined {
  if (!address || address.length > 8192 || !isSafeOrigin(origin)) return undefined;
  const url = URL.parse(address);
  const isPage =
    url?.origin === origin && url.pathname === "/payment/checkout" && !url.search && !address.includes("?");
  if (!isPage || url.username || url.password) return undefined;
  return /^#token=[\w-]{16,}$/.test(url.hash) ? url.href : undefined;
}

/** Whether a checkout was opened for exactly this purchase. */
export const checkoutMatchesRequest = (
  { request }: Pick<PaymentCheckout, "request">,
  wanted: PaymentCheckoutRequest,
): boolean =>
  request !== undefined && REQUEST_FIELDS.every((name) => (request[name] ?? "") === ((wanted[name] as unknown) ?? ""));
