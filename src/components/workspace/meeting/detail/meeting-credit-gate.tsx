import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { CreditGateCard } from "#src/components/workspace/chat/cards/credit-gate-card.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { processAgain } from "#src/stores/meetings/list/changes.ts";

/** A recording ran out of credits: it can be transcribed once there are new ones. */
export function MeetingCreditGate({ meetingId }: { meetingId: string }) {
  const { t } = useTranslation(["chat", "notice"]);
  const { openSettings } = useSettingsNav();
  return (
    <CreditGateCard
      scene="transcription"
      exposureKey={meetingId}
      recovery={{
        reason: t("chat:providerError.user_credits_insufficient"),
        cta: { kind: "top_up", label: t("notice:errorRecovery.cta.top_up") },
      }}
      onAction={() => openSettings("credits", { creditsView: "subscribe" })}
      onRetry={async () => {
        await processAgain(meetingId);
      }}
    />
  );
}
