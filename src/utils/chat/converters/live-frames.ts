import type { LiveBatch } from "../timeline/batches.ts";
import type {
  AppActivity,
  CompactionActivity,
  SubagentActivity,
  TextActivity,
  ThinkingActivity,
  TodoActivity,
  TodoItem,
  ToolActivity,
} from "../timeline/records.ts";
import { endOf } from "../timeline/live-rows.ts";
import { activityIdentity } from "../timeline/row-identity.ts";
import { displayArguments, liveToolSource } from "./tool-display.ts";
import {
  normalizeSubagentStatus,
  someText,
  todoItemsFromWire,
  validItemId,
  validItemIndex,
  validItemVersion,
} from "./wire-items.ts";

type Data = Record<string, unknown>;

/** A start frame and the first increment give their row the same id, whichever comes first. */
function identified<Row extends AppActivity>(row: Row): Row {
  return { ...row, id: activityIdentity(row) };
}

const ofTurn = (turnId: string | undefined) => (turnId ? { turnId } : {});

export function itemStartedActivity(data: Data, turnId?: string, startedAt?: number): TextActivity | ThinkingActivity {
  return identified({
    kind: data["kind"] === "reasoning" ? "thinking" : "text",
    id: "",
    ...ofTurn(turnId),
    ...(validItemId(data["item_id"]) && { itemId: data["item_id"] }),
    ...(validItemIndex(data["index"]) && { index: data["index"] }),
    text: "",
    status: "streaming",
    ...(startedAt !== undefined && { startedAt }),
  });
}

export function itemCompletedPatch(data: Data, finishedAt?: number): NonNullable<LiveBatch["completed"]>["patch"] {
  const omitted = data["snapshot_omitted"] === true;
  return {
    ...(typeof data["text"] === "string" && !omitted && { text: data["text"] }),
    ...(finishedAt !== undefined && { finishedAt }),
    canonicalOmitted: omitted && data["canonical"] === true,
  };
}

/** A row when the frame names one; older devices name none and mean the list of the whole reply. */
export function todoFrame(
  data: Data,
  turnId?: string,
): { identified: TodoActivity } | { legacyItems: TodoItem[] } | undefined {
  const { item_id: itemId, index, v } = data;
  const items = todoItemsFromWire(data["todos"]);
  if (validItemId(itemId) && validItemIndex(index) && validItemVersion(v)) {
    return { identified: identified({ kind: "todo", id: "", ...ofTurn(turnId), itemId, index, v, items }) };
  }
  return [itemId, index, v].every((field) => field === undefined || field === null)
    ? { legacyItems: items }
    : undefined;
}

export function subagentFrameActivity(data: Data, turnId?: string): SubagentActivity | undefined {
  const { item_id: itemId, index, v } = data;
  if (!validItemId(itemId) || !validItemIndex(index) || !validItemVersion(v)) return undefined;
  const status = normalizeSubagentStatus(data["status"] ?? data["event"]);
  const [subagentId, goal, preview] = [data["subagent_id"], data["goal"], data["preview"]].map(someText);
  return identified({
    kind: "subagent",
    id: "",
    ...ofTurn(turnId),
    itemId,
    index,
    v,
    ...(status && { status }),
    ...(subagentId && { subagentId }),
    ...(goal && { goal }),
    ...(preview && { preview }),
  });
}

export function toolStartActivity(data: Data, turnId?: string, startedAt?: number): ToolActivity | undefined {
  const callId = someText(data["call_id"]);
  if (!callId) return undefined;
  const args = argumentText(data["arguments"]);
  const label = someText(data["label"]);
  const source = liveToolSource(data["source"]);
  const displayArgs = displayArguments(data["display"]);
  return identified({
    kind: "tool",
    id: callId,
    callId,
    ...ofTurn(turnId),
    ...(validItemId(data["item_id"]) && { itemId: data["item_id"] }),
    ...(validItemIndex(data["index"]) && { index: data["index"] }),
    tool: {
      name: someText(data["name"]) ?? "",
      status: "running",
      ...(args !== undefined && { args }),
      ...(startedAt !== undefined && { startedAt }),
      ...(label && { label }),
      ...(source && { source }),
      ...(displayArgs && { displayArgs }),
    },
  });
}

export function argumentText(value: unknown): string | undefined {
  return typeof value === "string" || value === undefined || value === null
    ? (value ?? undefined)
    : JSON.stringify(value);
}

/** A turn has one row for its compaction; the first frame places it. */
export function compactionActivity(
  data: Data,
  status: CompactionActivity["status"],
  previous?: CompactionActivity,
  at?: number,
  turnId?: string,
): CompactionActivity {
  const index = previous?.index ?? (validItemIndex(data["index"]) ? data["index"] : undefined);
  const message = typeof data["message"] === "string" ? data["message"] : previous?.message;
  const startedAt = previous?.startedAt ?? at;
  const finishedAt = status === "running" ? undefined : (previous?.finishedAt ?? at);
  return identified({
    kind: "context_compaction",
    id: "context-compaction",
    ...ofTurn(turnId),
    ...(index !== undefined && { index }),
    status,
    ...(message !== undefined && { message }),
    ...(startedAt !== undefined && { startedAt }),
    ...endOf(startedAt, finishedAt),
  });
}
