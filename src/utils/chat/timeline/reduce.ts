import { withProjectedBody } from "./body.ts";
import { mergeAttachmentUpserts } from "./cards.ts";
import { highest, withChanges } from "./changes.ts";
import { patchHost } from "./host.ts";
import { rowsOf } from "./host-rows.ts";
import {
  applyCompleted,
  applyDelta,
  applyReopen,
  applySeal,
  applyStarted,
  applyWithdrawal,
  endOpenThinking,
  upsertLiveItem,
  withOpenItem,
} from "./live-rows.ts";
import { reduceHistory } from "./pages.ts";
import type { ActivityDelta, LiveBatch, TimelineBatch } from "./batches.ts";
import type { Message } from "./records.ts";
import { isRunning } from "./status-rank.ts";
import { applySteerFact } from "./steers.ts";
import { reduceTailSnapshot } from "./tail.ts";
import { withNewestTodos } from "./turn-items.ts";
import { markApprovalReply, settleInteractionsForReply, settlesApproval, settleWaits } from "./waits.ts";

/**
 * The only writer of a conversation's turns: live frames, replayed ones, stored pages and the store's own decisions
 * all go through here. Answers the same list when nothing changed.
 *
 * Increments may be held back and come together, but they must have gone through before any stored page does.
 */
export function reduce(messages: Message[], batch: TimelineBatch): Message[] {
  switch (batch.source) {
    case "tail":
      return reduceTailSnapshot(messages, batch);
    case "delta":
    case "pagination":
      return reduceHistory(messages, batch);
    default:
      return reduceLive(messages, batch);
  }
}

function reduceLive(messages: Message[], batch: LiveBatch): Message[] {
  let next = messages;
  if (batch.approvalReply) next = markApprovalReply(next, batch.approvalReply);
  else if (batch.replyInTurn) next = settleInteractionsForReply(next, batch.replyInTurn, batch.replyToQuestionItemId);
  return reduceHost(next, batch);
}

function reduceHost(messages: Message[], batch: LiveBatch): Message[] {
  let next = batch.steer ? applySteerFact(messages, batch.steer, batch.host?.id) : messages;
  if (batch.host) {
    const { id, create } = batch.host;
    const at = next.findLastIndex((message) => message.id === id);
    const host = next[at] ?? create;
    const changed = host && changeHost(host, batch, next);
    if (at < 0 && changed) next = [...next, changed];
    else if (changed && changed !== host) next = next.with(at, changed);
  }
  return batch.attachmentUpserts ? mergeAttachmentUpserts(next, batch.attachmentUpserts) : next;
}

/** A refused patch leaves the host's facts as they are; rows and waits have rules of their own. */
function changeHost(host: Message, batch: LiveBatch, messages: Message[]): Message {
  let next = batch.turn ? (patchHost(host, batch.turn) ?? host) : host;
  if (batch.replace) next = withChanges(next, batch.replace);
  const before = next;
  next = changeText(next, batch, messages);

  const isRepetition = next === before && batch.approvalSettled === undefined && !batch.approvalContinuation;
  next = settleWaits(next, batch, !isRepetition && settlesApproval(host, batch));
  if (next !== before && next.agentStatus === "thinking" && showsWork(batch)) {
    next = { ...next, agentStatus: "streaming" };
  }
  return isRunning(host) && !isRunning(next) ? withProjectedBody(next) : next;
}

/** What the turn says and does: its rows, and the body of replies that come without items. */
function changeText(host: Message, batch: LiveBatch, messages: Message[]): Message {
  const { items = [], started, completed, deltas = [], reopen, seal, withdrawText } = batch;
  if (!(items.length || started || completed || deltas.length || reopen || seal || withdrawText)) return host;
  const rows = [...rowsOf(host)];
  let body = host;
  let changed = false;
  for (const item of items) changed = upsertLiveItem(rows, item) || changed;
  if (started) changed = applyStarted(rows, started) || changed;
  if (completed) changed = applyCompleted(rows, completed) || changed;
  for (const given of deltas) {
    const delta = withOpenItem(rows, given);
    if (!delta) continue;
    const told = delta.kind === "text" && !delta.itemId ? withBodyText(body, delta) : body;
    if (told !== body) changed = endOpenThinking(rows, delta) || changed;
    else changed = applyDelta(rows, delta, host.id) || changed;
    body = told;
  }
  if (withdrawText) {
    changed = applyWithdrawal(rows, withdrawText.lastFanoutSeq) || changed;
    body = withoutBodyText(body, withdrawText.lastFanoutSeq);
  }
  if (reopen) changed = applyReopen(rows, reopen) || changed;
  if (seal) changed = applySeal(rows, seal) || changed;
  if (!changed && body === host) return host;
  const reach = deltas.reduce((reached, delta) => highest(reached, delta.lastFanoutSeq), host.lastFanoutSeq);
  const next: Message = {
    ...body,
    ...(changed && { activities: rows }),
    ...(reach !== undefined && { lastFanoutSeq: reach }),
  };
  return items.some(({ kind }) => kind === "todo") ? withNewestTodos(next, rowsOf(host), messages) : next;
}

/** Text and tools end the thinking before the reply. */
function showsWork({ source, items, deltas, started }: LiveBatch): boolean {
  const kinds = [...(items ?? []), ...(deltas ?? []), ...(started ? [started] : [])].map(({ kind }) => kind);
  return source !== "local" && (kinds.includes("text") || kinds.includes("tool"));
}

/** Text without an item is the reply's own body. The stored end of a turn can be faster than its last words. */
function withBodyText(host: Message, { text, lastFanoutSeq }: ActivityDelta): Message {
  const { streamingContent = "", streamingFanoutSeq, historyBodyAuthority: stored } = host;
  const known = streamingFanoutSeq ?? (isRunning(host) ? undefined : stored?.lastFanoutSeq);
  if (lastFanoutSeq !== undefined && lastFanoutSeq <= (known ?? -1)) return host;
  const reach = highest(streamingFanoutSeq, lastFanoutSeq);
  return {
    ...host,
    streamingContent: streamingContent + text,
    ...(reach !== undefined && { streamingFanoutSeq: reach }),
  };
}

function withoutBodyText(host: Message, fanoutSeq: number | undefined): Message {
  if (host.streamingContent === undefined || (fanoutSeq ?? Infinity) <= (host.streamingFanoutSeq ?? -1)) return host;
  return withChanges(host, { streamingContent: "", streamingFanoutSeq: highest(host.streamingFanoutSeq, fanoutSeq) });
}
