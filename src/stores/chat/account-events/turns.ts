import { boundedId, type ChatEvent } from "#shared/chat-protocol.ts";
import { isRecord } from "#shared/readers.ts";
import { notifyDesktopAgentTurn } from "../../notifications/agent-turns.ts";
import { endUnheardTurn } from "../endings/end-turn.ts";
import { turnEnded, turnStopped } from "../endings/stopped.ts";
import { chatFlows } from "../flows.ts";
import { accountHistoryStrictProfileObserved, admitHistory } from "../history/admission.ts";
import { tryQueueNow } from "../queue/send-later.ts";
import { useChatStore } from "../store.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { noteTurn, turnRecord } from "../turn-record.ts";
import { isActiveTurnInfo, useTurnStateStore } from "../turn-state.ts";
import { getTurnIdForConv, isPendingTurn, ownerOfTurn } from "../turns.ts";
import {
  isListed,
  refreshEndedChat,
  refreshOpenHistory,
  refreshSessionsForAgent,
  refreshUnlisted,
} from "./refreshes.ts";
import { noteRunningTurn, rememberSnapshot } from "./running.ts";
import { admitsAccountHistoryEvent, agentIdForSession, rememberEndedTurnScope, sessionOf } from "./scope.ts";

const SELF_CHECK_MS = 3000;

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

export function onTurnStart(event: ChatEvent): void {
  const { turn_id: turnId, ts, data } = event;
  const sessionId = boundedId(data["session_id"]);
  if (!sessionId || !admitsAccountHistoryEvent(sessionId, event) || !turnId) return;
  const agentId = boundedId(data["agent_id"]) ?? agentIdForSession(sessionId);
  if (!noteRunningTurn({ sessionId, turnId, agentId, ts }) || !agentId) return;
  chatFlows.confirmPendingDelivery(turnId, { agentId, sessionId });
  refreshUnlisted(agentId, sessionId);
  chatFlows.requestFocusedResumeFromLifecycle(agentId, sessionId, turnId);
}

export function onTurnProgress(event: ChatEvent): void {
  const { turn_id: turnId = "", ts, data } = event;
  const turns = useTurnStateStore.getState();
  const sessionId = turns.turnIdToSession.get(turnId);
  const phase = textOf(data["phase"]);
  if (!sessionId || !phase || !admitsAccountHistoryEvent(sessionId, event)) return;
  chatFlows.markTurnActivity(turnId);
  turns.applyTurnProgress(sessionId, phase, textOf(data["tool_name"]) || undefined, ts);
}

export function onTurnEnd(event: ChatEvent): void {
  const { reason } = event.data;
  tellOfEnd(event, reason === "error" ? "replyFailed" : reason === "interrupt" ? undefined : "answered");
}
export const onTurnError = (event: ChatEvent): void => tellOfEnd(event, "replyFailed");

/** Who has stopped a turn knows of it. */
function tellOfEnd(event: ChatEvent, ending: "replyFailed" | "answered" | undefined): void {
  turnEnded.tell();
  // An error can also say that the device hasn't taken the message: then there was no turn.
  const hadBegun = useTurnStateStore.getState().turnIdToSession.has(event.turn_id ?? "");
  const { sessionId, agentId } = endTurn(event, ending === "replyFailed") ?? {};
  if (!sessionId || !agentId) return;
  const text = textOf(event.data["final_text"]);
  // Without a word of it, the list knows better than a row that says nothing.
  const hasRow = text.trim() !== "" || isListed(agentId, sessionId);
  if (hasRow && (ending === "answered" || (ending && hadBegun)))
    chatFlows.markConversationActivity(agentId, sessionId, text, { ending });
  refreshUnlisted(agentId, sessionId);
}

/** Lets go of an ended turn, whoever started it, and goes on with what waited for it. */
function endTurn(event: ChatEvent, hasFailed: boolean): { sessionId: string; agentId: string | undefined } | undefined {
  const { turn_id: turnId, data } = event;
  if (!turnId) return undefined;
  const sessionId = sessionOf(event);
  if (!sessionId) {
    if (!accountHistoryStrictProfileObserved()) useTurnStateStore.getState().applyTurnEnd({ turn_id: turnId });
    return undefined;
  }
  const agentId = agentIdForSession(sessionId, turnId) ?? boundedId(data["agent_id"]);
  if (!admitsAccountHistoryEvent(sessionId, event, agentId)) return undefined;
  const reason = hasFailed ? "error" : data["reason"] === "interrupt" ? "interrupt" : "stop";
  if (reason === "interrupt") turnStopped.tell(sessionId, turnId);
  rememberEndedTurnScope(turnId, sessionId, agentId, reason);
  // What ended had begun.
  chatFlows.confirmPendingDelivery(turnId, { sessionId });
  if (agentId) chatFlows.settleFocusedResumeForEndedTurn(turnId);
  useTurnStateStore.getState().applyTurnEnd({ turn_id: turnId, session_id: sessionId });

  // The chat's own socket ends the turn that it follows, with all that still streams in.
  const isLocal = getTurnIdForConv(sessionId) === turnId;
  const wasBlocked = chatFlows.releaseConcurrentTurnBlocker(sessionId, turnId);
  if (!isLocal) {
    // The page took another turn for the one that runs, and won't hear of this one's end in any other way. An error can
    // also say that the device hasn't taken the message, which then leaves again.
    if (!hasFailed && ownerOfTurn(turnId)) endUnheardTurn(sessionId, turnId);
    if (!wasBlocked) chatFlows.flushCronAfterWinnerTurn(sessionId, turnId, undefined, { waitForBubble: !hasFailed });
  }
  if (agentId) {
    if (hasFailed || data["reason"] !== "interrupt") {
      const outcome = hasFailed ? "failed" : "completed";
      const ended = { eventId: `${turnId}:terminal`, sourceId: turnId, agentId, sessionId };
      void notifyDesktopAgentTurn({ ...ended, kind: "agent.task.done", outcome });
    }
    if (isLocal && !releaseUnfollowed(turnId, sessionId)) checkLocalTurnSoon(turnId, sessionId);
    if (!isLocal && !hasWholeAnswer(sessionId, turnId)) refreshEndedChat(sessionId, hasFailed);
  }
  return { sessionId, agentId };
}

const hasWholeAnswer = (sessionId: string, turnId: string): boolean =>
  useChatStore
    .getState()
    .messagesByConv[sessionId]?.some(
      (message) => message.role === "agent" && message.turnId === turnId && isTerminal(message),
    ) ?? false;

/** Out of sight there may be no other socket that would say so. */
const releaseUnfollowed = (turnId: string, sessionId: string): boolean =>
  !chatFlows.hasChatSocket(sessionId) && chatFlows.releaseBackgroundTurnTerminal(sessionId, turnId);

/** The account's socket says that a turn is over. The chat's own should say so, too; if it doesn't, it has missed it. */
function checkLocalTurnSoon(turnId: string, sessionId: string): void {
  if (turnRecord(turnId).check) return;
  const check = () => {
    noteTurn(turnId, { check: undefined });
    // A list of running turns may have been older than the turn, of which the device has told since.
    if (getTurnIdForConv(sessionId) !== turnId || useTurnStateStore.getState().turnIdToSession.has(turnId)) return;
    const agentId = agentIdForSession(sessionId, turnId);
    if (!agentId) return;
    if (chatFlows.getChatConnectionBinding().sessionId === sessionId)
      chatFlows.requestFocusedTurnSelfCheck(agentId, sessionId, turnId);
    else chatFlows.releaseBackgroundTurnTerminal(sessionId, turnId);
    refreshSessionsForAgent(agentId);
  };
  noteTurn(turnId, { check: setTimeout(check, SELF_CHECK_MS) });
}

/** Some devices name what they have nothing to say of. */
const withoutBlanks = (row: unknown): unknown =>
  isRecord(row) ? Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null && value !== "")) : row;

/** The device lists all turns that run. Whatever else seemed to run has ended unheard. */
export function onTurnSnapshot({ ts = -Infinity, data }: ChatEvent): void {
  const rows = Array.isArray(data["active"]) ? data["active"] : [];
  const active = rows
    .map(withoutBlanks)
    .filter(isActiveTurnInfo)
    .filter((value) => {
      const { session_id: convId, agent_id: agentId } = value;
      return admitHistory({ source: "account-snapshot-row", value, convId, agentId }) !== undefined;
    })
    .map((turn) => ({ ...turn, agent_id: turn.agent_id ?? agentIdForSession(turn.session_id) }));
  const turnIds = new Set(active.map(({ turn_id }) => turn_id));
  rememberSnapshot({ at: ts, turnIds });
  const before = useTurnStateStore.getState().turnIdToSession;
  useTurnStateStore.getState().applyTurnSnapshot(active);

  for (const { sessionId, turnId } of chatFlows.releaseAbsentConcurrentTurnBlockers(turnIds)) {
    const isShown = useChatStore.getState().activeConversationId === sessionId;
    chatFlows.flushCronAfterWinnerTurn(sessionId, turnId, undefined, { waitForBubble: isShown });
  }
  const unheard = [...before].filter(([turnId]) => !turnIds.has(turnId));
  for (const [, sessionId] of unheard) refreshOpenHistory(sessionId);
  if (unheard.length) turnEnded.tell();
  for (const sessionId of Object.keys(useChatStore.getState().messageQueue)) tryQueueNow(sessionId);
  for (const [sessionId, turnId] of useChatStore.getState().turnIdBySession)
    if (!isPendingTurn(turnId) && !turnIds.has(turnId)) checkLocalTurnSoon(turnId, sessionId);
}
