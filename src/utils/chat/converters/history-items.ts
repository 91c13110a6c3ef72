import type {
  ActivityStatus,
  AppActivity,
  BodyAuthority,
  CompactionActivity,
  SteerActivity,
  SubagentActivity,
  TextActivity,
  ThinkingActivity,
  TodoActivity,
  ToolActivity,
  ToolRecord,
} from "../timeline/records.ts";
import { historyIdOf, type StoredRow } from "./history-row.ts";
import { historyActivityTiming } from "./history-timing.ts";
import { argumentText } from "./live-frames.ts";
import { steerFields } from "./steer-facts.ts";
import {
  compactionStatus,
  normalizeSubagentStatus,
  someText,
  statusOfResult,
  todoItemsFromWire,
  validItemId,
  validItemIndex,
  validItemVersion,
} from "./wire-items.ts";

/** What every kind of row takes over. */
function common(row: StoredRow) {
  return {
    ...(row.turn_id !== undefined && { turnId: row.turn_id }),
    ...(row.activity_id !== undefined && { activityId: row.activity_id }),
    ...(row.item_id !== undefined && { itemId: row.item_id }),
    ...(row.item_index !== undefined && { index: row.item_index }),
    ...((row.visible === false || row.status === "superseded") && { visible: false }),
    ...(row.created_seq !== undefined && { createdSeq: row.created_seq }),
    ...(row.updated_seq !== undefined && { updatedSeq: row.updated_seq }),
    ...(row.last_fanout_seq !== undefined && { lastFanoutSeq: row.last_fanout_seq }),
    ...historyActivityTiming(row),
  };
}

/** Rows of older devices have no status; what is stored had ended. */
function streamStatus(status: string | undefined): ActivityStatus {
  return status === "streaming" || status === "aborted" || status === "error" ? status : "done";
}

export function historyBodyAuthority(row: StoredRow, source: BodyAuthority["source"]): BodyAuthority {
  return {
    source,
    ...(row.updated_seq !== undefined && { updatedSeq: row.updated_seq }),
    ...(row.last_fanout_seq !== undefined && { lastFanoutSeq: row.last_fanout_seq }),
  };
}

export function thinkingActivityFrom(row: StoredRow, index: number, segment = 0): ThinkingActivity {
  const { turn_id, item_id, kind = "reasoning" } = row;
  const historyId = historyIdOf(row, index);
  return {
    kind: "thinking",
    id: item_id === undefined ? `${historyId}-think-${segment}` : `${turn_id ?? historyId}-${kind}-${item_id}`,
    ...common(row),
    text: row.reasoning ?? "",
    status: streamStatus(row.status),
  };
}

export function textItemActivityFrom(row: StoredRow, index: number): TextActivity | undefined {
  if (row.kind !== "text" || row.item_id === undefined) return undefined;
  return {
    kind: "text",
    id: itemRowId(row, index, "text", row.item_id),
    ...common(row),
    text: row.content ?? "",
    textBodyAuthority: historyBodyAuthority(row, "text"),
    status: streamStatus(row.status),
    ...(row.canonical_omitted && { canonicalOmitted: true }),
  };
}

const itemRowId = (row: StoredRow, index: number, kind: string, itemId: string) =>
  row.turn_id === undefined ? `${historyIdOf(row, index)}-${kind}-${itemId}` : `item:${row.turn_id}:${kind}:${itemId}`;

export function subagentItemActivityFrom(row: StoredRow, index: number): SubagentActivity | undefined {
  const { subagent, kind } = row;
  const itemId = subagent?.["item_id"] ?? row.item_id;
  if (kind !== "subagent" || !subagent || !validItemId(itemId)) return undefined;
  const place = subagent["item_index"] ?? row.item_index;
  const status = normalizeSubagentStatus(someText(subagent["status"]) ?? subagent["event"]);
  const [subagentId, goal, preview] = [subagent["subagent_id"], subagent["goal"], subagent["preview"]].map(someText);
  return {
    kind: "subagent",
    id: itemRowId(row, index, "subagent", itemId),
    ...common(row),
    itemId,
    ...(validItemIndex(place) && { index: place }),
    ...(validItemVersion(subagent["v"]) && { v: subagent["v"] }),
    ...(status && { status }),
    ...(subagentId && { subagentId }),
    ...(goal && { goal }),
    ...(preview && { preview }),
  };
}

export function todoItemActivityFrom(row: StoredRow, index: number): TodoActivity | undefined {
  const { kind, todo_list: list, item_id: itemId } = row;
  if (kind !== "todo_update" || !list) return undefined;
  return {
    kind: "todo",
    id: itemId === undefined ? `${historyIdOf(row, index)}-todo` : itemRowId(row, index, "todo", itemId),
    ...common(row),
    ...(validItemVersion(list["v"]) && { v: list["v"] }),
    items: todoItemsFromWire(list["items"]),
  };
}

export function contextCompactionActivityFrom(row: StoredRow, index: number): CompactionActivity | undefined {
  if (row.role !== "assistant" || row.kind !== "context_compaction") return undefined;
  const status = compactionStatus(row.context_compaction?.["state"]);
  const message = cleanShortText(row.context_compaction?.["message"], 500);
  return (
    status && {
      kind: "context_compaction",
      id: `${historyIdOf(row, index)}-context-compaction`,
      ...common(row),
      status,
      ...(message !== undefined && { message }),
    }
  );
}

/** One line without control characters. */
function cleanShortText(value: unknown, max: number): string | undefined {
  return typeof value === "string"
    ? value
        .replace(/[\s\p{Cc}]+/gu, " ")
        .trim()
        .slice(0, max)
    : undefined;
}

function steerItemActivityFrom(row: StoredRow): SteerActivity | undefined {
  const fields = row.kind === "steer" ? steerFields(row.steer, row.item_index) : undefined;
  const id = fields?.steerId === undefined ? undefined : `steer:${row.turn_id ?? ""}:${fields.steerId}`;
  return fields && id !== undefined
    ? { kind: "steer", ...common(row), ...fields, id, ...(row.status === "superseded" && { status: "superseded" }) }
    : undefined;
}

function toolItemActivityFrom(row: StoredRow, index: number): ToolActivity | undefined {
  if (row.kind !== "tool" && (row.role !== "tool" || row.kind !== undefined)) return undefined;
  const args = argumentText(row.arguments);
  const { call_id: callId, error_code: errorCode, provider, connector_error: connectorError } = row;
  const result = {
    ...(row.display_result && { displayResult: row.display_result }),
    ...(connectorError !== undefined && { connectorError }),
    ...(errorCode && { errorCode }),
  };
  const tool: ToolRecord = {
    name: row.name ?? "",
    status: row.status === undefined || row.status === "done" ? statusOfResult(result) : row.status,
    ...(args !== undefined && { args }),
    ...historyActivityTiming(row),
    ...(row.label !== undefined && { label: row.label }),
    ...(row.source && { source: row.source }),
    ...(row.display_args && { displayArgs: row.display_args }),
    ...(row.content !== undefined && { output: row.content }),
    ...(provider && { provider }),
    ...result,
  };
  // A call has its times with its other facts.
  const { startedAt: _, finishedAt: __, durationMs: ___, ...place } = common(row);
  return { kind: "tool", id: `${historyIdOf(row, index)}-tool`, ...place, ...(callId && { callId }), tool };
}

/** The row of the timeline that a stored item row stands for; undefined for rows that speak for a whole message. */
export function activityFromRow(row: StoredRow, index: number, segment = 0): AppActivity | undefined {
  if (row.kind === "reasoning") return thinkingActivityFrom(row, index, segment);
  return (
    textItemActivityFrom(row, index) ??
    toolItemActivityFrom(row, index) ??
    subagentItemActivityFrom(row, index) ??
    todoItemActivityFrom(row, index) ??
    contextCompactionActivityFrom(row, index) ??
    steerItemActivityFrom(row)
  );
}
