import { placeInHistory } from "./history-sources.ts";
import type { Message } from "./records.ts";
import { isRunning } from "./status-rank.ts";

/**
 * Puts messages of several sources, each in its own order, into the order of the conversation. Stored rows are
 * numbered in that order. What isn't stored stays with its turn, else behind the message before it; what has only
 * just begun comes last.
 */
export function inConversationOrder(...groups: readonly Message[][]): Message[] {
  const all = groups.flat();
  const stored = new Map(all.map((message) => [message, placeInHistory(message)]));
  const turnEnds = new Map<string | undefined, number>();
  for (const [{ turnId }, place] of stored) {
    if (place !== undefined) turnEnds.set(turnId, Math.max(place, turnEnds.get(turnId) ?? 0));
  }
  turnEnds.delete(undefined);
  const hasJustBegun = justBegun(all);
  const ownPlace = (message: Message) =>
    stored.get(message) ?? turnEnds.get(message.turnId) ?? (hasJustBegun(message) ? Infinity : undefined);

  const placed = groups.flatMap((group) => {
    const places = group.map(ownPlace);
    let before = (places.find((place) => place !== undefined) ?? Infinity) - 0.5;
    return group.map((message, at) => {
      const place = places[at] ?? before;
      before = Math.max(place, turnEnds.get(message.turnId) ?? 0);
      return { message, place, behind: stored.get(message) === undefined ? 1 : 0 };
    });
  });
  placed.sort((a, b) => (a.place === b.place ? a.behind - b.behind : a.place - b.place));
  return placed.map(({ message }) => message);
}

/** Tells what belongs to a running turn or still waits to leave. */
function justBegun(messages: readonly Message[]): (message: Message) => boolean {
  const running = new Set(messages.filter(isRunning).map(({ turnId }) => turnId));
  running.delete(undefined);
  return (message) =>
    isRunning(message) ||
    message.userStatus === "queued" ||
    message.userStatus === "sending" ||
    running.has(message.turnId);
}
