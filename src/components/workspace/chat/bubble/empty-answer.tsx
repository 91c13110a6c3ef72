import { useTranslation } from "#src/i18n/chat.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import {
  isTimelineItemRow,
  timelineRowRenders,
  type TimelineModel,
  type TimelineRow,
} from "#src/utils/chat/timeline/views/rows.ts";
import { extractThinkBlock } from "#src/utils/chat-text/think-block.ts";
import { producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";
import { isAttachmentHidden } from "../attachments/dismissal.ts";
import { rendersAttachmentInSlot } from "../attachments/registry.ts";
import { hasUnreadCard, withoutUnreadCards } from "../cards/card-data.ts";
import { ErrorRecoveryCard } from "../cards/error-recovery-card.tsx";
import { messageHasPublicTurnSurface } from "./turn-status/turn-surface.ts";
import { hasHostBody } from "./turn-body.ts";
import { useAnswerAgain } from "./use-answer-again.ts";

/** Some agents think aloud within their answer; of such a step nothing is drawn. */
const isOnlyThought = (text: string): boolean => {
  const { thinking, body } = extractThinkBlock(text);
  return thinking !== "" && !body.trim();
};

/** Whether there is a card to see, or was until the user put it away. */
const hasCard = ({ chatAttachments = [] }: Message, convId: string): boolean =>
  producedFilesView(chatAttachments).length > 0 ||
  chatAttachments.some((card) => isAttachmentHidden(card, convId) || rendersAttachmentInSlot(card, false, convId));

/** Whether an ended turn has left nothing at all to see. */
export function isEmptyAnswer(message: Message, { rows, activities }: TimelineModel, convId: string): boolean {
  const { content } = message;
  const isSeen = (row: TimelineRow) => {
    const activity = isTimelineItemRow(row) ? activities.get(row.itemId) : undefined;
    if (activity?.kind === "text" && isOnlyThought(activity.text || content)) return false;
    return timelineRowRenders(row, activities, false);
  };
  if (message.activitiesTruncated || rows.some(isSeen) || hasUnreadCard(message)) return false;
  const isSaidInStep = !hasHostBody(message) && isOnlyThought(content);
  const seen = { ...withoutUnreadCards(message), activities: [], ...(isSaidInStep && { content: "" }) };
  return !messageHasPublicTurnSurface(hasCard(message, convId) ? seen : { ...seen, chatAttachments: [] });
}

/** Whoever has asked something isn't left before a blank space. */
export function EmptyAnswer({ message }: { message: Message }) {
  const { t } = useTranslation("chat");
  const answerAgain = useAnswerAgain(message);
  if (!answerAgain) return null;
  return (
    <div className="-mx-(--column-inset) py-2">
      <ErrorRecoveryCard recovery={{ reason: t("providerError.empty_response") }} onRetry={() => void answerAgain()} />
    </div>
  );
}
