import { Plus } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { type Purchase, PurchaseDialog } from "#src/components/payments/purchase-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { InfoPanel, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SettingsHeaderActions, useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { TryAgain } from "#src/components/ui/try-again.tsx";
import type { CreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { useCreditPlan } from "#src/hooks/credits/use-credit-plan.ts";
import { t as say, useTranslation } from "#src/i18n/credits.ts";
import "#src/i18n/profile.ts";
import {
  type CreditSubscription,
  openBillingPortal,
  openRenewCheckout,
  subscriptionPlanName,
} from "#src/services/billing/index.ts";
import { subscriptionLifecycle } from "#src/services/billing/lifecycle.ts";
import { CREDIT_BALANCE_CHANGED_EVENT } from "#src/utils/credits/balance-changed.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { useSettingsNav, useSettingsSearch } from "../settings/use-settings-nav.ts";
import { Balance } from "./balance.tsx";
import { SubscriptionLifecycleNotice } from "./plan-state.tsx";
import { Plans } from "./plans.tsx";
import { MoreCredits } from "./more-credits.tsx";
import { UnfinishedOrders, useUnfinishedOrders } from "./unfinished-orders.tsx";
import { useCreditPools, usePaymentCapabilities, usePlanCatalogue } from "./use-credits.ts";
import { UsageHistoryContent } from "./usage.tsx";
import { planPurchase, purchaseBeforeReload, renewalPurchase } from "./wishes.ts";

/** What the account has of credits, what they went into, and its plan. */
export function CreditsPage() {
  const { creditsView } = useSettingsSearch();
  const [purchase, setPurchase] = useState(() => purchaseBeforeReload(false));
  const changed = () => window.dispatchEvent(new Event(CREDIT_BALANCE_CHANGED_EVENT));
  const view = { onBuy: setPurchase };
  return (
    <>
      {creditsView === undefined ? <CreditsDefaultDispatch {...view} /> : viewOf(creditsView, view)}
      <PurchaseDialog
        purchase={purchase}
        onDone={changed}
        onClose={() => {
          setPurchase(undefined);
          // Whatever has become of it stands on the page.
          changed();
        }}
      />
    </>
  );
}

type ViewProps = { onBuy: (purchase: Purchase) => void };

function viewOf(name: string, view: ViewProps) {
  if (name === "subscribe") return <ChoosePlan {...view} />;
  if (name === "booster") return <Boosters {...view} />;
  return name === "manage" ? <CreditsManageView {...view} /> : <CreditsMainView {...view} />;
}

const hasPlan = (plan: CreditSubscription | null): boolean => plan !== null && !subscriptionLifecycle(plan).historical;

/** Who has no plan comes for one. It is decided once, so nothing changes under the user's hands. */
function CreditsDefaultDispatch(view: ViewProps) {
  const [isMain, setMain] = useState(false);
  return isMain ? <CreditsMainView {...view} /> : <Deciding onMain={() => setMain(true)} />;
}

function Deciding({ onMain }: { onMain: () => void }) {
  const { openSettings } = useSettingsNav();
  const { data, failed } = useCreditPlan();
  const isFree = data !== undefined && !hasPlan(data);
  const decided = data === undefined && !failed ? undefined : isFree && !failed ? "subscribe" : "main";
  const act = useEffectEvent(() => {
    if (decided === "subscribe") openSettings("credits", { creditsView: "subscribe" }, { replace: true });
    else onMain();
  });
  useEffect(() => {
    if (decided) act();
  }, [decided]);
  return (
    <SubViewLayout>
      <SkeletonText lines={2} className="pt-3" />
    </SubViewLayout>
  );
}

function usePlans({ onBuy }: ViewProps, ...shown: CreditResource<unknown>[]) {
  const { openSettings } = useSettingsNav();
  const plan = useCreditPlan();
  const catalogue = usePlanCatalogue();
  const capabilities = usePaymentCapabilities();
  const orders = useUnfinishedOrders([plan, ...shown]);
  const names = catalogue.data;
  const nameOf = (code: string) => subscriptionPlanName(code, names?.find((one) => one.code === code)?.name);
  return {
    plan,
    catalogue,
    orders: <UnfinishedOrders orders={orders.data} nameOf={nameOf} onGoOn={onBuy} />,
    plans: (
      <>
        {names && <PlanUnread plan={plan} />}
        <Plans
          catalogue={catalogue}
          subscription={plan.data}
          mayChangeCycle={regionFacts().paysBy === "scan" && capabilities.data?.subscription_credit_transfer === true}
          onBuy={(chosen, cycle, choice) =>
            onBuy(planPurchase({ plan: chosen, cycle, choice, subscription: plan.data, nameOf }))
          }
          onManage={() => openSettings("credits", { creditsView: "manage" })}
        />
      </>
    ),
  };
}

function ChoosePlan(view: ViewProps) {
  const { t } = useTranslation("credits");
  const { openSettings } = useSettingsNav();
  const { plan, orders, plans } = usePlans(view);
  return (
    <SubViewLayout>
      {orders}
      {plans}
      {plan.data && hasPlan(plan.data) && (
        <InfoPanel>
          <SettingsNavigationRow label={t("buy")} onClick={() => openSettings("credits", { creditsView: "booster" })} />
        </InfoPanel>
      )}
      {plan.data !== undefined && !hasPlan(plan.data) && <CardsAndInvoices />}
    </SubViewLayout>
  );
}

function Boosters(view: ViewProps) {
  const { orders } = usePlans(view);
  return (
    <SubViewLayout>
      {orders}
      <MoreCredits onBuy={view.onBuy} />
    </SubViewLayout>
  );
}

async function openPortal(): Promise<void> {
  if (!(await openBillingPortal())) notify.error(say("credits:portalFailed"));
}

/** The present plan, and what is paid elsewhere for it. */
function CreditsManageView({ onBuy }: ViewProps) {
  const plan = useCreditPlan();
  return (
    <SubViewLayout>
      <PlanUnread plan={plan} />
      <PlanNotice plan={plan} onEnd={plan.follow} onBuy={onBuy} />
      <CardsAndInvoices />
    </SubViewLayout>
  );
}

/** Whoever has no plan any more still needs the invoices. */
function CardsAndInvoices() {
  const { t } = useTranslation("credits");
  return (
    <>
      <InfoPanel>
        <SettingsNavigationRow label={t("manage.portal")} onClick={() => void openPortal()} />
      </InfoPanel>
      <p className="-mt-3 text-footnote text-secondary">{t("manage.portalText")}</p>
    </>
  );
}

/** Before it is known whether there is a plan, none can be bought. */
function PlanUnread({ plan }: Pick<NoticeProps, "plan">) {
  const { t } = useTranslation("credits");
  if (!plan.failed || plan.data !== undefined) return null;
  return <TryAgain text={t("plan.unread")} busy={plan.loading} onRetry={() => void plan.reload()} />;
}

type NoticeProps = ViewProps & { plan: CreditResource<CreditSubscription | null>; onEnd: () => void };

function PlanNotice({ plan, onEnd, onBuy }: NoticeProps) {
  const { openSettings } = useSettingsNav();
  if (!plan.data) return null;
  const renew = async (subscription: CreditSubscription) => {
    const { plan_code: planCode, billing_cycle: billingCycle = "monthly" } = subscription;
    if (regionFacts().paysBy === "scan") onBuy(renewalPurchase(subscription));
    else if ((await openRenewCheckout({ planCode, billingCycle })) === "failed")
      notify.error(say("credits:renewFailed"));
  };
  return (
    <SubscriptionLifecycleNotice
      subscription={plan.data}
      refresh={plan.reload}
      onEnd={onEnd}
      onRenew={renew}
      onChoose={() => openSettings("credits", { creditsView: "subscribe" })}
    />
  );
}

function CreditsMainView({ onBuy }: ViewProps) {
  const { t } = useTranslation(["credits", "profile"]);
  const { openSettings } = useSettingsNav();
  const pools = useCreditPools();
  const { plan, catalogue, orders, plans } = usePlans({ onBuy }, pools);
  useSettingsPageHeader(t("profile:nav.credits"));
  const again = () => void Promise.all([pools.reload(), plan.reload()]);
  const isStale = (pools.failed && pools.data) || (plan.failed && plan.data !== undefined);
  return (
    <SubViewLayout>
      <SettingsHeaderActions>
        <Button variant="outline" size="sm" onClick={() => openSettings("credits", { creditsView: "booster" })}>
          <Plus />
          {t("buy")}
        </Button>
      </SettingsHeaderActions>
      {isStale && (
        <TryAgain
          text={t("stale")}
          busy={pools.loading || plan.loading}
          onRetry={again}
          className="-mb-3 text-warning"
        />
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
      <PlanNotice
        plan={plan}
        onBuy={onBuy}
        onEnd={() => {
          pools.follow();
          plan.follow();
        }}
      />
      {orders}
      <UsageHistoryContent />
      {plans}
    </SubViewLayout>
  );
}
