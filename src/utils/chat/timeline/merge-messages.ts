import { acceptedBody, isFailed, textSoFar } from "./body.ts";
import { upsertChatAttachment } from "./cards.ts";
import { highest, withChanges } from "./changes.ts";
import { inConversationOrder } from "./conversation-order.ts";
import { historySourcesOf, isLatePage, placeInHistory, speakingRowOf, withSources } from "./history-sources.ts";
import { settleTurnMeta } from "./host.ts";
import { findRow, rowsOf } from "./host-rows.ts";
import { mergeLiveToolMetadata, mergeRows } from "./merge-rows.ts";
import type { AppActivity, Message, MessagePatch } from "./records.ts";
import { isRunning, isTerminal } from "./status-rank.ts";
import { NO_WAITS } from "./waits.ts";

/** Folds a page's messages into the list. Those of an older page go before it, others where history has them. */
export function mergeMessagePage(messages: Message[], page: readonly Message[], older = false): Message[] {
  const { merged, fresh } = mergeCopies(messages, page);
  if (older && fresh.length > 0) return [...fresh, ...merged];
  if (fresh.length > 0 || hasLearnedItsPlace(messages, merged)) return inConversationOrder(merged, fresh);
  return merged.every((message, at) => message === messages[at]) ? messages : merged;
}

/**
 * What was written here stands behind all others until the device says its place. Another client may have written
 * something before it, or after.
 */
function hasLearnedItsPlace(before: readonly Message[], messages: readonly Message[]): boolean {
  const learned = (message: Message, at: number) =>
    placeInHistory(before[at] as Message) === undefined && placeInHistory(message) !== undefined;
  if (!messages.some(learned)) return false;
  const places = messages.map(placeInHistory).filter((place) => place !== undefined);
  return places.some((place, at) => place < (places[at - 1] ?? 0));
}

/**
 * The page takes the list's place. Of what the page lacks only that stays which `survives` names, told whether the
 * list has the page's first message.
 */
export function replaceByPage(
  messages: readonly Message[],
  page: readonly Message[],
  survives: (message: Message, hasFirst: boolean) => boolean,
): Message[] {
  const { merged, fresh, matched } = mergeCopies(messages, page);
  const hasFirst = page.length > 0 && fresh[0] !== page[0];
  const kept = merged.filter((message, at) => matched.has(at) || survives(message, hasFirst));
  return kept.length === 0 ? fresh : inConversationOrder(fresh, kept);
}

/** Copies that the list has already merge into their messages, which go on under their own ids. */
function mergeCopies(messages: readonly Message[], page: readonly Message[]) {
  const counterpart = findCounterparts(messages);
  const late = isLatePage(messages, page);
  const merged = [...messages];
  const matched = new Set<number>();
  const fresh = page.filter((copy) => {
    const at = counterpart(copy);
    if (at === undefined) return true;
    merged[at] = mergeMessage(messages[at] as Message, copy, late);
    matched.add(at);
    return false;
  });
  return { merged, fresh, matched };
}

/**
 * Finds the message in the list that a stored copy is a copy of: by its rows, a question by the id that the client
 * gave it, or else by its words, a reply by its turn. Each message serves one copy. Besides its reply a turn can have
 * rows that nobody sees; those never stand for the reply.
 */
function findCounterparts(messages: readonly Message[]): (copy: Message) => number | undefined {
  const byId = new Map<string, number>();
  const questions = new Map<string, number>();
  const turns = new Map<string, number[]>();
  for (const [at, message] of messages.entries()) {
    for (const id of [...historySourcesOf(message), message.id])
      if (message.visible !== false || !byId.has(id)) byId.set(id, at);
    if (message.role === "user") questions.set(message.clientMsgId ?? message.id, at);
    if (message.turnId === undefined) continue;
    const known = turns.get(message.turnId);
    if (known) known.push(at);
    else turns.set(message.turnId, [at]);
  }
  const taken = new Set<number>();
  return (copy) => {
    const find = (places: readonly (number | undefined)[], fits: (message: Message) => boolean) =>
      places.find((at): at is number => {
        const message = at === undefined || taken.has(at) ? undefined : messages[at];
        return message?.role === copy.role && fits(message);
      });
    const sameRows = [copy.id, ...historySourcesOf(copy)].map((id) => byId.get(id));
    const sameTurn = turns.get(copy.turnId ?? "") ?? [];
    const isHidden = copy.visible === false;
    const isAlike = ({ visible }: Message) => (visible === false) === isHidden;
    const own = () => find([byId.get(copy.id)], (message) => speakingRowOf(message) === copy.id);
    const isSaidHere = (message: Message) =>
      copy.clientMsgId === undefined && message.content === copy.content && speakingRowOf(message) === undefined;
    const found =
      copy.role === "user"
        ? (find([...sameRows, questions.get(copy.clientMsgId ?? "")], () => true) ?? find(sameTurn, isSaidHere))
        : ((isHidden ? own() : undefined) ?? find([...sameRows, ...sameTurn], isAlike) ?? own());
    if (found !== undefined) taken.add(found);
    return found;
  };
}

/** One message out of the one in the list and a stored copy. It keeps its id, and with it its place on the screen. */
function mergeMessage(stored: Message, copy: Message, late: boolean): Message {
  const merged = stored.role === "agent" ? mergeHost(stored, copy, late) : mergeQuestion(stored, copy);
  return withSources(
    merged,
    [copy.id, ...historySourcesOf(copy)].filter((id) => id !== stored.id),
  );
}

function isOlder(copy: Message, stored: Message): boolean {
  return copy.updatedSeq !== undefined && stored.updatedSeq !== undefined && copy.updatedSeq < stored.updatedSeq;
}

function mergeQuestion(stored: Message, copy: Message): Message {
  if (isOlder(copy, stored)) return stored;
  // The device has it: what looked unsent did arrive. A queued text is still the queue's.
  const arrived = stored.userStatus === "sending" || stored.userStatus === "failed";
  const { id: _, historySources: __, createdAt, userStatus = "sent", ...facts } = copy;
  return withChanges(stored, {
    ...facts,
    createdAt: stored.createdAt || createdAt,
    ...(arrived && { userStatus }),
    ...(stored.attachments && { attachments: stored.attachments }),
    ...(stored.quotes && { quotes: stored.quotes }),
    ...(stored.context && { context: stored.context }),
  });
}

/** Whether the list already knows what the stored copy tells, or more. */
function isBehind(copy: Message, stored: Message): boolean {
  if (isTerminal(copy) !== isTerminal(stored)) return isTerminal(stored);
  // Frames that came since the page was written say more than it, whatever was loaded before them.
  if (isRunning(copy) && (copy.lastFanoutSeq ?? Infinity) < (stored.followedUpTo ?? -1)) return true;
  if (copy.updatedSeq !== undefined && stored.updatedSeq !== undefined) return copy.updatedSeq <= stored.updatedSeq;
  return (copy.lastFanoutSeq ?? Infinity) < (stored.lastFanoutSeq ?? 0);
}

function mergeHost(stored: Message, copy: Message, late: boolean): Message {
  const behind = isBehind(copy, stored);
  const { id: _, historySources: __, activities: ___, ...facts } = copy;
  const body = acceptedBody(stored, copy, keepsBody(stored, copy, behind));
  const merged = withChanges(stored, {
    ...(behind ? { ...facts, ...stored } : { ...facts, ...outcomeOf(stored, copy) }),
    ...body,
    ...settleTurnMeta(stored, copy),
    createdAt: stored.createdAt || copy.createdAt,
    lastFanoutSeq: highest(stored.lastFanoutSeq, copy.lastFanoutSeq),
    updatedSeq: highest(stored.updatedSeq, copy.updatedSeq),
    visible: behind ? stored.visible : copy.visible,
    attachments: stored.attachments ?? copy.attachments,
    chatAttachments: mergeCards(stored.chatAttachments, copy.chatAttachments, behind),
    // A whole page of the turn's rows says whether any are missing.
    activitiesTruncated: late || !copy.activities ? stored.activitiesTruncated : copy.activitiesTruncated,
    persistUnsaved: copy.persistUnsaved ?? (behind ? stored.persistUnsaved : undefined),
    toolCall:
      stored.toolCall && copy.toolCall
        ? mergeLiveToolMetadata(copy.toolCall, stored.toolCall)
        : (copy.toolCall ?? stored.toolCall),
    ...(isTerminal(copy) && NO_WAITS),
  });
  return withMergedRows(merged, copy, late);
}

/** Whether the copy can't know better what the reply says. */
function keepsBody(stored: Message, copy: Message, behind: boolean): boolean {
  if (isRunning(copy) && stored.streamingContent !== undefined) return true;
  // Steps alone say nothing of words that the device hasn't stored yet.
  if (copy.content === "" && copy.updatedSeq === undefined) return true;
  // A reply that ended without a word has none to keep.
  return behind && !(isTerminal(copy) && textSoFar(stored) === "");
}

/** How the turn came out. What only the screen knows of a failure ends when the device has an answer after all. */
function outcomeOf(stored: Message, copy: Message): MessagePatch {
  const known = copy.content === "" && isFailed(stored) ? stored : copy;
  const { agentStatus, historyStatus, errorRecovery, aborted } = known;
  return { agentStatus, historyStatus, errorRecovery, aborted };
}

function mergeCards(stored: Message["chatAttachments"], copies: Message["chatAttachments"], behind: boolean) {
  const known = new Set(behind ? stored?.map(({ id }) => id) : []);
  return copies?.filter(({ id }) => !known.has(id)).reduce<typeof stored>(upsertChatAttachment, stored) ?? stored;
}

function withMergedRows(host: Message, copy: Message, late: boolean): Message {
  const rows = rowsOf(host);
  const merged = mergeRows(rows, rowsOf(copy), late);
  const activities = late ? merged : withoutWithdrawn(merged, copy);
  return activities === rows ? host : { ...host, activities: [...activities] };
}

/**
 * A page leaves out texts that the device took back. A text that it lacks although it has later rows of the turn, or
 * that the finished reply doesn't contain, was taken back while nobody listened.
 */
function withoutWithdrawn(rows: readonly AppActivity[], copy: Message): readonly AppActivity[] {
  const copies = rowsOf(copy);
  if (copy.activitiesTruncated || !copies.some(({ itemId }) => itemId)) return rows;
  const reach = Math.max(...copies.map(({ lastFanoutSeq = 0 }) => lastFanoutSeq));
  const isWithdrawn = (row: AppActivity) =>
    row.kind === "text" &&
    row.visible !== false &&
    row.lastFanoutSeq !== undefined &&
    (row.lastFanoutSeq <= reach || (isTerminal(copy) && !copy.content.includes(row.text))) &&
    findRow(copies, row) < 0;
  return rows.some(isWithdrawn) ? rows.map((row) => (isWithdrawn(row) ? { ...row, visible: false } : row)) : rows;
}
