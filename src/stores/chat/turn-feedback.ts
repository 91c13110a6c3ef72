import { boundedCopy } from "#shared/bounded-map.ts";
import { boundedId } from "#shared/chat-protocol.ts";
import { useChatStore } from "./store.ts";
import { PENDING_TURN_PREFIX } from "#src/utils/chat/turn-intent.ts";
import { agentIdForConversation, isUserMessage } from "./turns.ts";

export type TurnFeedbackPhase = "preparing" | "accepted_waiting" | "recovering";

/** What the chat says of a turn between Send and its first output. */
export type TurnFeedback = {
  /** The device's turn, or "pending-" and the message id while it has none. */
  turnId: string;
  /** The message under which it is shown. */
  anchorUserMsgId?: string;
  /** Null while the conversation is still being made. */
  convId: string | null;
  agentId: string;
  phase: TurnFeedbackPhase;
  startedAt: number;
  /** The user's text, as long as no message shows it. */
  displayContent?: string;
  reason?: string;
};

/** How an ended turn was last drawn. */
export type TerminalPaint = { turnId: string; convId: string; status: "done" | "error" };

/** What remains; the very same map when all of it does. */
function without<V>(map: ReadonlyMap<string, V>, goes: (value: V) => boolean): ReadonlyMap<string, V> {
  const kept = [...map].filter(([, value]) => !goes(value));
  return kept.length === map.size ? map : new Map(kept);
}

function drop(goes: (feedback: TurnFeedback) => boolean): void {
  useChatStore.setState(({ feedbackPhaseByTurn: all }) => ({ feedbackPhaseByTurn: without(all, goes) }));
}

function dropPaint(goes: (paint: TerminalPaint) => boolean): void {
  useChatStore.setState(({ terminalPaintByTurn: all }) => ({ terminalPaintByTurn: without(all, goes) }));
}

const textOf = (convId: string, userMsgId: string): string | undefined =>
  useChatStore.getState().messagesByConv[convId]?.findLast(isUserMessage(userMsgId))?.content;

/** What the chat says of its turns between Send and the first word of the answer, and how it drew their end. */
export const turnFeedback = {
  setTurnFeedback(
    turnId: string,
    convId: string | null,
    phase: TurnFeedbackPhase,
    reason?: string,
    agentId?: string,
    displayContent?: string,
  ): boolean {
    if (!boundedId(turnId) || (convId !== null && !boundedId(convId))) return false;
    useChatStore.setState(({ feedbackPhaseByTurn }) => {
      const previous = feedbackPhaseByTurn.get(turnId);
      const anchor = previous?.anchorUserMsgId ?? messageOfPendingTurn(turnId);
      const content = previous?.displayContent || displayContent;
      const feedback: TurnFeedback = {
        turnId,
        ...(anchor && { anchorUserMsgId: anchor }),
        convId,
        agentId: previous?.agentId || agentId || (convId && agentIdForConversation(convId)) || "",
        phase,
        startedAt: previous?.startedAt ?? Date.now(),
        ...(content && { displayContent: content }),
        ...(reason && { reason }),
      };
      return { feedbackPhaseByTurn: boundedCopy(feedbackPhaseByTurn).set(turnId, feedback) };
    });
    return true;
  },

  /** The turn has got its name from the device. */
  rekeyTurnFeedback(pendingTurnId: string, turnId: string, convId: string): void {
    useChatStore.setState(({ feedbackPhaseByTurn }) => {
      const feedback = feedbackPhaseByTurn.get(pendingTurnId);
      if (feedback?.convId !== convId) return {};
      const userMsgId = messageOfPendingTurn(pendingTurnId);
      const displayContent = feedback.displayContent ?? (userMsgId && textOf(convId, userMsgId));
      const next = boundedCopy(feedbackPhaseByTurn);
      next.delete(pendingTurnId);
      next.set(turnId, { ...feedback, turnId, ...(displayContent && { displayContent }) });
      return { feedbackPhaseByTurn: next };
    });
  },

  clearTurnFeedback: (turnId: string): void => drop((feedback) => feedback.turnId === turnId),
  clearTurnFeedbackForConv: (convId: string): void => drop((feedback) => feedback.convId === convId),
  clearProvisionalTurnFeedbackForAgent(agentId: string): void {
    if (agentId) drop((feedback) => feedback.convId === null && feedback.agentId === agentId);
  },
  clearProvisionalTurnFeedback(turnId: string, agentId: string): boolean {
    let removed = false;
    const goes = (feedback: TurnFeedback) =>
      feedback.turnId === turnId && feedback.convId === null && feedback.agentId === agentId;
    if (turnId && agentId) drop((feedback) => goes(feedback) && (removed = true));
    return removed;
  },

  setTerminalPaintProjection(turnId: string, convId: string, status: TerminalPaint["status"]): void {
    if (!turnId || !convId) return;
    useChatStore.setState(({ terminalPaintByTurn }) => {
      const paint = { turnId, convId, status };
      // A known turn keeps its place.
      return {
        terminalPaintByTurn: terminalPaintByTurn.has(turnId)
          ? new Map(terminalPaintByTurn).set(turnId, paint)
          : boundedCopy(terminalPaintByTurn).set(turnId, paint),
      };
    });
  },
  clearTerminalPaintProjection: (turnId: string): void => dropPaint((paint) => paint.turnId === turnId),
  clearTerminalPaintProjectionsForConv: (convId: string): void => dropPaint((paint) => paint.convId === convId),
};

const messageOfPendingTurn = (turnId: string) =>
  turnId.startsWith(PENDING_TURN_PREFIX) ? turnId.slice(PENDING_TURN_PREFIX.length) : undefined;
