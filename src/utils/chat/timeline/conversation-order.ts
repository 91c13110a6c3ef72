import { placeInHistory } from "./history-sources.ts";
import type { Message } from "./records.ts";
import { isRunning } from "./status-rank.ts";

/**
 * Puts messages of several sources, each in its own order, into the order of the conversation. Stored rows are
 * numbered in that order. What isn't stored stays with its turn, else behind the message before it; what has only
 * just begun, or still waits to leave, comes last.
 */
export function inConversationOrder(...groups: readonly Message[][]): Message[] {
  const all = groups.flat();
  const stored = new Map(all.map((message) => [message, placeInHistory(message)]));
  const turnEnds = new Map<string | undefined, number>();
  for (const [{ turnId }, place] of stored) {
    if (place !== undefined) turnEnds.set(turnId, Math.max(place, turnEnds.get(turnId) ?? 0));
  }
  turnEnds.delete(undefined);
  const running = new Set(all.filter(isRunning).map(({ turnId }) => turnId));
  running.delete(undefined);

  const placed = groups.flatMap((group) => {
    const places = group.map((message) => stored.get(message) ?? turnEnds.get(message.turnId));
    let before = Infinity;
    // A turn that seems to run although later ones are stored has ended unheard.
    const next = places.map(() => Infinity);
    for (let at = group.length - 1; at >= 0; at--) {
      next[at] = before;
      before = places[at] ?? before;
    }
    before -= 0.5;
    return group.map((message, at) => {
      const runs = isRunning(message) || running.has(message.turnId);
      const place = places[at] ?? (waitsToLeave(message) ? Infinity : runs ? (next[at] as number) - 0.5 : before);
      before = Math.max(place, turnEnds.get(message.turnId) ?? 0);
      return { message, place, behind: stored.get(message) === undefined ? 1 : 0 };
    });
  });
  placed.sort((a, b) => (a.place === b.place ? a.behind - b.behind : a.place - b.place));
  return placed.map(({ message }) => message);
}

const waitsToLeave = ({ userStatus }: Message) => userStatus === "queued" || userStatus === "sending";
