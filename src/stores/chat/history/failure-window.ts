import type { ChatState, HistoryLoadFailure } from "../state.ts";
import { without } from "#src/utils/without.ts";

const MOST_FAILURES = 64;

type Failures = ChatState["historyLoadFailureByConv"];

/** Enters a failure as the newest. The same window when there is no room, or the conversation is known to be gone. */
export function putHistoryLoadFailure(failures: Failures, convId: string, failure: HistoryLoadFailure): Failures {
  if (failures[convId]?.unavailable) return failures;
  const room = withRoom(without(failures, convId), () => false);
  return room ? { ...room, [convId]: failure } : failures;
}

/** Enters that a conversation is gone. Undefined when nothing else may be forgotten for it. */
export function putDenial(
  { historyLoadFailureByConv, activeConversationId, conversationsByAgent }: ChatState,
  convId: string,
): Failures | undefined {
  const listed = new Set(Object.values(conversationsByAgent).flatMap((rows) => rows.map(({ id }) => id)));
  // Nobody can come upon a conversation that is neither open nor listed, so it needn't be remembered.
  const room = withRoom(
    without(historyLoadFailureByConv, convId),
    (id) => id !== activeConversationId && !listed.has(id),
  );
  return room && { ...room, [convId]: { unavailable: true } };
}

/** Forgets the oldest failure that may pass by itself, or else the oldest denial that nobody needs. */
function withRoom(failures: Failures, isNeedless: (convId: string) => boolean): Failures | undefined {
  const entries = Object.entries(failures);
  if (entries.length < MOST_FAILURES) return failures;
  const least = entries.find(([, { unavailable }]) => !unavailable) ?? entries.find(([id]) => isNeedless(id));
  return least && without(failures, least[0]);
}
