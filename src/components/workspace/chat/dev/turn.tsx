import { ChevronRight } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { formatDuration, turnDurationView } from "#src/utils/chat/timeline/views/duration.ts";
import { timelineRowsView } from "#src/utils/chat/timeline/views/rows.ts";
import { workingFeedbackView } from "#src/utils/chat/timeline/views/working.ts";
import { ChatShimmerText } from "../motion/shimmer.tsx";
import { useInSight } from "../motion/use-in-sight.ts";
import { ItemTimeline } from "../timeline/item-timeline.tsx";

/** A turn as it stands in a conversation. Its steps are open while it runs, unless the user wants it otherwise. */
export function Turn({ message, now }: { message: Message; now: number }) {
  const { t } = useTranslation("chat");
  const [choice, setChoice] = useState<boolean>();
  const terminal = isTerminal(message);
  const expanded = choice ?? !terminal;
  const heading = useRef<HTMLButtonElement>(null);
  const isAtWork = useInSight(heading, !terminal);
  const { id: messageId, turnId = "", turnStartedAt: startedAt, turnFinishedAt: finishedAt } = message;
  const model = timelineRowsView({ hostBody: false }, message.activities);
  const feedback = terminal ? undefined : workingFeedbackView("rows", model, false);
  const turn = useMemo(
    () => ({
      terminal,
      messageId,
      turnKey: turnId,
      turnId,
      sessionId: "s",
      agentId: "main",
      softReveal: { scope: turnId, active: !terminal },
      renderReply: ({ content }: Message) => (
        <p className="ml-auto w-fit max-w-130 rounded-bubble rounded-br-control bg-said px-4 py-2 text-body">
          {content}
        </p>
      ),
    }),
    [terminal, messageId, turnId],
  );
  const { phase, ms } = turnDurationView({ terminal, startedAt, finishedAt }, now);
  return (
    <article className="px-4">
      <button
        ref={heading}
        type="button"
        aria-expanded={expanded}
        className="flex h-9.5 w-full items-center gap-2.5 border-b border-line text-small font-medium text-secondary"
        onClick={() => setChoice(!expanded)}
      >
        <Mark state={isAtWork ? "working" : "rest"} />
        <ChatShimmerText active={feedback?.kind === "turn-head"} className="tabular-nums">
          {`${t(`activity.${phase}`)} ${ms === undefined ? "" : formatDuration(ms)}`}
        </ChatShimmerText>
        <ChevronRight aria-hidden className={cn("size-3.5 text-rest transition-transform", expanded && "rotate-90")} />
      </button>
      <ItemTimeline model={model} expanded={expanded} hostText={message.content} feedback={feedback} turn={turn} />
    </article>
  );
}
