export { getAnnualDiscountSummary } from "./annual-discount.ts";
export { isCreditAmount, milliCredits, sumCredits } from "./amounts.ts";
export { fetchCloudCreditOverviewOptional, fetchCreditLedgerOptional } from "./ledger.ts";
export type { CreditLedgerEntry, CreditLedgerPage, CreditOverview } from "./ledger.ts";
export { fetchSubscriptionPlans, planPriceForCycle, subscriptionPlanName } from "./plans.ts";
export type { BillingCycle, SubscriptionPlan } from "./plans.ts";
export { planChoice } from "./plan-choice.ts";
export type { PlanChoice } from "./plan-choice.ts";
export { fetchCreditPoolSnapshot } from "./pools.ts";
export type { CreditPool, CreditPoolSnapshot } from "./pools.ts";
export { openBillingPortal } from "./portal.ts";
export { openRenewCheckout } from "./renewal.ts";
export {
  cancelCurrentSubscription,
  fetchCurrentSubscription,
  fetchCurrentSubscriptionOptional,
  subscriptionRenewalPending,
  resumeCurrentSubscription,
} from "./subscription.ts";
export type { CreditSubscription } from "./subscription.ts";
export { fetchCreditUsageSummary } from "./usage.ts";
export type { CreditUsageSummary, UsageDay } from "./usage.ts";
