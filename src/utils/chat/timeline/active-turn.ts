import { mapChanged, withChanges } from "./changes.ts";
import { settleTurnMeta } from "./host.ts";
import type { ActiveTurnMeta } from "./batches.ts";
import type { Message } from "./records.ts";
import { isTerminal } from "./status-rank.ts";
import { resumeQuestionTargetPatch, snapshotAwaitingPatch } from "./waits.ts";

/* What a history answer says of the turn in flight. */

type Active = ActiveTurnMeta | null | undefined;

const isHostOf = (message: Message, { turnId }: ActiveTurnMeta) =>
  message.role === "agent" && message.turnId === turnId;

export function applyActiveTurnStart(messages: Message[], active: Active): Message[] {
  if (!active || active.startedAt === "unknown") return messages;
  const start = { turnStartedAt: active.startedAt };
  return mapChanged(messages, (host) =>
    isHostOf(host, active) ? withChanges(host, settleTurnMeta(host, start)) : host,
  );
}

export function applyActiveTurnAwaiting(messages: Message[], active: Active): Message[] {
  const { awaitingInteraction, awaitingQuestionItemId: questionItemId, liveSeq } = active ?? {};
  if (!active || awaitingInteraction === undefined) return messages;
  return mapChanged(messages, (host) => {
    if (!isHostOf(host, active)) return host;
    // The snapshot was taken before the host's last frame: what it says of waiting may be over, or not yet begun.
    if (liveSeq !== undefined && host.lastFanoutSeq !== undefined && liveSeq < host.lastFanoutSeq) return host;
    const waits = awaitingInteraction && !isTerminal(host);
    return withChanges(host, {
      ...snapshotAwaitingPatch(host, waits, questionItemId),
      ...resumeQuestionTargetPatch(host, waits, questionItemId, liveSeq),
    });
  });
}
