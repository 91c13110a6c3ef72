import type {
  ActiveTurn,
  ActivityPage,
  HistoryDelta,
  HistoryPage,
  HistoryRow,
  HistoryWatermark,
} from "#shared/chat-history.ts";
import type { ChatSession, ChatState } from "./state.ts";

const PAGE = 50;
const DELTA = 200;
/** How many item rows of one turn a page holds; the activities of the turn hold the rest. */
const ITEMS = 200;

/** The report of a scheduled task is a message of its own kind. */
export const isMessage = (row: HistoryRow): boolean => row.kind === undefined || row.kind === "cron_summary";

/** What the history shows of each turn. An older device stores a running turn only when it has ended. */
function storedTurns(chat: ChatState, session: ChatSession): HistoryRow[][] {
  const { live, turns } = session;
  if (!live || chat.traits.storesWhileRunning !== false) return turns;
  return turns.map((rows) => (rows === live.turn.rows ? rows.filter(({ role }) => role === "user") : rows));
}

function answerHead(chat: ChatState, session: ChatSession) {
  return {
    session_id: session.view.id,
    agent_id: session.view.agent_id,
    ...(chat.traits.strictHistory && { history_generation: session.generation }),
    active_turn: activeTurn(session),
  };
}

function activeTurn({ live }: ChatSession): ActiveTurn | null {
  if (!live) return null;
  const { turnId, startedAt, fanout, waiting } = live.turn;
  return {
    turn_id: turnId,
    started_at: startedAt,
    live_seq: fanout,
    awaiting_interaction: waiting !== null,
    ...(waiting && { awaiting_question_item_id: waiting.itemId }),
  };
}

/** Where a page lies: row ids, not included but for the one in the middle. Without any it is the newest page. */
export type PagePlace = Record<"before" | "after" | "around", number | undefined>;

type Message = { row: HistoryRow; turn: HistoryRow[] };

/** A page of messages, each host row with the items of its turn. Costs the same in a long session as in a short one. */
export function historyPage(chat: ChatState, session: ChatSession, place: PagePlace, limit = PAGE): HistoryPage {
  const turns = storedTurns(chat, session);
  const { before, after, around } = place;
  const middle = after === undefined ? (around ?? before ?? Infinity) : after + 1;
  const olderCount = after === undefined ? (around === undefined ? limit : limit >> 1) : 0;
  const shown = [
    ...messagesBefore(turns, middle, olderCount),
    ...messagesFrom(turns, middle, limit - olderCount),
  ].toSorted((a, b) => a.row.id - b.row.id);
  const [oldest, newest] = [shown[0]?.row.id ?? null, shown.at(-1)?.row.id ?? null];
  const rows = shown.flatMap(({ row, turn }) => (row.role === "user" ? [row] : withItems(row, turn)));
  return {
    ...answerHead(chat, session),
    messages: rows.toSorted((a, b) => a.id - b.id),
    has_more: messagesBefore(turns, oldest ?? middle, 1).length > 0,
    has_more_newer: messagesFrom(turns, newest === null ? middle : newest + 1, 1).length > 0,
    oldest_id: oldest,
    newest_id: newest,
  };
}

function messagesBefore(turns: HistoryRow[][], id: number, count: number): Message[] {
  const found: Message[] = [];
  for (let at = turns.findLastIndex((turn) => (turn[0]?.id ?? id) < id); at >= 0 && found.length < count; at--) {
    const turn = turns[at] ?? [];
    for (const row of turn.toReversed()) if (isMessage(row) && row.id < id) found.push({ row, turn });
  }
  return found.slice(0, count).toReversed();
}

function messagesFrom(turns: HistoryRow[][], id: number, count: number): Message[] {
  const found: Message[] = [];
  // Most pages lie near the end, so the search begins there.
  const start = turns.findLastIndex((turn) => (turn.at(-1)?.id ?? -1) < id) + 1;
  for (let at = start; at < turns.length && found.length < count; at++) {
    const turn = turns[at] ?? [];
    for (const row of turn) if (isMessage(row) && row.id >= id) found.push({ row, turn });
  }
  return found.slice(0, count);
}

function withItems(host: HistoryRow, turn: HistoryRow[]): HistoryRow[] {
  const items = turn.filter(isShownItem);
  if (items.length <= ITEMS) return [host, ...items];
  return [{ ...host, activities_truncated: true }, ...items.slice(-ITEMS)];
}

const isShownItem = (row: HistoryRow) => !isMessage(row) && row.status !== "superseded";

/** What changed since a watermark, in the order of the changes; withdrawn rows too. */
export function historyDelta(
  chat: ChatState,
  session: ChatSession,
  since: HistoryWatermark,
  limit = DELTA,
): HistoryDelta {
  const isNewer = (row: HistoryRow) =>
    row.updated_seq > since.updated_seq || (row.updated_seq === since.updated_seq && row.id > since.row_key);
  const changed = storedTurns(chat, session)
    .flatMap((rows) => rows.filter(isNewer))
    .toSorted((a, b) => a.updated_seq - b.updated_seq || a.id - b.id);
  const rows = changed.slice(0, limit);
  const last = rows.at(-1);
  return {
    ...answerHead(chat, session),
    messages: rows.filter(isMessage),
    activities: rows.filter((row) => !isMessage(row)),
    truncated: rows.length < changed.length,
    next: last ? { updated_seq: last.updated_seq, row_key: last.id } : since,
  };
}

/** The items of one turn, page by page from the first. The cursor is the last row's id. */
export function activityPage(
  chat: ChatState,
  session: ChatSession,
  turnId: string,
  cursor: number,
  limit = ITEMS,
): ActivityPage {
  const left = storedTurns(chat, session)
    .flatMap((rows) => (rows[0]?.turn_id === turnId ? rows.filter(isShownItem) : []))
    .filter((row) => row.id > cursor);
  const activities = left.slice(0, limit);
  const more = activities.length < left.length;
  return {
    session_id: session.view.id,
    agent_id: session.view.agent_id,
    turn_id: turnId,
    activities,
    next_cursor: more ? String(activities.at(-1)?.id) : "",
    truncated: more,
  };
}
