import { useState } from "react";
import { Badge } from "#src/components/ui/badge.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { uiLocale, useTranslation } from "#src/i18n/credits.ts";
import {
  type BillingCycle,
  type CreditSubscription,
  planPriceForCycle,
  type SubscriptionPlan,
  subscriptionPlanName,
} from "#src/services/billing/index.ts";
import { formatCredits, formatPrice } from "#src/utils/credits/format.ts";
import { filterUpgradeablePlans, subscriptionLifecycle } from "#src/services/billing/lifecycle.ts";
import { getRegion } from "#src/utils/session/index.ts";
import type { CreditResource } from "#src/hooks/credits/use-credit-resource.ts";

type Buy = (planCode: string, billingCycle: BillingCycle) => void;
type PlansProps = {
  catalogue: CreditResource<SubscriptionPlan[]>;
  /** Until it is known nothing can be bought: there may be a plan already. */
  subscription: CreditSubscription | null | undefined;
  onBuy: Buy;
};

/** All plans with their prices, and which one the account has. */
export function Plans({ catalogue, subscription, onBuy }: PlansProps) {
  const { t } = useTranslation("credits");
  const [chosen, setChosen] = useState<BillingCycle>();
  const cycle = chosen ?? (subscription?.billing_cycle === "yearly" ? "yearly" : "monthly");
  const region = getRegion();
  const plans = catalogue.data;
  if (!plans) {
    return catalogue.failed ? (
      <DataUnavailableState
        availability="failed"
        message={t("plans.failed")}
        onAction={() => void catalogue.reload()}
      />
    ) : (
      <SkeletonText />
    );
  }
  const view = subscription && subscriptionLifecycle(subscription);
  const current = view && !view.historical ? subscription : null;
  const above = new Set(
    filterUpgradeablePlans(current && { ...current, billing_cycle: cycle }, plans, region).map(({ code }) => code),
  );
  // Whoever has to wait for a payment could otherwise pay twice.
  const mayChoose = subscription === null || (view?.historical === true && view.canResubscribe);
  const saved = savedShare(plans, region);
  return (
    <section>
      <div className="mb-2 flex items-center justify-between gap-4">
        <h3 className="text-footnote font-medium text-tertiary">{t("plans.title")}</h3>
        <SegmentedControl
          selectionRole="radio"
          ariaLabel={t("plans.cycle")}
          value={cycle}
          options={[
            { value: "monthly", label: t("plans.monthly") },
            { value: "yearly", label: saved ? t("plans.yearlySaves", { share: saved }) : t("plans.yearly") },
          ]}
          onChange={setChosen}
          className="-mr-4"
        />
      </div>
      <ul className="-mx-4 rounded-card border border-line-strong px-[15px]">
        {plans.map((plan) => {
          const name = subscriptionPlanName(plan.code, plan.name);
          const price = planPriceForCycle(plan, cycle, region);
          const isCurrent = current ? plan.code === current.plan_code : subscription === null && plan.rank === 0;
          const isBuyable =
            price > 0 && !isCurrent && (current ? above.has(plan.code) && !view?.blockedReason : mayChoose);
          return (
            <li
              key={plan.code}
              className="flex min-h-15 items-center gap-4 border-b border-line py-2.5 last:border-b-0"
            >
              <div className="min-w-0 flex-1">
                <div className="flex flex-wrap items-center gap-x-2 text-small font-medium">
                  {name}
                  {isCurrent && <Badge variant="secondary">{t("plans.yours")}</Badge>}
                  {plan.recommended && isBuyable && <Badge variant="outline">{t("plans.recommended")}</Badge>}
                </div>
                {plan.monthly_credits !== undefined && (
                  <div className="text-footnote text-secondary">
                    {t("plans.credits", { amount: formatCredits(plan.monthly_credits) })}
                  </div>
                )}
              </div>
              <span className="text-small tabular-nums">{formatPrice(price, region)}</span>
              <span className="flex w-24 justify-end">
                {isCurrent && current && (
                  <Button
                    size="sm"
                    variant="secondary"
                    aria-label={t("plans.manageNamed", { plan: name })}
                    onClick={() => onBuy(plan.code, cycle)}
                  >
                    {t("plans.manage")}
                  </Button>
                )}
                {isBuyable && (
                  <Button
                    size="sm"
                    variant="outline"
                    aria-label={t(current ? "plans.upgradeTo" : "plans.chooseNamed", { plan: name })}
                    onClick={() => onBuy(plan.code, cycle)}
                  >
                    {t(current ? "plans.upgrade" : "plans.choose")}
                  </Button>
                )}
              </span>
            </li>
          );
        })}
      </ul>
    </section>
  );
}

/** How much less a year costs than its months, where that is the same for all plans. */
function savedShare(plans: readonly SubscriptionPlan[], region: ReturnType<typeof getRegion>): string | undefined {
  const shares = plans.flatMap((plan) => {
    const [month, year] = [planPriceForCycle(plan, "monthly", region), planPriceForCycle(plan, "yearly", region)];
    return month > 0 && year > 0 ? [Math.floor((1 - year / (month * 12)) * 100 + 1e-9)] : [];
  });
  const [share = 0] = shares;
  if (share <= 0 || shares.some((other) => other !== share)) return undefined;
  return new Intl.NumberFormat(uiLocale(), { style: "percent" }).format(share / 100);
}
