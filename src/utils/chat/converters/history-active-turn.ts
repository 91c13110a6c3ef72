import { flag, plainRecord } from "#shared/readers.ts";
import { isSequence, validTime } from "#shared/chat-protocol.ts";
import type { ActiveTurnMeta } from "../timeline/batches.ts";
import { someText, validItemId } from "./wire-items.ts";

/** The turn in flight as the answer to a resume tells of it. */
export function resumeAckTurnMeta(raw: unknown): ActiveTurnMeta | undefined {
  const data = plainRecord(raw);
  return data?.["in_flight"] === true ? turnMeta(data, data["latest_fanout_seq"]) : undefined;
}

/** The turn in flight as a history answer tells of it. */
export function activeTurnMeta(raw: unknown): ActiveTurnMeta | undefined {
  const data = plainRecord(raw);
  return data && turnMeta(data, data["live_seq"]);
}

function turnMeta(data: Record<string, unknown>, liveSeq: unknown): ActiveTurnMeta | undefined {
  const turnId = someText(data["turn_id"]);
  const question = data["awaiting_question_item_id"];
  const startedAt = data["started_at"];
  const awaitingInteraction = validItemId(question) || flag(data["awaiting_interaction"]);
  return turnId === undefined
    ? undefined
    : {
        turnId,
        startedAt: validTime(startedAt) ? startedAt : "unknown",
        ...(awaitingInteraction !== undefined && { awaitingInteraction }),
        ...(validItemId(question) && { awaitingQuestionItemId: question }),
        ...(isSequence(liveSeq) && { liveSeq }),
      };
}
