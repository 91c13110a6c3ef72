import { applyActiveTurnAwaiting, applyActiveTurnStart } from "./active-turn.ts";
import { restoreTextBodies } from "./body.ts";
import { mapChanged, withChanges } from "./changes.ts";
import { historyMessageIncludesSourceId, placeInHistory } from "./history-sources.ts";
import { rowsOf } from "./host-rows.ts";
import { replaceByPage } from "./merge-messages.ts";
import type { LiveKnowledge, TailBatch } from "./batches.ts";
import type { Message } from "./records.ts";
import { mergeRows } from "./merge-rows.ts";
import { sameActivityRow } from "./row-identity.ts";
import { isRunning } from "./status-rank.ts";
import { markTurnsTruncated, mergeTurnItems } from "./turn-items.ts";
import { evictTurns, isUnsent, windowGaps } from "./window.ts";

/**
 * The newest stored page takes the list's place, but nothing that the screen shows and the device hasn't stored yet
 * gets lost: the page can be older than the last frames.
 */
export function reduceTailSnapshot(messages: Message[], batch: TailBatch): Message[] {
  const { turnItems = [], truncated = false, activeTurn, context, live = {} } = batch;
  const snapshot = markUnpersistedLiveSegments(batch.snapshot, messages, live.recentlyEndedTurnIds);
  let next = messages.length === 0 ? snapshot : replaceByPage(messages, snapshot, outlives(messages, batch));
  // Behind the newest page nothing is missing, and what stood before a gap has left.
  next = mapChanged(next, (message) => withChanges(message, { newerMissing: undefined }));
  next = withEdge(next, messages, batch);
  next = mergeTurnItems(next, turnItems);
  next = markTurnsTruncated(next, new Set(turnItems.map(({ turnId }) => turnId)), truncated, activeTurn?.turnId);
  next = restoreTextBodies(next, snapshot, turnItems);
  next = placeReclaimed(next, batch.snapshot, live.keptReclaimedTurnId);
  next = settleOrphanSending(next, live.sendingMessageIds);
  next = restackFlushedCron(next, live.flushedCron);
  next = applyActiveTurnStart(next, activeTurn);
  next = applyActiveTurnAwaiting(next, activeTurn);
  return evictTurns(next, context, "oldest", activeTurn?.turnId);
}

/** Says whether the device has messages before the list. */
function withEdge(messages: Message[], before: readonly Message[], { snapshot, more }: TailBatch): Message[] {
  const edge = messages.find((message) => placeInHistory(message) !== undefined);
  if (!edge) return messages;
  const begins = snapshot[0] !== undefined && historyMessageIncludesSourceId(edge, snapshot[0].id);
  const [oldest] = placesOf(before);
  const dropped = oldest !== undefined && oldest < (placeInHistory(edge) as number);
  if (!begins && !dropped) return messages;
  const olderMissing = dropped || more?.older === true || undefined;
  return messages.with(messages.indexOf(edge), withChanges(edge, { olderMissing }));
}

const placesOf = (messages: readonly Message[]) =>
  messages
    .map(placeInHistory)
    .filter((place) => place !== undefined)
    .sort((a, b) => a - b);

/** Which messages stay although the snapshot doesn't have them. */
function outlives(messages: Message[], batch: TailBatch): (message: Message, hasFirst: boolean) => boolean {
  const places = placesOf(batch.snapshot);
  const [first, last] = [places[0] ?? Infinity, places.at(-1) ?? -Infinity];
  const reach = placesOf(messages).at(-1) ?? Infinity;
  const liveTurns = new Set<string | undefined>([
    ...messages.filter(isRunning).map(({ turnId }) => turnId),
    ...(batch.live?.recentlyEndedTurnIds ?? []),
    batch.live?.keptReclaimedTurnId,
    batch.activeTurn?.turnId,
    // The device can have taken its question after it wrote the page, and not have begun its reply yet.
    batch.context?.currentTurnId,
  ]);
  liveTurns.delete(undefined);
  const unheard = endedUnheard(messages, batch);
  const onPage = new Set(batch.snapshot.map(({ turnId }) => turnId));
  // Nothing of the list was ever loaded, and more than a page was said since.
  const isPassed = ({ turnId = "" }: Message) =>
    reach === Infinity && batch.more?.older && batch.live?.endedBeforePage?.has(turnId) && !onPage.has(turnId);
  const { newerAfter } = windowGaps(messages);
  const gap = newerAfter && placeInHistory(newerAfter);
  return (message, hasFirst) => {
    if (unheard.has(message) || isPassed(message)) return isUnsent(message);
    if (isUnsent(message) || isRunning(message)) return true;
    // Otherwise the device has messages between the list and the page.
    const goesOn = hasFirst || reach >= first;
    const place = placeInHistory(message);
    // What is stored before them is loaded again with them, also when it was said a moment ago.
    const isBeforeGap = !goesOn && place !== undefined && place < first;
    if (!isBeforeGap && liveTurns.has(message.turnId)) return true;
    if (place !== undefined && gap !== undefined && place <= gap && gap < first) return false;
    // Between its first and its last row the snapshot is the truth: what it lacks there is gone.
    return place === undefined ? goesOn : place > last || (goesOn && place < first);
  };
}

/**
 * A turn that seems to run, or has no reply, although the device has gone on to others since, ended while nobody
 * listened. Where the page doesn't bring it whole, it is loaded again, with what stands before it.
 */
function endedUnheard(messages: readonly Message[], { snapshot, activeTurn }: TailBatch): ReadonlySet<Message> {
  const onPage = new Set([activeTurn?.turnId, ...snapshot.map(({ turnId }) => turnId)]);
  onPage.delete(undefined);
  const firstOnPage = messages.findIndex(({ turnId }) => onPage.has(turnId));
  const latestStart = Math.max(...snapshot.map(({ turnStartedAt = 0 }) => turnStartedAt));
  const replied = new Set(messages.map(({ role, turnId }) => (role === "agent" ? turnId : undefined)));
  const last = messages.findLastIndex((message, at) => {
    const isOpen = isRunning(message) || (message.turnId !== undefined && !replied.has(message.turnId));
    const isPast = at < firstOnPage || (message.turnStartedAt ?? Infinity) < latestStart;
    return isOpen && isPast && !onPage.has(message.turnId);
  });
  return new Set(messages.slice(0, last + 1));
}

/** Output of a turn that ended a moment ago and that the device stored only in part. */
export function markUnpersistedLiveSegments(
  snapshot: Message[],
  messages: readonly Message[],
  endedTurnIds: ReadonlySet<string> = new Set(),
): Message[] {
  return mapChanged(snapshot, (host) => {
    const stored = host.persistTruncatedAfterFanoutSeq ?? 0;
    if (host.role !== "agent" || !host.turnId || !endedTurnIds.has(host.turnId)) return host;
    if (!host.persistDegraded && stored === 0) return host;
    const live = messages.find((message) => message.role === "agent" && message.turnId === host.turnId);
    if (!live) return host;

    const rows = rowsOf(host);
    const unstored = rowsOf(live).filter(
      (row) => (row.lastFanoutSeq ?? 0) > stored && !rows.some((known) => sameActivityRow(known, row)),
    );
    const bodyUnstored = (live.lastFanoutSeq ?? 0) > stored && (host.lastFanoutSeq ?? 0) <= stored;
    const kept = unstored.map((row) => ({ ...row, persistUnsaved: true }));
    const marked = kept.length === 0 ? host : { ...host, activities: [...mergeRows(rows, kept)] };
    if (!bodyUnstored) return marked;
    const { content, streamingContent, historyBodyAuthority } = live;
    return withChanges(marked, { content, streamingContent, historyBodyAuthority, persistUnsaved: true });
  });
}

/** Hosts of a turn that the device gave up stand right after what it stored of the turn. */
function placeReclaimed(messages: Message[], snapshot: readonly Message[], turnId: string | undefined): Message[] {
  if (turnId === undefined) return messages;
  const isStored = (message: Message) => snapshot.some(({ id }) => historyMessageIncludesSourceId(message, id));
  const kept = messages.filter(
    (message) => message.role === "agent" && message.turnId === turnId && !isStored(message),
  );
  const others = messages.filter((message) => !kept.includes(message));
  const anchor = others.findLastIndex((message) => message.turnId === turnId && isStored(message));
  return kept.length === 0 || anchor < 0 ? messages : others.toSpliced(anchor + 1, 0, ...kept);
}

/** Whatever else seems to be on its way was given up without a word. Answers and steers have their own proof. */
function settleOrphanSending(messages: Message[], onTheirWay: ReadonlySet<string> = new Set()): Message[] {
  return mapChanged(messages, (message) =>
    message.role === "user" &&
    message.userStatus === "sending" &&
    message.outboundIntent === undefined &&
    !onTheirWay.has(message.id)
      ? withChanges(message, { userStatus: "failed" })
      : message,
  );
}

/** Summaries of scheduled tasks stay in their order behind the turn after which they came. */
export function restackFlushedCron(messages: Message[], order: LiveKnowledge["flushedCron"]): Message[] {
  const summaries = (order?.ids ?? []).flatMap((id) => messages.filter((message) => message.id === id));
  if (!order || summaries.length === 0) return messages;
  const others = messages.filter((message) => !summaries.includes(message));
  const message = others.findIndex(({ id }) => id === order.afterMsgId);
  const anchor =
    message >= 0 || order.afterTurnId === undefined
      ? message
      : others.findLastIndex(({ turnId }) => turnId === order.afterTurnId);
  return others.toSpliced(anchor < 0 ? others.length : anchor + 1, 0, ...summaries);
}
