import { useTranslation } from "#src/i18n/index.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { timelineRowRenders, type TimelineModel } from "#src/stores/chat/timeline/views/rows.ts";
import { ErrorRecoveryCard } from "../cards/error-recovery-card.tsx";
import { messageHasPublicTurnSurface } from "./turn-status/turn-surface.ts";
import { useAnswerAgain } from "./use-answer-again.ts";

/** Whether an ended turn has left nothing at all to see. */
export const isEmptyAnswer = (message: Message, { rows, activities }: TimelineModel): boolean =>
  !message.activitiesTruncated &&
  !rows.some((row) => timelineRowRenders(row, activities, false)) &&
  !messageHasPublicTurnSurface({ ...message, activities: [] });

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
