import { highest, withChanges } from "./changes.ts";
import type { Message, MessagePatch } from "./records.ts";
import { rankOfHost, timelineStatusRank } from "./status-rank.ts";

/** The host with the patch merged in, or nothing when the patch is older than what the host shows. */
export function patchHost(host: Message, patch: MessagePatch): Message | undefined {
  const incoming = patch.historyStatus ?? patch.agentStatus;
  if (incoming !== undefined && (host.historyStatus ?? host.agentStatus) !== undefined) {
    const [rank, current] = [timelineStatusRank(incoming), rankOfHost(host)];
    if (rank < current) return undefined;
    const isOld =
      host.updatedSeq !== undefined && patch.updatedSeq !== undefined && patch.updatedSeq <= host.updatedSeq;
    if (rank === current && isOld) return undefined;
  }
  return withChanges(host, {
    ...patch,
    ...settleTurnMeta(host, patch),
    lastFanoutSeq: highest(host.lastFanoutSeq, patch.lastFanoutSeq),
  });
}

type TurnMeta = Pick<MessagePatch, "turnStartedAt" | "turnClockOffsetMs" | "turnFinishedAt" | "turnFinishedAtSource">;

/**
 * Start and clock offset of a turn are set once. Its end and where that comes from travel together; only an end
 * that the device stated itself replaces another.
 */
export function settleTurnMeta(first: TurnMeta, second: TurnMeta): TurnMeta {
  const corrected =
    first.turnFinishedAt === undefined ||
    (first.turnFinishedAtSource !== "server" &&
      second.turnFinishedAt !== undefined &&
      second.turnFinishedAtSource === "server");
  const end = corrected ? second : first;
  return {
    turnStartedAt: first.turnStartedAt ?? second.turnStartedAt,
    turnClockOffsetMs: first.turnClockOffsetMs ?? second.turnClockOffsetMs,
    turnFinishedAt: end.turnFinishedAt,
    turnFinishedAtSource: end.turnFinishedAt === undefined ? undefined : end.turnFinishedAtSource,
  };
}
