import { timelineStatusRank } from "../status-rank.ts";
import { isTimelineItemRow, type ItemRow, timelineRowRenders, type TimelineModel } from "./rows.ts";

/** Where a message shows that its turn is still at work. There is only ever one such place. */
export type WorkingFeedback =
  | { kind: "none" | "initial" | "item" | "turn-head" }
  /** Right behind this tool, while the agent decides what to do next. */
  | { kind: "tool-next"; itemId: string };

/** Whether the row itself says that its turn is at work: a thought that grows, or a sub-agent. */
export const itemWorkingView = ({ kind, status }: ItemRow, live: boolean): boolean =>
  live && (kind === "thinking" || kind === "subagent") && timelineStatusRank(status) === 1;

export function workingFeedbackView(
  indicator: string,
  { rows, activities }: TimelineModel,
  hostBody: boolean,
  followingContent = false,
): WorkingFeedback {
  if (indicator === "none") return { kind: "none" };
  if (indicator === "logo") return { kind: "initial" };
  const visible = rows.filter((row) => timelineRowRenders(row, activities, hostBody));
  const items = visible.filter(isTimelineItemRow);
  if (items.some((row) => itemWorkingView(row, true))) return { kind: "item" };
  const runs = items.some(({ kind, status }) => kind === "tool" && timelineStatusRank(status) < 2);
  const last = visible.at(-1);
  const hasSucceeded = last && isTimelineItemRow(last) && last.kind === "tool" && timelineStatusRank(last.status) === 2;
  return hasSucceeded && !runs && !followingContent
    ? { kind: "tool-next", itemId: last.itemId }
    : { kind: "turn-head" };
}
