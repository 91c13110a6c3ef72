import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { creditsViewToBuy } from "#src/hooks/credits/view-to-buy.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { CreditScene } from "#src/services/tracking/index.ts";
import { CreditGateCard } from "./credit-gate-card.tsx";

type OutOfCreditsProps = { scene: CreditScene; exposureKey: string; onRetry: () => Promise<void> };

/** Work outside the chat ended for want of credits: it can be done again once there are new ones. */
export function OutOfCredits(work: OutOfCreditsProps) {
  const { t } = useTranslation(["chat", "notice"]);
  const { openSettings } = useSettingsNav();
  return (
    <CreditGateCard
      {...work}
      recovery={{
        reason: t("chat:providerError.user_credits_insufficient"),
        cta: { kind: "top_up", label: t("notice:errorRecovery.cta.top_up") },
      }}
      onAction={() => openSettings("credits", { creditsView: creditsViewToBuy() })}
    />
  );
}
