import { Plus } from "lucide-react";
import { useMemo } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useCreditPlan } from "#src/hooks/credits/use-credit-plan.ts";
import { t as say, useTranslation } from "#src/i18n/credits.ts";
import "#src/i18n/profile.ts";
import { type CreditSubscription, openBillingPortal, openRenewCheckout } from "#src/services/billing/index.ts";
import { useSettingsNav, useSettingsSearch } from "../settings/use-settings-nav.ts";
import { Balance } from "./balance.tsx";
import { SubscriptionLifecycleNotice } from "./plan-state.tsx";
import { Plans } from "./plans.tsx";
import { useCreditPools, usePlanCatalogue } from "./use-credits.ts";
import { UsageHistoryContent } from "./usage.tsx";

async function buy(planCode?: string, billingCycle?: string): Promise<void> {
  if (!(await openBillingPortal({ planCode, billingCycle }))) notify.error(say("credits:portalFailed"));
}

/** Buys the next period. Only one payment service has a page for just that. */
async function renew({ plan_code: planCode, billing_cycle: billingCycle, ...plan }: CreditSubscription): Promise<void> {
  if (plan.payment_provider !== "alipay" || !billingCycle) return buy(planCode, billingCycle);
  if ((await openRenewCheckout({ planCode, billingCycle })) === "failed") notify.error(say("credits:renewFailed"));
}

/** What the account has of credits, what they went into, and its plan. */
export function CreditsPage() {
  const { creditsView } = useSettingsSearch();
  if (creditsView === "subscribe") return <ChoosePlan />;
  if (creditsView === "booster") return <MoreCredits />;
  return <Overview />;
}

function ChoosePlan() {
  const plan = useCreditPlan();
  const catalogue = usePlanCatalogue();
  return (
    <SubViewLayout>
      <Plans catalogue={catalogue} subscription={plan.data} onBuy={(code, cycle) => void buy(code, cycle)} />
    </SubViewLayout>
  );
}

function MoreCredits() {
  const { t } = useTranslation("credits");
  return (
    <SubViewLayout>
      <p className="text-small text-secondary">{t("booster.text")}</p>
      <Button className="justify-self-start self-start" onClick={() => void buy()}>
        {t("buy")}
      </Button>
    </SubViewLayout>
  );
}

function Overview() {
  const { t } = useTranslation(["credits", "profile", "common"]);
  const { openSettings } = useSettingsNav();
  const pools = useCreditPools();
  const plan = useCreditPlan();
  const catalogue = usePlanCatalogue();
  const label = t("buy");
  const actions = useMemo(
    () => (
      <Button variant="outline" size="sm" className="max-[1150px]:mr-4" onClick={() => void buy()}>
        <Plus />
        {label}
      </Button>
    ),
    [label],
  );
  useSettingsPageHeader(t("profile:nav.credits"), undefined, actions);
  const again = () => void Promise.all([pools.reload(), plan.reload()]);
  const isStale = (pools.failed && pools.data) || (plan.failed && plan.data !== undefined);
  return (
    <SubViewLayout>
      {isStale && (
        <p role="status" className="-mb-3 flex items-center gap-2 text-footnote text-warning">
          {t("stale")}
          <Button size="sm" variant="ghost" busy={pools.loading || plan.loading} onClick={again}>
            {t("common:retry")}
          </Button>
        </p>
      )}
      {pools.data ? (
        <Balance
          snapshot={pools.data}
          subscription={plan.data}
          allowance={catalogue.data?.find(({ code }) => code === plan.data?.plan_code)?.monthly_credits}
        />
      ) : pools.failed ? (
        <DataUnavailableState availability="failed" message={t("failed")} onAction={again} />
      ) : (
        <SkeletonText className="pt-3" />
      )}
      {plan.data && (
        <SubscriptionLifecycleNotice
          subscription={plan.data}
          refresh={plan.reload}
          onEnd={() => {
            pools.follow();
            plan.follow();
          }}
          onRenew={renew}
          onChoose={() => openSettings("credits", { creditsView: "subscribe" })}
        />
      )}
      <UsageHistoryContent />
      <Plans catalogue={catalogue} subscription={plan.data} onBuy={(code, cycle) => void buy(code, cycle)} />
    </SubViewLayout>
  );
}
