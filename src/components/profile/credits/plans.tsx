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
  getAnnualDiscountSummary,
  planChoice,
  type PlanChoice,
  planPriceForCycle,
  type SubscriptionPlan,
  subscriptionPlanName,
} from "#src/services/billing/index.ts";
import { formatCredits } from "#src/utils/credits/format.ts";
import { renewsByItself, subscriptionLifecycle } from "#src/services/billing/lifecycle.ts";
import { getRegion } from "#src/utils/session/index.ts";
import type { CreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { PlanPrice } from "./plan-price.tsx";

export type BuyPlan = (plan: SubscriptionPlan, cycle: BillingCycle, choice: PlanChoice) => void;
type PlansProps = {
  catalogue: CreditResource<SubscriptionPlan[]>;
  /** Until it is known nothing can be bought: there may be a plan already. */
  subscription: CreditSubscription | null | undefined;
  /** The running plan can become one that is paid for another time. */
  mayChangeCycle: boolean;
  onBuy: BuyPlan;
  onManage: () => void;
};

/** All plans with their prices, and which one the account has. */
export function Plans({ catalogue, subscription, mayChangeCycle, onBuy, onManage }: PlansProps) {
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
  if (!plans.length) return <p className="text-small text-secondary">{t("plans.none")}</p>;
  const view = subscription && subscriptionLifecycle(subscription);
  const current = view && !view.historical ? subscription : null;
  const own = current && plans.find(({ code }) => code === current.plan_code);
  const hasSmaller = own && plans.some((plan) => plan.rank < own.rank && planPriceForCycle(plan, cycle, region) > 0);
  const otherCycle = cycle === "yearly" ? "monthly" : "yearly";
  const isOtherCycle = current?.billing_cycle === otherCycle && !mayChangeCycle;
  const notes = [isOtherCycle && t(`plans.paid.${otherCycle}`), hasSmaller && t("plans.smaller")].filter(Boolean);
  // One that renews by itself never ends by itself.
  const wayOn = notes.length && current && renewsByItself(current) ? t("plans.renewsFirst") : notes.join(" ");
  const discount = getAnnualDiscountSummary(plans, region);
  const share = new Intl.NumberFormat(uiLocale(), { style: "percent", maximumFractionDigits: 1 });
  const saves = discount && { share: share.format(discount.savingsRate) };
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
            {
              value: "yearly",
              label: saves
                ? t(discount.varies ? "plans.yearlySavesUpTo" : "plans.yearlySaves", saves)
                : t("plans.yearly"),
            },
          ]}
          onChange={setChosen}
          className="-mr-4"
        />
      </div>
      <ul className="-mx-4 grid grid-cols-[minmax(0,1fr)_auto_minmax(6rem,auto)] gap-x-4 rounded-card border border-line-strong px-[15px]">
        {plans.map((plan) => {
          const name = subscriptionPlanName(plan.code, plan.name);
          const price = planPriceForCycle(plan, cycle, region);
          const isCurrent = current ? plan.code === current.plan_code : subscription !== undefined && plan.rank === 0;
          const isAsNow = isCurrent && (!current || current.billing_cycle !== otherCycle);
          const choice = planChoice(plan, cycle, { subscription, plans, region, mayChangeCycle });
          const act = choice && actions[choice];
          return (
            <li
              key={plan.code}
              className="col-span-3 grid min-h-15 grid-cols-subgrid items-center border-b border-line py-2.5 last:border-b-0"
            >
              <div className="min-w-0">
                <div className="flex flex-wrap items-center gap-x-2 text-small font-medium">
                  {name}
                  {isAsNow && <Badge variant="secondary">{t("plans.yours")}</Badge>}
                  {plan.recommended && choice && <Badge variant="outline">{t("plans.recommended")}</Badge>}
                </div>
                {plan.monthly_credits !== undefined && (
                  <div className="text-footnote text-secondary">
                    {t("plans.credits", { amount: formatCredits(plan.monthly_credits) })}
                  </div>
                )}
              </div>
              <span className="justify-self-end text-small whitespace-nowrap">
                <PlanPrice price={price} region={region} />
                {cycle === "yearly" && price > 0 && <span className="text-tertiary"> {t("plans.aYear")}</span>}
              </span>
              <span className="flex justify-end">
                {act ? (
                  <Button
                    size="sm"
                    variant="outline"
                    aria-label={t(act.named, { plan: name })}
                    onClick={() => onBuy(plan, cycle, choice)}
                  >
                    {t(act.label)}
                  </Button>
                ) : (
                  isCurrent &&
                  current && (
                    <Button
                      size="sm"
                      variant="outline"
                      aria-label={t("plans.manageNamed", { plan: name })}
                      onClick={onManage}
                    >
                      {t("plans.manage")}
                    </Button>
                  )
                )}
              </span>
            </li>
          );
        })}
      </ul>
      {wayOn && <p className="mt-3 text-footnote text-secondary">{wayOn}</p>}
    </section>
  );
}

const actions = {
  subscribe: { label: "plans.choose", named: "plans.chooseNamed" },
  upgrade: { label: "plans.upgrade", named: "plans.upgradeTo" },
  renew: { label: "plans.renew", named: "plans.renewNamed" },
} as const;
