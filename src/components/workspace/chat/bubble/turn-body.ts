import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isShown } from "#src/utils/chat/timeline/body.ts";
import { cleanTimelineText } from "#src/utils/chat-text/clean-timeline-text.ts";

/** Whether the message's own text has to be shown, because none of its steps does. */
export const hasHostBody = ({ activities = [] }: Message): boolean =>
  !activities.some((row) => row.kind === "text" && isShown(row) && (row.canonicalOmitted || row.text.trim() !== ""));

/** What a copy of the answer holds: the last thing that the agent said, without the way there. */
export function answerText(message: Message): string {
  const last = (message.activities ?? []).findLast(
    (row) => row.kind === "text" && isShown(row) && cleanTimelineText(row.text || message.content).trim() !== "",
  );
  return (last?.kind === "text" && last.text) || message.content || message.streamingContent || "";
}
