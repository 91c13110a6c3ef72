import { isShown } from "../body.ts";
import type {
  AppActivity,
  CompactionActivity,
  Message,
  SubagentActivity,
  TextActivity,
  ThinkingActivity,
  ToolActivity,
  ToolRecord,
} from "../records.ts";
import { timelineStatusRank } from "../status-rank.ts";
import { steerActivityOwnsUser } from "../steers.ts";

/** What an agent did, as rows that can be drawn. Everything else of a turn shows somewhere else. */
export type StepActivity = TextActivity | ThinkingActivity | ToolActivity | SubagentActivity;

export type ToolRow = {
  itemId: string;
  kind: "tool";
  status: string;
  name: string;
  source?: ToolRecord["source"];
  display?: ToolRecord["displayResult"];
};
export type ItemRow = ToolRow | { itemId: string; kind: "text" | "thinking" | "subagent"; status: string | undefined };
/** Something that the user said while the turn ran. */
export type ReplyRow = { itemId: string; kind: "user-reply"; message: Message };
/** Holds a place in the turn, but is no step. */
export type MarkerRow = { type: "context.compaction"; key: string; activity: CompactionActivity };
export type TimelineRow = ItemRow | ReplyRow | MarkerRow;

export type TimelineModel = { rows: readonly TimelineRow[]; activities: ReadonlyMap<string, StepActivity> };

/** Stands for the text of a message that its steps don't carry. */
const HOST_BODY: ItemRow = { itemId: "host-content", kind: "text", status: undefined };

export const isReplyRow = (row: TimelineRow): row is ReplyRow => "kind" in row && row.kind === "user-reply";
export const isTimelineItemRow = (row: TimelineRow): row is ItemRow => "itemId" in row && !isReplyRow(row);

type Options = {
  /** The message's own text belongs to the turn, too. */
  hostBody: boolean;
  /** The user's messages that stand inside this one. */
  replies?: readonly Message[] | undefined;
  /** The user has stopped the turn. */
  stopped?: boolean | undefined;
};

export function timelineRowsView(
  { hostBody, replies = [], stopped = false }: Options,
  steps: readonly AppActivity[] = [],
): TimelineModel {
  const rows: TimelineRow[] = [];
  const activities = new Map<string, StepActivity>();
  const waiting = new Set(replies);
  const place = (belongs: (message: Message) => boolean) => {
    for (const message of waiting) {
      if (!belongs(message)) continue;
      waiting.delete(message);
      rows.push({ itemId: message.id, kind: "user-reply", message });
    }
  };
  for (const step of steps) {
    const activity = stopped ? asStopped(step) : step;
    if (activity.kind === "steer") place((message) => steerActivityOwnsUser(activity, message));
    if (!isShown(activity)) continue;
    if (activity.kind === "context_compaction") rows.push({ type: "context.compaction", key: activity.id, activity });
    const row = itemRowOf(activity);
    if (!row) continue;
    rows.push(row);
    activities.set(row.itemId, activity as StepActivity);
    place((message) => questionOf(message) === row.itemId);
  }
  place(() => true);
  if (hostBody) rows.push(HOST_BODY);
  return { rows, activities };
}

/**
 * A call that ran when the user stopped the turn counts as failed on the device, but has nothing to say of it. A helper
 * that was at work then stays so in its records.
 */
function asStopped(activity: AppActivity): AppActivity {
  if (activity.kind === "subagent" && timelineStatusRank(activity.status) < 2)
    return { ...activity, status: "aborted" };
  if (activity.kind !== "tool" || activity.tool.status !== "error") return activity;
  const { output, detail, displayResult, errorCode, connectorError } = activity.tool;
  const isSilent = !output && !detail && !displayResult && !errorCode && connectorError === undefined;
  return isSilent ? { ...activity, tool: { ...activity.tool, status: "aborted" } } : activity;
}

/** The step that the message answers. */
export const questionOf = ({ replyToItemId, outboundIntent }: Message): string | undefined =>
  replyToItemId ?? (outboundIntent?.kind === "answer" ? outboundIntent.questionItemId : undefined);

/** Questions are only numbered within their turn. */
export const turnOfReply = ({ turnId, outboundIntent }: Message): string | undefined =>
  turnId ?? (outboundIntent?.kind === "answer" ? outboundIntent.turnId : undefined);

/** The name by which live and stored copies of a step are the same row. */
export const itemIdOf = ({ itemId, id }: AppActivity): string => itemId ?? id;

function itemRowOf(activity: AppActivity): ItemRow | undefined {
  const itemId = itemIdOf(activity);
  switch (activity.kind) {
    case "tool": {
      const { name, status, source, displayResult: display } = activity.tool;
      return { itemId, kind: "tool", status, name, ...(source && { source }), ...(display && { display }) };
    }
    case "text":
    case "thinking":
    case "subagent":
      return { itemId, kind: activity.kind, status: activity.status };
    default:
      return undefined;
  }
}

/** Whether the text shows. One whose words the message keeps is drawn in its place, unless the message's own is. */
export const textItemRendersBody = ({ text, canonicalOmitted }: TextActivity, hostBody: boolean): boolean =>
  canonicalOmitted && text === "" ? !hostBody : text.trim() !== "";

export function timelineRowRenders(
  row: TimelineRow,
  activities: ReadonlyMap<string, StepActivity>,
  hostBody: boolean,
): boolean {
  if (!isTimelineItemRow(row)) return true;
  if (row === HOST_BODY) return hostBody;
  const activity = activities.get(row.itemId);
  return activity?.kind === "text" ? textItemRendersBody(activity, hostBody) : activity !== undefined;
}

/** Steps that follow each other, or a single row that stands on its own between them. */
export type TimelineBlock = { steps: readonly ItemRow[] } | { row: TimelineRow };

/** The rows in blocks whose borders stay where they are while the turn grows. */
export function timelineBlocks(rows: readonly TimelineRow[]): TimelineBlock[] {
  const blocks: TimelineBlock[] = [];
  let steps: ItemRow[] = [];
  for (const row of rows) {
    if (isTimelineItemRow(row) && row.kind !== "text") {
      if (!steps.length) blocks.push({ steps });
      steps.push(row);
      continue;
    }
    blocks.push({ row });
    steps = [];
  }
  return blocks;
}
