import { boundedId, type ChatEvent, ENDED_TURN_MEMORY_MS } from "#shared/chat-protocol.ts";
import { isTurnRecentlyEnded } from "../endings/ended-turns.ts";
import { admitHistory } from "../history/admission.ts";
import { type EndReason, noteTurn, type Turn, turnRecord } from "../turn-record.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { agentIdForConversation, ownerOfTurn } from "../turns.ts";
import { refreshOpenHistory } from "./refreshes.ts";

/** Whose a frame is. Frames leave out what an earlier one has said, also when the turn has ended since. */

export function rememberEndedTurnScope(
  turnId: string,
  sessionId: string,
  agentId: string | undefined,
  reason: EndReason,
): void {
  noteTurn(turnId, { endedIn: { sessionId, agentId, reason, until: Date.now() + ENDED_TURN_MEMORY_MS } });
}

function endedTurnScope(turnId: string | undefined): Turn["endedIn"] {
  const { endedIn } = turnRecord(turnId);
  return endedIn && endedIn.until > Date.now() ? endedIn : undefined;
}

/** Whether any socket of this page has said that the turn is over. */
export const isTurnRecentlyEndedByAnyClient = (turnId: string): boolean =>
  endedTurnScope(turnId) !== undefined || isTurnRecentlyEnded(turnId);

export const turnOf = ({ turn_id, data }: ChatEvent): string | undefined => turn_id ?? boundedId(data["turn_id"]);

export const sessionOfTurn = (turnId: string | undefined): string | undefined =>
  turnId === undefined
    ? undefined
    : (useTurnStateStore.getState().turnIdToSession.get(turnId) ?? endedTurnScope(turnId)?.sessionId);

export const sessionOf = (event: ChatEvent): string | undefined =>
  boundedId(event.data["session_id"]) ?? sessionOfTurn(turnOf(event));

export function agentIdForSession(sessionId: string, turnId?: string): string | undefined {
  const known = useTurnStateStore.getState().agentBySession.get(sessionId) ?? agentIdForConversation(sessionId);
  if (known || turnId === undefined) return known ?? undefined;
  const starter = ownerOfTurn(turnId);
  const ended = endedTurnScope(turnId);
  const owners = new Set([
    ...(starter?.convId === sessionId ? [starter.agentId] : []),
    ...(ended?.agentId !== undefined && ended.sessionId === sessionId ? [ended.agentId] : []),
  ]);
  return owners.size === 1 ? [...owners][0] : undefined;
}

/** Whether the frame may change what is known of the session. One of an older transcript may not. */
export function admitsAccountHistoryEvent(
  sessionId: string,
  event: ChatEvent,
  agentId = agentIdForSession(sessionId),
): boolean {
  const admitted = admitHistory({ source: "account-event", value: event, convId: sessionId, agentId });
  if (admitted === "replaced") refreshOpenHistory(sessionId);
  return admitted !== undefined;
}
