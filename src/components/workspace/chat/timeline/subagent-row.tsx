import { Workflow } from "lucide-react";
import { memo, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { SubagentActivity } from "#src/utils/chat/timeline/records.ts";
import { humanizeDelegationGoal } from "#src/utils/chat-text/delegation-goal.ts";
import { useInSight } from "../motion/use-in-sight.ts";
import { StepIcon, StepRow } from "./step-row.tsx";
import { useTurn } from "./surroundings.ts";
import { toolStateOf } from "./tool-texts.ts";

/** A task that the agent has given to another one. */
export const SubagentItemRow = memo(({ activity }: { activity: SubagentActivity }) => {
  const { t } = useTranslation("chat");
  const { terminal } = useTurn();
  const { status, preview } = activity;
  const goal = activity.goal?.trim() && humanizeDelegationGoal(activity.goal);
  const state = toolStateOf(status ?? "", terminal);
  const runs = state === "running";
  const isUnfinished = state === "failed" || state === "stopped";
  const ending = t(
    isUnfinished ? "activity.subagentFailed" : runs ? "activity.subagentRunning" : "activity.subagentDone",
  );
  const told = [goal || ending, preview?.trim()].filter(Boolean).join(" · ");
  return (
    <div data-timeline-item="subagent" data-subagent-status={status}>
      <StepRow failed={state === "failed"}>
        <StepIcon>{runs ? <BreathingDot /> : <Workflow />}</StepIcon>
        <span className="truncate" title={told}>
          {told}
        </span>
        {goal && <span className={isUnfinished ? "shrink-0 text-caption" : "sr-only"}>{ending}</span>}
      </StepRow>
    </div>
  );
});

/** The lamp of somebody who is at work. */
export function BreathingDot() {
  const dot = useRef<HTMLSpanElement>(null);
  const isSeen = useInSight(dot, true);
  return <span ref={dot} className={cn("size-1.5 rounded-[1.5px] bg-lamp", isSeen && "chat-breathing")} />;
}
