import { isItemId, isSequence } from "#shared/chat-protocol.ts";
import { list, mapped, oneOf, or, record, text } from "#shared/readers.ts";
import type { TodoItem, ToolRecord } from "../timeline/records.ts";

/** Fields that live frames and stored rows of a turn's items have in common. */
const MAX_TODO_ITEMS = 500;

export const validItemId = isItemId;
export const validItemIndex = isSequence;
export const validItemVersion = isSequence;

const todoItem = record({
  id: or(
    mapped(text(512), (id) => id || undefined),
    "",
  ),
  content: text(),
  status: or(oneOf("pending", "in_progress", "completed", "cancelled"), "pending" as const),
});
const todoItems = list(todoItem, MAX_TODO_ITEMS);

export function todoItemsFromWire(value: unknown): TodoItem[] {
  return (todoItems(value) ?? []).map((item, at) => (item.id ? item : { ...item, id: `todo-${at + 1}` }));
}

const SUBAGENT_EVENTS: Readonly<Record<string, string>> = {
  start: "running",
  started: "running",
  progress: "running",
  complete: "completed",
  finished: "completed",
};

/** The state of a sub-agent, also where only an event is told. Words that aren't known stay. */
export function normalizeSubagentStatus(word: unknown): string | undefined {
  if (typeof word !== "string") return undefined;
  const status = word.trim().toLowerCase().slice(0, 40);
  return (Object.hasOwn(SUBAGENT_EVENTS, status) ? SUBAGENT_EVENTS[status] : status) || undefined;
}

export function compactionStatus(state: unknown): "running" | "done" | "error" | undefined {
  if (state === "succeeded" || state === "done") return "done";
  if (state === "failed" || state === "error") return "error";
  return state === "started" || state === "start" || state === "running" ? "running" : undefined;
}

/** Not every device says whether a call went well. Then what it says of its result tells. */
export const statusOfResult = (result: Pick<ToolRecord, "errorCode" | "connectorError" | "displayResult">) =>
  result.errorCode !== undefined ||
  result.connectorError !== undefined ||
  result.displayResult?.content_type === "error"
    ? "error"
    : "success";

/** Text that isn't empty. */
export const someText = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined;
