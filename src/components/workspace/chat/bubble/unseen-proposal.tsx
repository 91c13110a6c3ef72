import { CONNECTOR_SETUP_DRAFT_FENCE } from "#shared/chat-wire.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { parseConnectorSetupDraft } from "#src/utils/chat-text/connector-setup-draft.ts";
import { enrollmentIntents } from "#src/utils/chat-text/enrollment-intents.ts";
import { proposedTasks } from "#src/utils/chat-text/cron-proposals.ts";

/** Whether a reply proposes something that no card can show, since it can't be read. */
export const hasUnseenProposal = (text: string): boolean =>
  proposedTasks(text).isIncomplete ||
  enrollmentIntents(text).isIncomplete ||
  (text.includes(`\`\`\`${CONNECTOR_SETUP_DRAFT_FENCE}`) && !parseConnectorSetupDraft(text));

/** Whoever has asked something isn't left before a blank space. */
export function UnseenProposal() {
  const { t } = useTranslation("chat");
  return <p className="px-(--column-inset) text-small text-secondary">{t("bubble.unseenProposal")}</p>;
}
