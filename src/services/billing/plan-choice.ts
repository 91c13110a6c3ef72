import { factsOf, type Region } from "#shared/regions.ts";
import { isProvider } from "#src/services/payments/provider-pages.ts";
import {
  filterUpgradeablePlans,
  isManualSubscription,
  subscriptionLifecycle,
  withinSubscriptionRenewalWindow,
} from "./lifecycle.ts";
import { type BillingCycle, planPriceForCycle, type SubscriptionPlan } from "./plans.ts";
import type { CreditSubscription } from "./subscription.ts";

export type PlanChoice = "subscribe" | "renew" | "upgrade";

type Situation = {
  /** Until it is known nothing can be bought: there may be a plan already. */
  subscription: CreditSubscription | null | undefined;
  plans: readonly SubscriptionPlan[];
  region: Region;
  /** What is left of a plan counts for one that is paid for another time, too. */
  mayChangeCycle: boolean;
};

/** What buying a plan means for this account now; undefined when it can't be bought. */
export function planChoice(
  plan: SubscriptionPlan,
  cycle: BillingCycle,
  { subscription, plans, region, mayChangeCycle }: Situation,
): PlanChoice | undefined {
  if (subscription === undefined || planPriceForCycle(plan, cycle, region) <= 0) return undefined;
  if (subscription === null) return "subscribe";
  const view = subscriptionLifecycle(subscription);
  // Whoever has to wait for a payment could otherwise pay twice.
  if (view.blockedReason) return undefined;
  if (view.historical) return view.canResubscribe ? "subscribe" : undefined;
  // A store that has sold the plan is the only one that can change it.
  if (subscription.payment_provider === "apple") return undefined;
  const isSameCycle = subscription.billing_cycle === cycle;
  if (plan.code === subscription.plan_code) {
    if (!isSameCycle) return mayChangeCycle && cycle === "yearly" ? "upgrade" : undefined;
    const mayRenew =
      isManualSubscription(subscription) &&
      !subscription.pending_renew &&
      withinSubscriptionRenewalWindow(subscription, view.clock);
    return mayRenew ? "renew" : undefined;
  }
  // Whoever else has sold the plan would go on charging for it.
  if (factsOf(region).paysBy === "provider" && !isProvider(subscription.payment_provider)) return undefined;
  if (!isSameCycle && !mayChangeCycle) return undefined;
  const above = filterUpgradeablePlans({ ...subscription, billing_cycle: cycle }, plans, region);
  return above.includes(plan) ? "upgrade" : undefined;
}
