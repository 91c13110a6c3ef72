import { ChevronRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { formatDuration, type TurnClock, turnDurationView } from "#src/utils/chat/timeline/views/duration.ts";
import { ChatShimmerText } from "../motion/shimmer.tsx";
import { ticksSoFar, useChatTicker } from "../motion/ticker.ts";

const TICKS_PER_DOT = 9;

/** The text with one, two and three dots in turn. */
export function DynamicWorkingLabel({ label }: { label: string }) {
  const [first] = useState(ticksSoFar);
  const dots = useChatTicker(({ ticks }) => 1 + (Math.floor((ticks - first) / TICKS_PER_DOT) % 3));
  return <WorkingLabel label={label} dots={dots} />;
}

const WorkingLabel = ({ label, dots }: { label: string; dots: number }) => (
  <span role="img" aria-label={`${label}...`} className="inline-flex">
    <ChatShimmerText active aria-hidden data-chat-working-label="">
      {label}
    </ChatShimmerText>
    <span aria-hidden data-chat-working-dots="" className="w-[1.5em] text-left">
      {".".repeat(dots)}
    </span>
  </span>
);

/** How long the turn worked, or has worked so far. */
function WorkedDuration({ clock }: { clock: TurnClock }) {
  if (!clock.terminal && !clock.finishedAt && clock.startedAt) return <LiveWorkedDuration clock={clock} />;
  return <Duration ms={turnDurationView(clock, 0).ms} />;
}

function LiveWorkedDuration({ clock }: { clock: TurnClock }) {
  // Whole seconds are all that shows.
  const seconds = useChatTicker(({ now }) => Math.round((turnDurationView(clock, now).ms ?? 0) / 1000));
  return <Duration ms={seconds * 1000} />;
}

const Duration = ({ ms }: { ms: number | undefined }) =>
  ms === undefined ? null : (
    <span data-chat-worked-duration="" className="tabular-nums">
      {formatDuration(ms)}
    </span>
  );

type WorkLineProps = {
  clock: TurnClock;
  phase: "working" | "worked";
  /** The user has ended it. */
  isStopped: boolean;
  /** The agent has work to do, rather than a question to the user. */
  isWorking: boolean;
  /** The light passes over this line, and over nothing else of the turn. */
  isLit: boolean;
  /** Undefined when there is nothing to unfold. */
  fold?: { expanded: boolean; controls: string; onToggle: () => void } | undefined;
  marker?: ReactNode;
};

/** Heads a turn: that it is at work, or how long it took. */
export function WorkLine({ clock, phase, isStopped, isWorking, isLit, fold, marker }: WorkLineProps) {
  const { t } = useTranslation("chat");
  // Of a turn that was cut off nobody knows how long it took, and "0s" says nothing.
  const { terminal } = clock;
  const isTimed = terminal && (turnDurationView(clock, 0).ms ?? 0) >= 500;
  const untimed = isStopped ? "status.aborted" : "activity.worked";
  const timed = isStopped ? "activity.stoppedAfter" : "activity.elapsed";
  const content = (
    <>
      {marker}
      <Mark state={isWorking ? "working" : "rest"} />
      {phase === "working" ? (
        <DynamicWorkingLabel label={t("session.working")} />
      ) : (
        <span className="inline-flex gap-1">
          <ChatShimmerText active={isLit}>{t(isTimed ? timed : untimed)}</ChatShimmerText>
          {(isTimed || !terminal) && <WorkedDuration clock={clock} />}
        </span>
      )}
    </>
  );
  const data = { "data-chat-working-indicator": "", "data-chat-work-phase": phase };
  const look = cn(
    "flex h-9.5 w-full items-center gap-2.5 text-small font-medium text-secondary",
    phase === "worked" && "border-b border-line",
  );
  if (!fold)
    return (
      <div {...data} className={look}>
        {content}
      </div>
    );
  return (
    <button
      type="button"
      {...data}
      aria-expanded={fold.expanded}
      aria-controls={fold.controls}
      className={cn(
        look,
        "cursor-pointer hover:text-primary focus-visible:rounded-control focus-visible:outline-offset-4",
      )}
      onClick={fold.onToggle}
    >
      {content}
      <ChevronRight
        aria-hidden
        strokeWidth={1.75}
        className={cn("size-3.5 text-rest transition-transform", fold.expanded && "rotate-90")}
      />
    </button>
  );
}
