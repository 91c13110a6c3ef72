import { applyActiveTurnAwaiting, applyActiveTurnStart } from "./active-turn.ts";
import { restoreTextBodies } from "./body.ts";
import { mapChanged, withChanges } from "./changes.ts";
import { historyMessageIncludesSourceId, placeInHistory } from "./history-sources.ts";
import { rowsOf } from "./host-rows.ts";
import { replaceByPage } from "./merge-messages.ts";
import type { LiveKnowledge, Message, TailBatch } from "./records.ts";
import { mergeRows } from "./merge-rows.ts";
import { sameActivityRow } from "./row-identity.ts";
import { isRunning } from "./status-rank.ts";
import { markTurnsTruncated, mergeTurnItems } from "./turn-items.ts";
import { evictTurns, isUnsent } from "./window.ts";

/**
 * The newest stored page takes the list's place, but nothing that the screen shows and the device hasn't stored yet
 * gets lost: the page can be older than the last frames.
 */
export function reduceTailSnapshot(messages: Message[], batch: TailBatch): Message[] {
  const { turnItems = [], truncated = false, activeTurn, context, live = {} } = batch;
  const snapshot = markUnpersistedLiveSegments(batch.snapshot, messages, live.recentlyEndedTurnIds);
  let next = withEdge(replaceByPage(messages, snapshot, outlives(messages, batch)), batch);
  next = mergeTurnItems(next, turnItems);
  next = markTurnsTruncated(next, new Set(turnItems.map(({ turnId }) => turnId)), truncated, activeTurn?.turnId);
  next = restoreTextBodies(next, snapshot, turnItems);
  next = placeReclaimed(next, batch.snapshot, live.keptReclaimedTurnId);
  next = settleOrphanSending(next, live.sendingMessageId);
  next = restackFlushedCron(next, live.flushedCron);
  next = applyActiveTurnStart(next, activeTurn);
  next = applyActiveTurnAwaiting(next, activeTurn);
  return evictTurns(next, context, "oldest", activeTurn?.turnId);
}

/** Whether the device has older messages matters where the page begins the list. */
function withEdge(messages: Message[], { snapshot, more }: TailBatch): Message[] {
  const edge = messages.find((message) => !isUnsent(message));
  const [first] = snapshot;
  if (!edge || !first || !historyMessageIncludesSourceId(edge, first.id)) return messages;
  return messages.with(messages.indexOf(edge), withChanges(edge, { olderMissing: more?.older || undefined }));
}

/** Which messages stay although the snapshot doesn't have them. */
function outlives(messages: Message[], batch: TailBatch): (message: Message) => boolean {
  const stored = (list: readonly Message[]) => list.map(placeInHistory).filter((place) => place !== undefined);
  const places = stored(batch.snapshot);
  const [first, last] = [Math.min(...places), Math.max(...places)];
  const known = stored(messages);
  // Otherwise the device has messages between the list and the page.
  const goesOn = known.length === 0 || Math.max(...known) >= first;
  const liveTurns = new Set<string | undefined>([
    ...messages.filter(isRunning).map(({ turnId }) => turnId),
    ...(batch.live?.recentlyEndedTurnIds ?? []),
    batch.live?.keptReclaimedTurnId,
    batch.activeTurn?.turnId,
  ]);
  liveTurns.delete(undefined);
  return (message) => {
    if (isUnsent(message) || isRunning(message) || liveTurns.has(message.turnId)) return true;
    const place = placeInHistory(message);
    // Between its first and its last row the snapshot is the truth: what it lacks there is gone.
    return place === undefined ? goesOn : place > last || (goesOn && place < first);
  };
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

/** After a snapshot only the send in flight can still be on its way. */
function settleOrphanSending(messages: Message[], sendingMessageId: string | undefined): Message[] {
  return mapChanged(messages, (message) =>
    message.role === "user" && message.userStatus === "sending" && message.id !== sendingMessageId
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
