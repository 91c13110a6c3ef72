import { factsOf } from "#shared/regions.ts";
import { checkoutTitle } from "#src/components/payments/checkout-title.ts";
import type { Purchase } from "#src/components/payments/purchase-dialog.tsx";
import type { ScanTerms } from "#src/components/payments/scan-checkout-dialog.tsx";
import { t } from "#src/i18n/payments.ts";
import {
  type BillingCycle,
  type CreditSubscription,
  fetchSubscriptionPlans,
  type PlanChoice,
  planPriceForCycle,
  type SubscriptionPlan,
  subscriptionPlanName,
} from "#src/services/billing/index.ts";
import { type BoosterOrder, type BoosterPack, boosterDesk } from "#src/services/payments/boosters.ts";
import type { PaymentCheckout, PaymentCheckoutRequest } from "#src/services/payments/checkout.ts";
import { fetchPaymentCapabilities } from "#src/services/payments/checkout-calls.ts";
import { isProvider } from "#src/services/payments/provider-pages.ts";
import { fetchUpgradeQuoteForSelection } from "#src/services/payments/quotes.ts";
import { remembered, type ShownPurchase, shownPurchase } from "#src/services/payments/remembered.ts";
import { CloudPaymentError } from "#src/services/payments/request.ts";
import { subscriptionDesk, type SubscriptionPayment } from "#src/services/payments/subscription-orders.ts";
import type { SubscriptionUpgrade } from "#src/services/payments/subscription-upgrades.ts";
import { formatCredits } from "#src/utils/credits/format.ts";
import { getRegion, regionFacts } from "#src/utils/session/index.ts";

/*
 * What the user chose on these pages, as something to buy. In China it is paid by scanning a code, elsewhere on a
 * provider's page.
 */

const scanCurrency = "CNY";
const providerCurrency = "USD";

/** The next period of the same plan is another purchase. */
const occasionOf = (subscription: CreditSubscription | null | undefined) =>
  subscription ? `${subscription.id} ${subscription.current_period_end ?? ""}` : "";

const detailsOf = (cycle: string | undefined, credits: number | undefined) =>
  [
    (cycle === "monthly" || cycle === "yearly") && t(`payments:cycle.${cycle}`),
    credits !== undefined && t("payments:perMonth", { amount: formatCredits(credits) }),
  ]
    .filter(Boolean)
    .join(" · ");

type PlanWish = {
  plan: SubscriptionPlan;
  cycle: BillingCycle;
  choice: PlanChoice;
  subscription: CreditSubscription | null | undefined;
  nameOf: (code: string) => string;
};

export function planPurchase({ plan, cycle, choice, subscription, nameOf }: PlanWish): Purchase {
  const region = getRegion();
  const name = nameOf(plan.code);
  const amount = planPriceForCycle(plan, cycle, region);
  const titles = { subscribe: "choose", renew: "renewTitle", upgrade: "upgradeTo" } as const;
  const title = t(`payments:${titles[choice]}`, { plan: name });
  const details = detailsOf(cycle, plan.monthly_credits);
  if (factsOf(region).paysBy === "provider") {
    const selection = {
      planCode: plan.code,
      billingCycle: cycle,
      expectedAmount: amount,
      expectedCurrency: providerCurrency,
    };
    if (choice !== "upgrade" || !subscription) {
      const agreed = { amount, currency: providerCurrency };
      return { way: "provider", title, details, agreed, desk: subscriptionDesk(selection) };
    }
    const provider = isProvider(subscription.payment_provider) ? subscription.payment_provider : "stripe";
    const upgrade = { ...selection, subscriptionId: String(subscription.id), provider };
    return { way: "upgrade", title, details, selection: upgrade, nameOf };
  }
  const occasion = occasionOf(subscription);
  const common = { way: "scan", title, details, occasion } as const;
  const request: PaymentCheckoutRequest = {
    product_type: "credit_subscription",
    intent: choice,
    plan_code: plan.code,
    billing_cycle: cycle,
    ...(choice === "renew" && subscription && { subscription_id: String(subscription.id) }),
  };
  const terms = { request, amount, currency: scanCurrency };
  if (choice === "subscribe" || !subscription) return { ...common, terms };
  return { ...common, terms: quotedTerms(plan.code, cycle, subscription, choice === "renew" ? terms : undefined) };
}

/**
 * What the cloud asks for a plan once what is left of the present one counts. Where it counts for another plan only, the
 * next period of the same one has its usual terms.
 */
const quotedTerms =
  (planCode: string, billingCycle: BillingCycle, subscription: CreditSubscription, renewal: ScanTerms | undefined) =>
  async (signal: AbortSignal): Promise<ScanTerms> => {
    const capabilities = await fetchPaymentCapabilities(signal);
    const countsAlways = capabilities.subscription_credit_transfer;
    if (renewal && !countsAlways) return renewal;
    const id = String(subscription.id);
    const operation = renewal ? ("renew" as const) : ("upgrade" as const);
    const selection = countsAlways ? { billingCycle, operation } : undefined;
    const quote = await fetchUpgradeQuoteForSelection(
      planCode,
      id,
      signal,
      capabilities.credit_upgrade_replacement,
      selection,
    );
    const isOther =
      quote.targetPlanCode !== planCode ||
      (selection ? quote.billingCycle !== billingCycle || quote.operation !== operation : quote.subscriptionId !== id);
    if (isOther) throw new CloudPaymentError("checkout_target_mismatch");
    const request: PaymentCheckoutRequest = {
      product_type: "credit_subscription",
      intent: "upgrade",
      quote_id: quote.id,
      subscription_id: id,
      ...(quote.replacesCheckoutId && { replace_checkout_id: quote.replacesCheckoutId }),
    };
    return {
      request,
      amount: quote.amountDue,
      currency: quote.currency,
      credit: quote.credit,
      price: quote.targetPrice,
      ...(quote.basis && { basis: quote.basis }),
    };
  };

/** The next period of a plan that is paid period by period, at today's price. */
export function renewalPurchase(subscription: CreditSubscription): Purchase {
  const { plan_code: code, plan_name: planName, billing_cycle: cycle = "monthly" } = subscription;
  return {
    way: "scan",
    title: t("payments:renewTitle", { plan: subscriptionPlanName(code, planName) }),
    details: detailsOf(cycle, undefined),
    occasion: occasionOf(subscription),
    terms: async () => {
      const plan = (await fetchSubscriptionPlans()).find((one) => one.code === code);
      const amount = plan ? planPriceForCycle(plan, cycle, getRegion()) : 0;
      if (amount <= 0) throw new CloudPaymentError("product_unavailable");
      const request: PaymentCheckoutRequest = {
        product_type: "credit_subscription",
        intent: "renew",
        plan_code: code,
        billing_cycle: cycle,
        subscription_id: String(subscription.id),
      };
      return { request, amount, currency: scanCurrency };
    },
  };
}

export function boosterPurchase({ code, credit_amount: credits, price, currency }: BoosterPack): Purchase {
  const title = t("payments:moreCredits", { amount: formatCredits(credits) });
  if (regionFacts().paysBy === "provider")
    return { way: "provider", title, agreed: { amount: price, currency }, desk: boosterDesk(code) };
  const request = { product_type: "credit_booster", intent: "purchase", booster_code: code } as const;
  return { way: "scan", title, terms: { request, amount: price, currency } };
}

/** The purchase whose dialog was open before the page was loaded anew: of a device, or of anything else. */
export function purchaseBeforeReload(isOfDevice: boolean): Purchase | undefined {
  const shown = shownPurchase();
  return shown && (shown.request.product_type === "cloud_host") === isOfDevice ? shownAgain(shown) : undefined;
}
const shownAgain = ({ request, amount, currency, ...shown }: ShownPurchase): Purchase => ({
  way: "scan",
  ...shown,
  terms: { request, amount, currency },
  // What was canceled isn't ordered anew by a reload.
  isAgreed: remembered(request, shown.occasion) !== undefined,
});

/** An unfinished order that is taken up again. Its amount stands beside the button. */
export const checkoutAgain = (checkout: PaymentCheckout): Purchase => ({
  way: "scan",
  title: checkoutTitle(checkout),
  details: detailsOf(checkout.product.billing_cycle, undefined),
  terms: {
    request: checkout.request as PaymentCheckoutRequest,
    amount: checkout.amount_minor,
    currency: checkout.currency,
  },
  isAgreed: true,
  resumeCheckoutId: checkout.checkout_id,
});

export const paymentAgain = (order: SubscriptionPayment | BoosterOrder, nameOf: (code: string) => string): Purchase => {
  const { amount, currency } = order;
  const common = { way: "provider", agreed: { amount, currency }, order } as const;
  if ("credits" in order) {
    const title = t("payments:moreCredits", { amount: formatCredits(order.credits) });
    return { ...common, title, desk: boosterDesk(order.code) };
  }
  const { planCode, billingCycle } = order;
  const selection = { planCode, billingCycle, expectedAmount: amount, expectedCurrency: currency };
  return {
    ...common,
    title: nameOf(planCode),
    details: detailsOf(billingCycle, undefined),
    desk: subscriptionDesk(selection),
  };
};

export function upgradeAgain(quote: SubscriptionUpgrade, nameOf: (code: string) => string): Purchase {
  const { id, planCode, billingCycle, subscriptionId, provider, amount, currency } = quote;
  return {
    way: "upgrade",
    title: t("payments:upgradeTo", { plan: nameOf(planCode) }),
    details: detailsOf(billingCycle, undefined),
    selection: { planCode, billingCycle, subscriptionId, provider, expectedAmount: amount, expectedCurrency: currency },
    quoteId: id,
    nameOf,
  };
}
