import { mapChanged, withChanges } from "./changes.ts";
import type { LiveBatch } from "./batches.ts";
import type { AppActivity, Message, MessagePatch } from "./records.ts";
import { isTerminal } from "./status-rank.ts";

/** How many replies to one approval can be on their way. */
const PENDING_REPLY_CAP = 16;

/** A turn that is over, or has its answer, waits for nobody. */
export const NO_WAITS = {
  awaitingApproval: undefined,
  awaitingClarify: undefined,
  awaitingQuestionItemId: undefined,
  resumeQuestionTarget: undefined,
} satisfies MessagePatch;

const isWaitingHost = (message: Message, turnId: string) =>
  message.role === "agent" &&
  message.turnId === turnId &&
  (message.awaitingApproval !== undefined || message.awaitingClarify !== undefined);

/** The device confirmed an answer: the turn no longer waits for it. */
export function settleInteractionsForReply(messages: Message[], turnId: string, questionItemId?: string): Message[] {
  return mapChanged(messages, (host) => {
    if (!isWaitingHost(host, turnId)) return host;
    const waitsForAnother =
      questionItemId !== undefined &&
      host.awaitingQuestionItemId !== undefined &&
      host.awaitingQuestionItemId !== questionItemId;
    if (waitsForAnother) return host;
    return withChanges(host, NO_WAITS);
  });
}

export function markApprovalReply(messages: Message[], reply: NonNullable<LiveBatch["approvalReply"]>): Message[] {
  return mapChanged(messages, (host) => {
    const wait = host.awaitingApproval;
    if (!wait || host.role !== "agent" || host.turnId !== reply.turnId || isTerminal(host)) return host;
    const pending = wait.pendingReplyIds ?? [];
    if (reply.state !== "pending" && !pending.includes(reply.clientMsgId)) return host;
    const others = pending.filter((id) => id !== reply.clientMsgId);
    const now = reply.state === "pending" ? [...others, reply.clientMsgId].slice(-PENDING_REPLY_CAP) : others;
    const outcome = reply.state === "unmatched" ? "unmatched_approval" : wait.lastReplyOutcome;
    return withChanges(host, {
      awaitingApproval: {
        approvalId: wait.approvalId,
        ...(outcome && { lastReplyOutcome: outcome }),
        ...(now.length > 0 && { pendingReplyIds: now }),
      },
    });
  });
}

/** What a row tells of the agent's work: progress, spoken text, or nothing. */
function assistantOutputRole(kind: AppActivity["kind"]): "progress" | "text" | undefined {
  if (kind === "text") return "text";
  return kind === "thinking" || kind === "tool" || kind === "subagent" || kind === "todo" ? "progress" : undefined;
}

export function hasAssistantOutput(batch: LiveBatch, countText: boolean): boolean {
  if (batch.source === "local") return false;
  const kinds = [
    ...(batch.items ?? []).map((row) => row.kind),
    ...(batch.deltas ?? []).map((delta) => delta.kind ?? "thinking"),
    ...(batch.started ? [batch.started.kind] : []),
    ...(batch.completed ? [batch.completed.startRow.kind] : []),
  ];
  return kinds.some((kind) => {
    const role = assistantOutputRole(kind);
    return role === "progress" || (countText && role === "text");
  });
}

export function settlesApproval(host: Message, batch: LiveBatch): boolean {
  const wait = host.awaitingApproval;
  if (!wait || batch.turn?.awaitingApproval) return false;
  if (batch.approvalSettled !== undefined) return batch.approvalSettled === wait.approvalId;
  return batch.approvalContinuation === true || hasAssistantOutput(batch, !wait.pendingReplyIds?.length);
}

/** Ends the waits that the batch settles; the question leaves with the last of them. */
export function settleWaits(host: Message, batch: LiveBatch, approvalEnds: boolean): Message {
  const clarifyEnds = batch.clarifySettled !== undefined && batch.clarifySettled === host.awaitingClarify?.clarifyId;
  if (!approvalEnds && !clarifyEnds) return host;
  const awaitingApproval = approvalEnds ? undefined : host.awaitingApproval;
  const awaitingClarify = clarifyEnds ? undefined : host.awaitingClarify;
  const stillWaits = awaitingApproval !== undefined || awaitingClarify !== undefined;
  return withChanges(host, {
    awaitingApproval,
    awaitingClarify,
    awaitingQuestionItemId: stillWaits ? host.awaitingQuestionItemId : undefined,
  });
}

/** A snapshot's waiting flag, told in the same fields that live frames use. */
export function snapshotAwaitingPatch(
  host: Message,
  waits: boolean,
  questionItemId?: string,
): MessagePatch | undefined {
  const { awaitingApproval, awaitingClarify, awaitingQuestionItemId } = host;
  if (!waits) {
    return awaitingApproval || awaitingClarify || awaitingQuestionItemId !== undefined
      ? { awaitingApproval: undefined, awaitingClarify: undefined, awaitingQuestionItemId: undefined }
      : undefined;
  }
  if (awaitingApproval || awaitingClarify) {
    return awaitingQuestionItemId === questionItemId ? undefined : { awaitingQuestionItemId: questionItemId };
  }
  return {
    awaitingClarify: { clarifyId: "" },
    ...(questionItemId !== undefined && { awaitingQuestionItemId: questionItemId }),
  };
}

/** Which question a replayed frame asks again, up to the number that the snapshot reaches. */
export function resumeQuestionTargetPatch(
  host: Message,
  waits: boolean,
  questionItemId?: string,
  fanoutSeq?: number,
): MessagePatch | undefined {
  const current = host.resumeQuestionTarget;
  if (!waits) return current ? { resumeQuestionTarget: undefined } : undefined;
  if (questionItemId === undefined || fanoutSeq === undefined) return undefined;
  const known = current?.questionItemId === questionItemId ? current.untilFanoutSeq : undefined;
  if (known !== undefined && known >= fanoutSeq) return undefined;
  return { resumeQuestionTarget: { questionItemId, untilFanoutSeq: fanoutSeq } };
}
