import { boundedId, isItemId, isSequence } from "#shared/chat-protocol.ts";
import { cut } from "#shared/cut.ts";
import { isRecord } from "#shared/readers.ts";
import type { SteerFact } from "../timeline/batches.ts";

export type SteerFields = {
  text: string;
  steerId?: string;
  clientMsgId?: string;
  phase?: "admitted" | "applied";
  index?: number;
};

const MAX_STEER_CHARS = 32_768;
const MAX_STEER_CLIENT_MSG_ID_CHARS = 256;

/** A steer as live frames and stored rows describe it. A malformed one is no steer, never half a one. */
export function steerFields(value: unknown, sourceIndex?: number): SteerFields | undefined {
  if (!isRecord(value) || typeof value["text"] !== "string" || value["text"].trim() === "") return undefined;
  const steerId = boundedId(value["steer_id"]);
  const clientMsgId = boundedId(value["client_msg_id"], MAX_STEER_CLIENT_MSG_ID_CHARS);
  if (isPresent(value["client_msg_id"]) && !clientMsgId) return undefined;

  const phase = value["phase"] === "admitted" || value["phase"] === "applied" ? value["phase"] : undefined;
  if (isPresent(value["phase"]) && (!phase || !isItemId(steerId))) return undefined;

  const ownIndex = isPresent(value["index"]) ? value["index"] : undefined;
  const index = sourceIndex ?? ownIndex;
  const contradicts = sourceIndex !== undefined && ownIndex !== undefined && sourceIndex !== ownIndex;
  if (phase === "applied" && (!isSequence(index) || contradicts)) return undefined;

  return {
    text: cut(value["text"], MAX_STEER_CHARS),
    ...(steerId && { steerId }),
    ...(clientMsgId && { clientMsgId }),
    ...(phase && { phase }),
    ...(phase !== "admitted" && isSequence(index) && { index }),
  };
}

const isPresent = (value: unknown) => value !== undefined && value !== null;

/** The fact that a live steer frame states. The frame's type says the phase, save for a dropped steer's old one. */
export function liveSteerFact(
  turnId: string | undefined,
  phase: SteerFact["phase"],
  data: unknown,
): SteerFact | undefined {
  if (!turnId || !isRecord(data)) return undefined;
  const fields = steerFields(phase === "dropped" ? data : { ...data, phase });
  if (!fields || !isItemId(fields.steerId)) return undefined;
  return { turnId, ...fields, steerId: fields.steerId, phase };
}
