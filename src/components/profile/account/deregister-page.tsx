import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useCreditPlan } from "#src/hooks/credits/use-credit-plan.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { renewsByItself } from "#src/services/billing/lifecycle.ts";
import { accountDeletion } from "#src/stores/account-security/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { Proof } from "./change/proof.tsx";
import { Step, StepProblem } from "./change/step.tsx";
import { useChange } from "./change/use-change.ts";
import { OpenOrder, RentsThatEnd, useOpenOrders } from "./paid-for.tsx";

/** What the cloud would refuse the deletion for, and what would be paid for nobody, before the user has proven anything. */
function InTheWay() {
  const { t } = useTranslation(["profile", "common"]);
  const { gotoSection } = useSettingsNav();
  const hasDevices = useRelayStore(({ devices }) => devices.length > 0);
  const plan = useCreditPlan().data;
  // One that ends by itself costs nothing more.
  const hasPlan = plan ? renewsByItself(plan) : false;
  const { value: orders = [], hasFailed, retry } = useOpenOrders();
  if (!hasDevices && !hasPlan && !orders.length && !hasFailed) return null;
  return (
    <InfoPanel title={t("account.deregister.inTheWay")}>
      {hasDevices && (
        <ProfileSettingRow
          label={t("identifier.errors.blockedByDevices")}
          actionLabel={t("account.deregister.devices")}
          onAction={() => gotoSection("devices")}
        />
      )}
      {hasPlan && (
        <ProfileSettingRow
          label={t("identifier.errors.blockedByPlan")}
          actionLabel={t("account.deregister.credits")}
          onAction={() => gotoSection("credits", { creditsView: "manage" })}
        />
      )}
      {hasFailed && (
        <ProfileSettingRow
          label={t("account.deregister.ordersUnread")}
          actionLabel={t("common:retry")}
          onAction={retry}
        />
      )}
      {orders.map((order) => (
        <OpenOrder key={`${order.kind} ${order.id}`} order={order} />
      ))}
    </InfoPanel>
  );
}

/** Leaves for good. */
export function AccountDeregisterPage() {
  const { t } = useTranslation("profile");
  const { gotoSection } = useSettingsNav();
  const confirm = useConfirm();
  const [change, state] = useChange(accountDeletion);
  const { step, busy, problem } = state;
  const isReady = step === "confirm" || step === "done";
  const remove = async () => {
    const isSure = await confirm({
      title: t("account.deregister.confirmTitle"),
      description: t("account.deregister.confirmText"),
      confirmLabel: t("account.deregister.action"),
      cancelLabel: t("account.deregister.keep"),
      tone: "destructive",
    });
    if (isSure) await change.apply();
  };
  const wayOut =
    problem?.what === "blockedByDevices" ? "devices" : problem?.what === "blockedByPlan" ? "credits" : undefined;
  return (
    <SubViewLayout>
      <p className="text-small text-secondary">{t("account.deregister.text")}</p>
      {desktop()?.portableMemory && <p className="text-small text-secondary">{t("account.deregister.notes")}</p>}
      <InTheWay />
      <RentsThatEnd />
      {isReady ? (
        <Step
          title={t("account.deregister.ready")}
          actions={
            <>
              <Button variant="destructive" busy={busy || step === "done"} onClick={() => void remove()}>
                {t("account.deregister.action")}
              </Button>
              {wayOut && (
                <Button variant="outline" onClick={() => gotoSection(wayOut)}>
                  {t(`account.deregister.${wayOut}`)}
                </Button>
              )}
            </>
          }
        >
          <StepProblem>{problem && t(`identifier.errors.${problem.what}`)}</StepProblem>
        </Step>
      ) : (
        <Proof change={change} state={state} />
      )}
    </SubViewLayout>
  );
}
