import { plainRecord } from "#shared/readers.ts";
import { reduce } from "../timeline/reduce.ts";
import type {
  ActiveTurnMeta,
  AttachmentUpsert,
  HistoryBatch,
  LiveKnowledge,
  TailBatch,
  WindowContext,
} from "../timeline/batches.ts";
import type { Message } from "../timeline/records.ts";
import { activeTurnMeta } from "./history-active-turn.ts";
import {
  attachmentActivity,
  deltaActivityItems,
  deltaCreditErrorPatches,
  deltaMessagesToAppMessages,
} from "./history-delta.ts";
import { toAppMessages } from "./history-messages.ts";
import { storedRows } from "./stored-rows.ts";
import { someText } from "./wire-items.ts";

/*
 * The device's history answers as batches for the reducer. An answer may be late: what the screen has seen since
 * stays. Held-back increments must have been reduced first.
 */

/** Of the turn in flight a device may have stored only finished steps so far. It hasn't ended all the same. */
const withTurnInFlight = (messages: Message[], active: ActiveTurnMeta | undefined): Message[] =>
  messages.map((message) =>
    message.role === "agent" && message.turnId === active?.turnId && message.turnId && !message.content
      ? { ...message, agentStatus: "streaming" }
      : message,
  );

/** The newest page, which takes the place of the list. */
export function tailBatch(answer: unknown, context?: WindowContext, live?: LiveKnowledge): TailBatch {
  const page = plainRecord(answer) ?? {};
  const activeTurn = activeTurnMeta(page["active_turn"]);
  return {
    source: "tail",
    snapshot: withTurnInFlight(toAppMessages(storedRows(page, "messages", context?.currentTurnId)), activeTurn),
    more: { older: page["has_more"] === true },
    activeTurn: activeTurn ?? null,
    ...(context && { context }),
    ...(live && { live }),
  };
}

export function pageBatch(answer: unknown, page: "around" | "older" | "newer", context?: WindowContext): HistoryBatch {
  const read = plainRecord(answer) ?? {};
  const activeTurn = activeTurnMeta(read["active_turn"]);
  return {
    source: "pagination",
    page,
    messages: withTurnInFlight(toAppMessages(storedRows(read, "messages", context?.currentTurnId)), activeTurn),
    more: { older: read["has_more"] === true, newer: read["has_more_newer"] === true },
    activeTurn: activeTurn ?? null,
    ...(context && { context }),
  };
}

/** A page of one turn's rows. It is complete when it is the turn's last and those before it are in the list. */
export function activitiesBatch(answer: unknown, context?: WindowContext): HistoryBatch {
  const read = plainRecord(answer) ?? {};
  const rows = storedRows(read, "activities");
  const truncated = read["truncated"] === true;
  return {
    source: "pagination",
    activityPage: { turnId: someText(read["turn_id"]) ?? "", complete: !truncated, truncated },
    turnItems: deltaActivityItems(rows),
    attachmentUpserts: cardsOf(rows),
    ...(context && { context }),
  };
}

/** What changed on the device since the last load. */
export function reduceDelta(messages: Message[], answer: unknown, context?: WindowContext): Message[] {
  const delta = plainRecord(answer) ?? {};
  const told = storedRows(delta, "messages", context?.currentTurnId);
  // Some devices tell of a turn's steps among the messages.
  const rows = [...storedRows(delta, "activities", context?.currentTurnId), ...told];
  const activeTurn = activeTurnMeta(delta["active_turn"]);
  const merged = reduce(messages, {
    source: "delta",
    messages: withTurnInFlight(deltaMessagesToAppMessages(told), activeTurn),
    turnItems: deltaActivityItems(rows),
    attachmentUpserts: cardsOf(rows),
    truncated: delta["truncated"] === true,
    activeTurn: activeTurn ?? null,
    ...(context && { context }),
  });
  return deltaCreditErrorPatches(rows, merged, messages).reduce(reduce, merged);
}

function cardsOf(rows: readonly unknown[]): AttachmentUpsert[] {
  return rows.flatMap((row) => {
    const attachment = attachmentActivity(row);
    return attachment ? [{ attachment, turnId: String(plainRecord(row)?.["turn_id"]) }] : [];
  });
}
