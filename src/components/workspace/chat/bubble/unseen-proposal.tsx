import { CONNECTOR_SETUP_DRAFT_FENCE } from "#shared/chat-wire.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { cleanTimelineText } from "#src/utils/chat-text/clean-timeline-text.ts";

/** Blocks of a reply that no card shows so far. One that gets its card leaves this list. */
const WITHOUT_CARD = [CONNECTOR_SETUP_DRAFT_FENCE];

/** Whether a reply holds nothing but a proposal that there is no card for. */
export const isUnseenProposal = (text: string): boolean =>
  WITHOUT_CARD.some((fence) => text.includes(`\`\`\`${fence}`)) && cleanTimelineText(text).trim() === "";

/** Whoever has asked something isn't left before a blank space. */
export function UnseenProposal() {
  const { t } = useTranslation("chat");
  return <p className="px-(--column-inset) text-small text-secondary">{t("bubble.unseenProposal")}</p>;
}
