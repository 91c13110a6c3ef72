import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { agentIdForConversation, getTurnIdForConv, isPendingTurn, turnToUserMsg } from "../turns.ts";

/**
 * Stops the running turn of a conversation, which is free again when the device has ended it. As long as nothing was
 * answered, the message goes back into the composer.
 */
export async function cancelCurrentTurn(
  convId: string,
  { restoreComposerState = true }: { restoreComposerState?: boolean } = {},
): Promise<void> {
  const turnId = getTurnIdForConv(convId);
  const agentId = agentIdForConversation(convId);
  if (!turnId || !agentId) return;
  const owner = turnToUserMsg.get(turnId);
  const isPending = isPendingTurn(turnId);
  const askAnotherWay = () => cancelTargetTurnTransport(agentId, convId, turnId);
  if (!isPending) {
    // A socket can be dead and still look open. Meanwhile the agent would go on.
    chatFlows.markTurnCancelling(turnId, () => bailoutCancelledTurn(turnId, convId, agentId), askAnotherWay);
  }
  if (restoreComposerState) chatFlows.retractTurn(convId, turnId);
  if (isPending) {
    // It hasn't left yet, and whatever brings it on its way sees that its place is gone.
    if (owner) chatFlows.markUserMessageFailed(convId, owner.msgId, turnId);
    chatFlows.drainNextQueued(convId);
    return;
  }
  const isFocused = chatFlows.getChatConnectionBinding().sessionId === convId;
  if (!isFocused || !chatFlows.getChatClient().interrupt(turnId)) askAnotherWay();
}

/** The device never said that the stopped turn has ended: it ends here, with what it has said. */
function bailoutCancelledTurn(turnId: string, convId: string, agentId: string): void {
  console.warn("[chat] cancel bailout: no turn.end after stop; sealing locally", turnId);
  const data = { reason: "interrupt", session_id: convId, agent_id: agentId };
  chatFlows.applyChatEvent(
    { type: "turn.end", turn_id: turnId, ts: Date.now(), data },
    { sessionId: convId, by: "local" },
  );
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
