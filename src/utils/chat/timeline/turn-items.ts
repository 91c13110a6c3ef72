import { mapChanged, withChanges } from "./changes.ts";
import { settleTurnMeta } from "./host.ts";
import { findRow, rowsOf } from "./host-rows.ts";
import { mergeRows } from "./merge-rows.ts";
import type { TurnItem } from "./batches.ts";
import type { AppActivity, Message, TodoActivity, TodoItem, TodoList } from "./records.ts";
import { sameActivityRow } from "./row-identity.ts";
import { rankOfRow } from "./status-rank.ts";

/** How many rows a turn keeps over all its hosts. */
export const MAX_TURN_ROWS = 600;

type PageFacts = {
  /** The rows come from a page that was read before another one. */
  late?: boolean;
  activeTurnId?: string | undefined;
};

/** Files stored rows into the hosts of their turns; a turn without a host gets one, behind its question. */
export function mergeTurnItems(messages: Message[], items: readonly TurnItem[], page: PageFacts = {}): Message[] {
  let next = messages;
  for (const [turnId, rows] of Map.groupBy(items, (item) => item.turnId)) {
    const host = hostOfTurn(next, turnId);
    const first = rows.find((item) => !item.tombstone);
    if (host) {
      const merged = withItems(host, rows, next, page.late);
      if (merged !== host) next = next.with(next.lastIndexOf(host), merged);
    } else if (first) {
      const made = hostForItems(first, turnId === page.activeTurnId);
      const question = next.findLastIndex((message) => message.turnId === turnId);
      next = next.toSpliced(question < 0 ? next.length : question + 1, 0, withItems(made, rows, next));
    }
  }
  return next;
}

/** The last shown host of the turn, else the last one. */
function hostOfTurn(messages: Message[], turnId: string): Message | undefined {
  const isHost = (message: Message) => message.role === "agent" && message.turnId === turnId;
  return messages.findLast((message) => isHost(message) && message.visible !== false) ?? messages.findLast(isHost);
}

/** A step that has ended says nothing of its turn while that runs. */
function hostForItems({ turnId, hostStatus = "done" }: TurnItem, runs: boolean): Message {
  const agentStatus = runs ? "streaming" : hostStatus;
  return { id: `hist-turn-${turnId}`, role: "agent", content: "", createdAt: "", turnId, agentStatus };
}

function withItems(host: Message, items: readonly TurnItem[], messages: Message[], late = false): Message {
  const rows = rowsOf(host);
  const merged = mergeRows(rows, items.map(rowOfItem), late);
  let next = merged === rows ? host : { ...host, activities: [...merged] };
  for (const { turn } of items) if (turn) next = withChanges(next, settleTurnMeta(next, turn));
  return merged === rows ? next : withNewestTodos(next, rows, messages);
}

function rowOfItem({ activity, tombstone }: TurnItem): AppActivity {
  if (tombstone) return { ...activity, visible: false };
  if (activity.kind !== "text" || activity.textBodyAuthority) return activity;
  const { updatedSeq, lastFanoutSeq } = activity;
  return {
    ...activity,
    textBodyAuthority: {
      source: "text",
      ...(updatedSeq !== undefined && { updatedSeq }),
      ...(lastFanoutSeq !== undefined && { lastFanoutSeq }),
    },
  };
}

/** The list above the reply shows the newest todo row of the turn; a turn can span several hosts. */
export function withNewestTodos(host: Message, before: readonly AppActivity[], messages: Message[]): Message {
  let next = host;
  for (const row of rowsOf(host)) {
    if (row.kind !== "todo" || row.visible === false) continue;
    const known = before[findRow(before, row)];
    if (known?.kind === "todo" && known.items === row.items) continue;
    if (turnHoldsNewerTodo(messages, host.turnId, row)) continue;
    next = withChanges(next, { todoList: todoListOf(row.items) });
  }
  return next;
}

export function todoListOf(items: TodoItem[]): TodoList {
  const summary = { total: items.length, pending: 0, in_progress: 0, completed: 0, cancelled: 0 };
  for (const { status } of items) summary[status]++;
  return { items, summary };
}

/** Whether a host of the turn has this todo row at the same version or a later one. */
export function turnHoldsNewerTodo(messages: Message[], turnId: string | undefined, todo: TodoActivity): boolean {
  const { v } = todo;
  if (v === undefined) return false;
  return messages.some(
    (host) =>
      host.role === "agent" &&
      host.turnId === turnId &&
      rowsOf(host).some(
        (row) => row !== todo && row.kind === "todo" && row.v !== undefined && row.v >= v && sameActivityRow(row, todo),
      ),
  );
}

export function markTurnsTruncated(
  messages: Message[],
  turnIds: Iterable<string>,
  truncated: boolean,
  extraTurnId?: string,
): Message[] {
  if (!truncated) return messages;
  const turns = new Set<string | undefined>([...turnIds, extraTurnId]);
  turns.delete(undefined);
  return mapChanged(messages, (host) =>
    host.role === "agent" && turns.has(host.turnId) ? withChanges(host, { activitiesTruncated: true }) : host,
  );
}

/**
 * Bounds a turn's rows. The oldest stay; what is still running and the last text, which is the answer, have their
 * places reserved.
 */
export function trimTurn(messages: Message[], turnId: string, bound = MAX_TURN_ROWS): Message[] {
  const limit = Math.max(0, bound);
  const hosts = messages.filter((message) => message.role === "agent" && message.turnId === turnId);
  const rows = hosts.flatMap(rowsOf);
  if (rows.length <= limit) return messages;

  const answer = rows.findLast((row) => row.kind === "text" && row.visible !== false && row.text !== "");
  const isReserved = (row: AppActivity) => row === answer || rankOfRow(row) === 1;
  const reserved = rows.filter(isReserved).toReversed().slice(0, limit);
  const ordinary = rows.filter((row) => !isReserved(row)).slice(0, limit - reserved.length);
  const kept = new Set([...reserved, ...ordinary]);
  return mapChanged(messages, (host) => {
    if (host.role !== "agent" || host.turnId !== turnId || rowsOf(host).every((row) => kept.has(row))) return host;
    return { ...host, activities: rowsOf(host).filter((row) => kept.has(row)), activitiesTruncated: true };
  });
}
