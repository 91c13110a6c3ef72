import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { noteUnheardStop } from "../endings/cancelling.ts";
import { turnStopped } from "../endings/stopped.ts";
import { chatFlows } from "../flows.ts";
import { inOneStep } from "../going-on.ts";
import { turnFeedback } from "../turn-feedback.ts";
import { noteTurn } from "../turn-record.ts";
import { agentIdForConversation, getTurnIdForConv, isPendingTurn, ownerOfTurn } from "../turns.ts";

/**
 * Stops the running turn of a conversation, which is free again when the device has ended it. If nothing was answered
 * by then, the message goes back into the composer.
 */
export async function cancelCurrentTurn(
  convId: string,
  { restoreComposerState = true }: { restoreComposerState?: boolean } = {},
): Promise<void> {
  const turnId = getTurnIdForConv(convId);
  const agentId = agentIdForConversation(convId);
  if (!turnId || !agentId) return;
  const owner = ownerOfTurn(turnId);
  if (isPendingTurn(turnId)) {
    // It hasn't left yet, and whatever brings it on its way sees that its place is gone.
    turnFeedback.clearTurnFeedback(turnId);
    if (restoreComposerState) chatFlows.retractTurn(convId, turnId);
    if (owner) inOneStep(() => chatFlows.markUserMessageFailed(convId, owner.msgId, turnId));
    return;
  }
  turnStopped.tell(convId, turnId);
  // An answer may be on its way to this page: only the turn's end tells whether there is one.
  if (owner) noteTurn(turnId, { owner: { ...owner, goesBack: restoreComposerState } });
  chatFlows.markTurnCancelling(
    turnId,
    () => bailoutCancelledTurn(turnId, convId, agentId),
    // A socket can be dead and still look open. Meanwhile the agent would go on.
    () => cancelTargetTurnTransport(agentId, convId, turnId),
  );
  askToStop(convId, turnId);
}

/** Over the conversation's socket, else any other way. */
export function askToStop(convId: string, turnId: string): void {
  const isFocused = chatFlows.getChatConnectionBinding().sessionId === convId;
  if (isFocused && chatFlows.getChatClient().interrupt(turnId)) return;
  const agentId = agentIdForConversation(convId);
  if (agentId) cancelTargetTurnTransport(agentId, convId, turnId);
}

/** The device never said that the stopped turn has ended: it ends here, with what it has said. */
function bailoutCancelledTurn(turnId: string, convId: string, agentId: string): void {
  console.warn("[chat] cancel bailout: no turn.end after stop; sealing locally", turnId);
  noteUnheardStop(turnId);
  const data = { reason: "interrupt", session_id: convId, agent_id: agentId };
  chatFlows.applyChatEvent({ type: "turn.end", turn_id: turnId, data }, { sessionId: convId, by: "local" });
}

/** Stops a turn of a conversation that has no socket here: over one of its own, and over the device's API. */
function cancelTargetTurnTransport(agentId: string, convId: string, turnId: string): void {
  const area = "[target-agent-chat-bridge]";
  chatFlows
    .withTransientChatConnection(agentId, convId, (client) => client.interrupt(turnId))
    .then(
      (isSent) => isSent || console.warn(`${area} scoped WS cancel was not sent`),
      (error: unknown) => console.warn(`${area} scoped WS cancel failed`, error),
    );
  getCurrentLocalServerClient()
    ?.cancelChatTurn(agentId, convId, turnId)
    .catch((error: unknown) => console.warn(`${area} HTTP cancel fallback failed`, error));
}
