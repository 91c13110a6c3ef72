import type { ReactNode } from "react";
import { foldTurn } from "#src/utils/chat/timeline/views/fold.ts";
import {
  type ItemRow,
  isReplyRow,
  isTimelineItemRow,
  timelineBlocks,
  type TimelineModel,
  type TimelineRow,
} from "#src/utils/chat/timeline/views/rows.ts";
import { groupAdjacentTools } from "#src/utils/chat/timeline/views/tool-groups.ts";
import type { WorkingFeedback } from "#src/utils/chat/timeline/views/working.ts";
import { FoldPresence } from "../motion/fold.tsx";
import { ContextCompactionCard } from "./compaction-card.tsx";
import { ReasoningItemRow } from "./reasoning-row.tsx";
import { StepIcon, StepRow } from "./step-row.tsx";
import { BreathingDot, SubagentItemRow } from "./subagent-row.tsx";
import { TurnContext, type TurnSurroundings } from "./surroundings.ts";
import { TextItemBlock } from "./text-item.tsx";
import { ToolGroupRow } from "./tool-group.tsx";
import { SingleToolRow } from "./tool-row.tsx";

type ItemTimelineProps = {
  model: TimelineModel;
  /** Shows all steps, not only what stays of the turn. */
  expanded: boolean;
  /** The message's own text. */
  hostText?: string | undefined;
  /** Where the turn shows that it is at work. */
  feedback?: WorkingFeedback | undefined;
  /** Keep it the same object while nothing in it changes. */
  turn: TurnSurroundings;
};

/** What an agent did and said in one turn. Steps fold away in blocks, and no row ever changes its place. */
export function ItemTimeline({ model: { rows, activities }, expanded, hostText, feedback, turn }: ItemTimelineProps) {
  const { terminal, renderReply } = turn;
  const stays = new Set(foldTurn(rows, terminal, false, true).rows);

  const drawItem = (row: ItemRow): ReactNode => {
    const activity = activities.get(row.itemId);
    switch (activity?.kind) {
      case "text":
        return (
          <TextItemBlock
            key={row.itemId}
            activity={activity}
            hostText={activity.canonicalOmitted ? hostText : undefined}
          />
        );
      case "thinking":
        return <ReasoningItemRow key={row.itemId} activity={activity} />;
      case "subagent":
        return <SubagentItemRow key={row.itemId} activity={activity} />;
      case "tool":
        return <SingleToolRow key={row.itemId} item={activity} />;
      default:
        return null;
    }
  };
  const drawSteps = (steps: readonly ItemRow[]): ReactNode => {
    const last = steps.at(-1);
    const remaining = steps.filter((row) => stays.has(row));
    return [
      <FoldPresence key={`steps:${steps[0]?.itemId}`} open={expanded} level="steps">
        <div className="py-1">
          {groupAdjacentTools(steps).map((row) =>
            "items" in row ? (
              <ToolGroupRow key={row.items[0]?.itemId} group={row} activities={activities} />
            ) : (
              drawItem(row as ItemRow)
            ),
          )}
          {feedback?.kind === "tool-next" && feedback.itemId === last?.itemId && <NextStep />}
        </div>
      </FoldPresence>,
      ...(expanded ? [] : remaining.map(drawItem)),
    ];
  };
  const drawRow = (row: TimelineRow): ReactNode => {
    if (isReplyRow(row)) return <div key={row.itemId}>{renderReply?.(row.message)}</div>;
    if (!isTimelineItemRow(row)) {
      // Nobody has said how it went, and nothing of a turn that is over goes on.
      const isLeftOpen = terminal && row.activity.status === "running";
      return isLeftOpen ? null : <ContextCompactionCard key={row.key} {...row.activity} />;
    }
    // The message's own text is drawn below its steps.
    if (!activities.has(row.itemId)) return null;
    return (
      <FoldPresence key={row.itemId} open={expanded || stays.has(row)} level="text">
        {drawItem(row)}
      </FoldPresence>
    );
  };

  return (
    <TurnContext value={turn}>
      <div className="py-1">
        {timelineBlocks(rows).map((block) => ("steps" in block ? drawSteps(block.steps) : drawRow(block.row)))}
      </div>
    </TurnContext>
  );
}

/** The agent is deciding what comes next, in the place where that will stand. */
const NextStep = () => (
  <StepRow>
    <StepIcon>
      <BreathingDot />
    </StepIcon>
  </StepRow>
);
