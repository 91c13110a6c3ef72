import { attachmentsFromWireList } from "../timeline/card-from-wire.ts";
import { upsertChatAttachment } from "../timeline/cards.ts";
import { insertRow } from "../timeline/host-rows.ts";
import type { AppActivity, Message, MessageAttachment } from "../timeline/records.ts";
import { todoListOf } from "../timeline/turn-items.ts";
import { delegationSummaryFromWire } from "./delegation.ts";
import { chatErrorPresentationFromHistory } from "./errors/index.ts";
import { creditsFailure, failedReply, tellsOfUsedCredits } from "./history-errors.ts";
import { activityFromRow, historyBodyAuthority, thinkingActivityFrom } from "./history-items.ts";
import type { PlacedRow } from "./history-messages.ts";
import { historyIdOf, isItemRow, type StoredRow } from "./history-row.ts";
import { historyCreatedAt, historyTurnTiming } from "./history-timing.ts";
import { HISTORY_ATTACHMENT_CAP, normalizeHistoryAttachments } from "./stored-parts.ts";
import { someText, todoItemsFromWire } from "./wire-items.ts";

/** One reply out of the rows of its turn: those that speak for the whole turn, and those of its steps. */
export function replyFromRows(rows: readonly PlacedRow[]): Message {
  const told = rows.filter(({ row }) => !isItemRow(row));
  const shown = told.filter(({ row }) => row.visible !== false);
  const speaking = shown.length > 0 ? shown : told;
  // Pieces of text that name no item are the reply only where no row has the whole of it.
  const whole = speaking.filter(({ row }) => row.kind !== "text");
  const owners = whole.some(({ row }) => row.content) ? whole : speaking;
  const [first] = (owners.length > 0 ? owners : rows) as [PlacedRow];
  const id = historyIdOf(first.row, first.index);
  const turnId = rows.find(({ row }) => row.turn_id !== undefined)?.row.turn_id;
  const activities = stepsOf(rows);
  const reply: Message = {
    id,
    role: "agent",
    content: "",
    createdAt: historyCreatedAt(first.row.created_at) ?? "",
    historySources: { messageId: id, rowIds: rows.map(({ row, index }) => historyIdOf(row, index)) },
    ...(turnId !== undefined && { turnId }),
    ...(activities.length > 0 && { activities }),
    agentStatus: rows.some(({ row }) => isItemRow(row) && isUnderWay(row)) ? "streaming" : "done",
  };
  for (const { row } of rows) {
    settleTiming(reply, row);
    if (row.status !== "superseded") applyStructuredCardsFromHistory(reply, row);
    const attachments = accumulateHistoryAttachments(reply.attachments, row.attachments);
    if (attachments) reply.attachments = attachments;
  }
  for (const { row } of owners) speakForTurn(reply, row);
  const diagnostic = activities.find(tellsOfUsedCredits);
  if (diagnostic && !reply.errorRecovery) Object.assign(reply, creditsFailure(reply, diagnostic));
  return reply;
}

const isUnderWay = ({ status }: StoredRow) => status === "streaming" || status === "running";

function stepsOf(rows: readonly PlacedRow[]): AppActivity[] {
  const steps: AppActivity[] = [];
  for (const { row, index } of rows) {
    const isThought = !isItemRow(row) && row.reasoning;
    const step = isThought ? thinkingActivityFrom(row, index, steps.length) : activityFromRow(row, index, steps.length);
    if (step) insertRow(steps, step);
  }
  return steps;
}

/** What the device stated of the turn's end isn't replaced by an estimate of a later row. */
function settleTiming(reply: Message, row: StoredRow): void {
  const { turnFinishedAt, turnFinishedAtSource, ...start } = historyTurnTiming(row);
  Object.assign(reply, start);
  if (turnFinishedAt === undefined) return;
  if (reply.turnFinishedAtSource === "server" && turnFinishedAtSource !== "server") return;
  Object.assign(reply, { turnFinishedAt, turnFinishedAtSource });
}

/** Takes over what a row says of its whole turn. Older devices wrote several such rows for one reply. */
function speakForTurn(reply: Message, row: StoredRow): void {
  const text = row.content ?? "";
  if (text !== "") {
    const isAppended = reply.content !== "";
    reply.content = isAppended ? `${reply.content}\n\n${text}` : text;
    // A body of several segments isn't just what the device last stored.
    reply.historyBodyAuthority = isAppended ? { source: "legacy" } : historyBodyAuthority(row, "owner");
  }
  reply.agentStatus = isUnderWay(row) ? "streaming" : row.status === "error" ? "error" : "done";
  Object.assign(reply, row.cards, {
    ...(row.status === "aborted" && { aborted: true }),
    ...(row.updated_seq !== undefined && { updatedSeq: row.updated_seq }),
    ...(row.last_fanout_seq !== undefined && { lastFanoutSeq: row.last_fanout_seq }),
    ...(row.visible === false && { visible: false }),
    ...(row.activities_truncated && { activitiesTruncated: true }),
    ...(row.persist_degraded !== undefined && { persistDegraded: row.persist_degraded }),
    ...(row.persist_truncated_after_fanout_seq !== undefined && {
      persistTruncatedAfterFanoutSeq: row.persist_truncated_after_fanout_seq,
    }),
  });
  if (row.error?.["will_retry"] === true) reply.willRetry = true;
  const presentation = chatErrorPresentationFromHistory(row);
  if (!presentation) return;
  const recoverable = row.error?.["recoverable"];
  const said = isErrorText(row) ? "" : reply.content;
  // A failure without a card of its own would vanish behind the text of the steps.
  const body = said || (presentation.errorRecovery ? "" : lastTextOf(reply, row));
  const card = failedReply(presentation, body, typeof recoverable === "boolean" ? recoverable : undefined);
  Object.assign(reply, { agentStatus: "error" }, card);
}

const lastTextOf = ({ activities = [] }: Message, row: StoredRow): string =>
  activities.reduce(
    (last, step) => (step.kind === "text" && !isErrorText({ ...row, content: step.text }) ? step.text : last),
    "",
  );

/** Older devices stored the failure itself as the reply's text. */
function isErrorText({ error, content = "" }: StoredRow): boolean {
  const said = content.replace(/^\s*error:\s*/i, "").trim();
  return !error || said === (someText(error["message"])?.trim() ?? "");
}

/** Cards and lists that a row brings for the reply it belongs to. */
export function applyStructuredCardsFromHistory(reply: Message, row: StoredRow): void {
  if (row.todo_list) reply.todoList = todoListOf(todoItemsFromWire(row.todo_list["items"]));
  const summary = row.delegation_summary && delegationSummaryFromWire(row.delegation_summary);
  if (summary) reply.delegationSummary = summary;
  for (const card of attachmentsFromWireList(row.chat_attachments) ?? []) {
    reply.chatAttachments = upsertChatAttachment(reply.chatAttachments, card);
  }
  if (row.goal_id === undefined) return;
  reply.goalId = row.goal_id.slice(0, 160);
  if (row.goal_round !== undefined) reply.goalRound = row.goal_round;
}

/** Files of all rows of a turn, each once. */
export function accumulateHistoryAttachments(
  existing: MessageAttachment[] | undefined,
  raw: unknown,
): MessageAttachment[] | undefined {
  const incoming = normalizeHistoryAttachments(raw);
  if (!incoming) return existing;
  const files = new Map<string, MessageAttachment>();
  for (const file of [...(existing ?? []), ...incoming]) {
    const key = file.path || file.url || JSON.stringify([file.type, file.name, file.mimeType, file.size]);
    if (!files.has(key)) files.set(key, file);
  }
  return [...files.values()].slice(0, HISTORY_ATTACHMENT_CAP);
}
