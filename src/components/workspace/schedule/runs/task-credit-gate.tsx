import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { CreditGateCard } from "#src/components/workspace/chat/cards/credit-gate-card.tsx";
import { creditsViewToBuy } from "#src/hooks/credits/view-to-buy.ts";
import { useTranslation } from "#src/i18n/chat.ts";

/** A run ended for want of credits: it can be made again once there are new ones. */
export function TaskCreditGate({ runKey, onRetry }: { runKey: string; onRetry: () => Promise<void> }) {
  const { t } = useTranslation(["chat", "notice"]);
  const { openSettings } = useSettingsNav();
  return (
    <CreditGateCard
      scene="scheduled_task"
      exposureKey={runKey}
      recovery={{
        reason: t("chat:providerError.user_credits_insufficient"),
        cta: { kind: "top_up", label: t("notice:errorRecovery.cta.top_up") },
      }}
      onAction={() => openSettings("credits", { creditsView: creditsViewToBuy() })}
      onRetry={onRetry}
    />
  );
}
