import { rowsOf } from "../timeline/host-rows.ts";
import type { LiveBatch } from "../timeline/batches.ts";
import type { Message, MessagePatch } from "../timeline/records.ts";
import { validItemId } from "./wire-items.ts";

type Data = Record<string, unknown>;
type TargetTable = ReadonlyMap<string, string>;

/** How many questions of one turn keep the item that their answers refer to. */
const QUESTION_TARGET_CAP = 32;

/** An approval or a question opens with "pending" or without a state; any other word ends it. */
function interactionFrame(id: unknown, state: unknown): { id: string; opens: boolean } | undefined {
  if (!validItemId(id)) return undefined;
  return { id, opens: state === undefined || state === null || state === "" || state === "pending" };
}

/** The question was asked by the last text that the turn has shown. */
function interactionQuestionItemId(host: Message | undefined): string | undefined {
  const texts = host ? rowsOf(host).filter((row) => row.kind === "text" && row.visible !== false && row.itemId) : [];
  return texts.at(-1)?.itemId;
}

/** A wait that a snapshot told of, without saying for what. */
const waitsForUnknown = (host: Message | undefined) => host?.awaitingClarify?.clarifyId === "";

/** The item that answers refer to. What the device stated counts before what was remembered here. */
export function frozenQuestionTarget(
  id: string,
  pendingId: string | undefined,
  host: Message | undefined,
  table: TargetTable | undefined,
  replayTarget?: string,
): { questionItemId?: string; table?: TargetTable } {
  const questionItemId =
    (pendingId === id ? host?.awaitingQuestionItemId : undefined) ??
    replayTarget ??
    (waitsForUnknown(host) ? host?.awaitingQuestionItemId : undefined) ??
    table?.get(id) ??
    interactionQuestionItemId(host);
  if (questionItemId === undefined) return {};
  if (table?.get(id) === questionItemId) return { questionItemId };
  const others = [...(table ?? [])].filter(([other]) => other !== id).slice(1 - QUESTION_TARGET_CAP);
  return { questionItemId, table: new Map([...others, [id, questionItemId]]) };
}

type Settled = Pick<LiveBatch, "approvalSettled" | "clarifySettled">;

export function approvalFrameBatch(
  data: Data,
  host: Message | undefined,
  replayTarget?: string,
): Settled | { turn: MessagePatch } | undefined {
  const frame = interactionFrame(data["approval_id"], data["state"]);
  if (!frame) return undefined;
  const { id, opens } = frame;
  if (!opens) return { approvalSettled: id };
  const current = host?.awaitingApproval;
  const target = frozenQuestionTarget(id, current?.approvalId, host, host?.approvalQuestionTarget, replayTarget);
  return {
    turn: {
      awaitingApproval: current?.approvalId === id ? current : { approvalId: id },
      awaitingQuestionItemId: target.questionItemId,
      ...(target.table && { approvalQuestionTarget: target.table }),
      ...(waitsForUnknown(host) && { awaitingClarify: undefined }),
    },
  };
}

export function clarifyFrameBatch(
  data: Data,
  host: Message | undefined,
  replayTarget?: string,
): Settled | { turn: MessagePatch } | undefined {
  const frame = interactionFrame(data["clarify_id"], data["state"]);
  if (!frame) return undefined;
  const { id, opens } = frame;
  if (!opens) return { clarifySettled: id };
  const pendingId = host?.awaitingClarify?.clarifyId;
  const target = frozenQuestionTarget(id, pendingId, host, host?.clarifyQuestionTarget, replayTarget);
  return {
    turn: {
      awaitingClarify: { clarifyId: id },
      awaitingQuestionItemId: target.questionItemId,
      ...(target.table && { clarifyQuestionTarget: target.table }),
    },
  };
}
