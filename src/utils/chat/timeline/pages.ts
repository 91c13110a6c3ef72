import { applyActiveTurnAwaiting } from "./active-turn.ts";
import { restoreTextBodies } from "./body.ts";
import { mergeAttachmentUpserts } from "./cards.ts";
import { mapChanged, withChanges } from "./changes.ts";
import { historyMessageIncludesSourceId, isLatePage } from "./history-sources.ts";
import { mergeMessagePage, replaceByPage } from "./merge-messages.ts";
import type { HistoryBatch } from "./batches.ts";
import type { Message } from "./records.ts";
import { markTurnsTruncated, mergeTurnItems, trimTurn } from "./turn-items.ts";
import { evictTurns, isUnsent } from "./window.ts";

export function reduceHistory(messages: Message[], batch: HistoryBatch): Message[] {
  if (batch.source === "delta") return reduceDeltaPage(messages, batch);
  return batch.activityPage ? reduceActivityPage(messages, batch) : reduceMessagePage(messages, batch);
}

/** What changed on the device since the last load. */
function reduceDeltaPage(messages: Message[], batch: HistoryBatch): Message[] {
  const { messages: page = [], turnItems = [], truncated = false, activeTurn, context } = batch;
  const turns = new Set(turnItems.map(({ turnId }) => turnId));
  const late = isLatePage(messages, page, turnItems);
  let next = mergeMessagePage(messages, page);
  next = mergeTurnItems(next, turnItems, { late, activeTurnId: activeTurn?.turnId });
  next = mergeAttachmentUpserts(next, batch.attachmentUpserts ?? []);
  next = markTurnsTruncated(next, turns, truncated, activeTurn?.turnId);
  next = restoreTextBodies(next, page, turnItems);
  for (const turnId of turns) next = trimTurn(next, turnId);
  next = applyActiveTurnAwaiting(next, activeTurn);
  return evictTurns(next, context, "oldest", activeTurn?.turnId);
}

/** Rows of one turn, of which the list held only some. */
function reduceActivityPage(messages: Message[], batch: HistoryBatch): Message[] {
  const { activityPage: page, turnItems = [], context } = batch;
  if (!page) return messages;
  let next = mergeTurnItems(messages, turnItems);
  next = mergeAttachmentUpserts(next, batch.attachmentUpserts ?? []);
  if (page.complete) {
    const host = next.find((message) => message.role === "agent" && message.turnId === page.turnId);
    next = mapChanged(next, (message) =>
      message === host ? withChanges(host, { activitiesTruncated: false }) : message,
    );
  }
  next = trimTurn(next, page.turnId);
  next = markTurnsTruncated(next, [page.turnId], page.truncated);
  next = restoreTextBodies(next, [], turnItems);
  return evictTurns(next, context, "oldest", page.turnId);
}

function reduceMessagePage(messages: Message[], batch: HistoryBatch): Message[] {
  return batch.page === "around" ? jumpToPage(messages, batch) : extendByPage(messages, batch);
}

/** The running turn stays, and so does what the user wrote and the device doesn't have. */
function jumpToPage(messages: Message[], batch: HistoryBatch): Message[] {
  const { messages: page = [], appended = [], activeTurn, context, more } = batch;
  const isActive = (message: Message) => activeTurn !== null && message.turnId === activeTurn?.turnId;
  const staying = messages.filter((message) => isUnsent(message) || isActive(message));
  let next = replaceByPage(staying, markEdges(page, more), () => true);
  next = mergeMessagePage(next, appended);
  next = restoreTextBodies(next, page, []);
  next = applyActiveTurnAwaiting(next, activeTurn);
  return evictTurns(next, context, "oldest", activeTurn?.turnId);
}

function markEdges(page: Message[], more: HistoryBatch["more"]): Message[] {
  return page.map((message, at) =>
    withChanges(message, {
      olderMissing: (at === 0 && more?.older) || undefined,
      newerMissing: (at === page.length - 1 && more?.newer) || undefined,
    }),
  );
}

function extendByPage(messages: Message[], batch: HistoryBatch): Message[] {
  const { messages: page = [], appended = [], context } = batch;
  const known = new Set(messages.map(({ id }) => id));
  const fresh = page.filter(({ id }) => !known.has(id));
  for (const { id } of fresh) known.add(id);
  const older = batch.page === "older";
  const added = [...(older ? fresh : page), ...appended.filter(({ id }) => !known.has(id))];
  const next = moveGap(restoreTextBodies(mergeMessagePage(messages, added, older), added, []), batch);
  return evictTurns(next, context, older ? "newest" : "oldest", context?.currentTurnId ?? context?.preserveTurnId);
}

/** A page that closes a gap, or a part of it, says whether the device holds more behind it. */
function moveGap(messages: Message[], { page, more, messages: added = [] }: HistoryBatch): Message[] {
  if (!more || (page !== "older" && page !== "newer")) return messages;
  if (page === "older") {
    const first = messages.find((message) => !isUnsent(message));
    return mapChanged(messages, (message) =>
      withChanges(message, { olderMissing: (message === first && more.older) || undefined }),
    );
  }
  const last = added.at(-1)?.id;
  return mapChanged(messages, (message) => {
    const isEdge = last !== undefined && historyMessageIncludesSourceId(message, last);
    return withChanges(message, { newerMissing: (isEdge && more.newer) || undefined });
  });
}
