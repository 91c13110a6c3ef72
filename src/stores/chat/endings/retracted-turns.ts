import { boundedId } from "#shared/chat-protocol.ts";
import { finite, list, matching, optional, record, text, whole } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { currentChatPrincipalNamespace } from "../principal.ts";
import { placeInHistory } from "#src/utils/chat/timeline/history-sources.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { hasOutput } from "#src/utils/chat/timeline/reply-parts.ts";

/**
 * A turn that the user took back before it had said anything. The device still has its rows; no stored page brings
 * them into view again.
 */
export type RetractedTurn = {
  convId: string;
  turnId: string;
  expiresAt: number;
  /** No row of the turn has a lower number. */
  minHistoryId: number;
  /** Finds the user's row when it names no turn. */
  userContent?: string;
  /** The user's row, once it was seen. */
  matchedHistoryUserId?: string;
};

const KEY = STORAGE_KEYS.retractedTurns;
const MOST_RETRACTED = 100;
const LONGEST_CONTENT = 4000;
const REMEMBERED_MS = 30 * 24 * 3_600_000;

const stored = record({
  scope: text(),
  records: list(
    record({
      convId: boundedId,
      turnId: boundedId,
      expiresAt: finite,
      minHistoryId: optional(whole),
      userContent: optional(text(LONGEST_CONTENT)),
      matchedHistoryUserId: optional(matching(/^hist-\d+$/)),
    }),
    MOST_RETRACTED,
  ),
});

/** What couldn't be stored counts for this window all the same. */
let unsaved: { scope: string; records: RetractedTurn[] } | undefined;

/** Windows share the entry, so it is read whenever it counts, and changed as it then stands. */
function readRetracted(): RetractedTurn[] {
  const now = Date.now();
  const scope = currentChatPrincipalNamespace();
  const held = unsaved ?? stored(readEntry());
  if (scope === null || held?.scope !== scope) return [];
  return held.records
    .filter(({ expiresAt }) => expiresAt > now)
    .map(({ minHistoryId = 0, ...known }) => ({ ...known, minHistoryId: Math.max(minHistoryId, 0) }));
}

function readEntry(): unknown {
  try {
    return storage.getObject(KEY);
  } catch {
    return undefined;
  }
}

function writeRetracted(turns: RetractedTurn[]): void {
  const scope = currentChatPrincipalNamespace();
  if (scope === null) return;
  const held = { scope, records: turns.slice(-MOST_RETRACTED) };
  unsaved = undefined;
  if (!storage.keep(KEY, turns.length > 0 ? held : undefined)) unsaved = held;
}

export function rememberRetractedTurn(turn: Omit<RetractedTurn, "expiresAt">): void {
  const { userContent = "", ...ids } = turn;
  const others = readRetracted().filter(({ convId, turnId }) => convId !== ids.convId || turnId !== ids.turnId);
  const isShort = userContent !== "" && userContent.length <= LONGEST_CONTENT;
  writeRetracted([...others, { ...ids, expiresAt: Date.now() + REMEMBERED_MS, ...(isShort && { userContent }) }]);
}

/** The conversation in which a turn was taken back. */
export const lookupRetractedTurn = (turnId: string): string | undefined =>
  readRetracted().find((turn) => turn.turnId === turnId)?.convId;

export function forgetRetractedTurnsOf(convId: string): void {
  const turns = readRetracted();
  const others = turns.filter((turn) => turn.convId !== convId);
  if (others.length < turns.length) writeRetracted(others);
}

export function clearAllRetractedTurns(): void {
  unsaved = undefined;
  storage.keep(KEY, undefined);
}

/** A conversation's messages without what was taken back. */
export function removeRetractedSnapshotMessages(convId: string, messages: Message[]): Message[] {
  const turns = readRetracted();
  if (!turns.some((turn) => turn.convId === convId)) return messages;
  const hidden = new Set<Message>();
  const after = turns.flatMap((turn) => {
    if (turn.convId !== convId) return [turn];
    const { rows, matched, answered } = rowsOfRetracted(turn, messages);
    if (answered) return [];
    for (const row of rows) hidden.add(row);
    const isKnown = matched === undefined || matched === turn.matchedHistoryUserId;
    return [isKnown ? turn : { ...turn, matchedHistoryUserId: matched }];
  });
  if (after.some((turn, at) => turn !== turns[at]) || after.length < turns.length) writeRetracted(after);
  return hidden.size === 0 ? messages : messages.filter((message) => !hidden.has(message));
}

/** The newest stored page, by the numbers of its rows, says which of them the device doesn't have any more. */
export function forgetVanishedRetractions(convId: string, rowIds: readonly number[]): void {
  const turns = readRetracted();
  const kept = turns.filter((turn) => {
    const row = Number(turn.matchedHistoryUserId?.slice("hist-".length));
    return turn.convId !== convId || rowIds.includes(row) || !(row >= Math.min(...rowIds));
  });
  if (kept.length < turns.length) writeRetracted(kept);
}

type Found = { rows: Message[]; matched?: string; answered?: true };

/** An answer that came after all stays, and with it what it answers. */
function rowsOfRetracted(turn: RetractedTurn, messages: readonly Message[]): Found {
  const own = messages.filter(({ turnId }) => turnId === turn.turnId);
  const isAnswer = (message: Message) => message.role === "agent" && hasOutput(message);
  if (own.some(isAnswer)) return { rows: [], answered: true };
  if (own.length > 0) {
    const user = own.find((message) => message.role === "user" && placeInHistory(message) !== undefined);
    return { rows: own, ...(user && { matched: user.id }) };
  }

  const isUser = (message: Message) =>
    turn.matchedHistoryUserId === undefined
      ? message.role === "user" &&
        message.turnId === undefined &&
        message.content === turn.userContent &&
        (placeInHistory(message) ?? -1) >= turn.minHistoryId
      : message.id === turn.matchedHistoryUserId;
  const at = messages.findIndex(isUser);
  const [user, next] = at < 0 ? [] : messages.slice(at, at + 2);
  if (!user) return { rows: [] };
  const reply = next?.role === "agent" && next.turnId === undefined ? [next] : [];
  return reply.some(isAnswer) ? { rows: [], answered: true } : { rows: [user, ...reply], matched: user.id };
}
