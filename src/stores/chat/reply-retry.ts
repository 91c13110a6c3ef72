import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTurnAnswerMessage } from "#src/utils/chat/turn-intent.ts";
import type { TurnOwner } from "./turn-record.ts";

const AGENT_CALL = "agent_call_request";

/** Whether this message set the turn going, rather than answering or steering it. */
export function isTurnTriggerMessage(message: Message, turnId: string): boolean {
  return (
    message.role === "user" &&
    message.turnId === turnId &&
    message.visible !== false &&
    message.outboundIntent?.kind !== "steer" &&
    message.steerPhase === undefined &&
    message.userStatus !== "steered" &&
    !isTurnAnswerMessage(message) &&
    (message.messageKind === undefined || message.messageKind === AGENT_CALL)
  );
}

/** The message to send again for a reply. Without certainty which it is, none: a wrong one would run something else. */
export function findReplyRetryInput(
  messages: readonly Message[],
  replyIndex: number,
  convId: string,
  ownerOfTurn: (turnId: string) => TurnOwner | undefined,
): Message | undefined {
  const turnId = messages[replyIndex]?.turnId;
  if (!turnId) {
    const before = messages[replyIndex - 1];
    return before?.role === "user" && !before.turnId ? before : undefined;
  }
  const owner = ownerOfTurn(turnId);
  const isOwner = ({ id, clientMsgId }: Message) =>
    owner?.convId === convId && (id === owner.msgId || clientMsgId === owner.msgId);
  const [only, ...others] = messages.filter((message) =>
    message.turnId
      ? isTurnTriggerMessage(message, turnId)
      : isOwner(message) && isTurnTriggerMessage({ ...message, turnId }, turnId),
  );
  return others.length === 0 ? only : undefined;
}
