import { agentIdFromSessionId } from "#shared/chat-protocol.ts";
import type { ChatState } from "./state.ts";
import { useChatStore } from "./store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { PENDING_TURN_PREFIX } from "#src/utils/chat/turn-intent.ts";
import { type TurnOwner, turnRecord } from "./turn-record.ts";

/** The message with which this page started the turn. */
export const ownerOfTurn = (turnId: string | null | undefined): TurnOwner | undefined => turnRecord(turnId).owner;

export const pendingTurnId = (userMsgId: string): string => PENDING_TURN_PREFIX + userMsgId;
export const isPendingTurn = (turnId: string): boolean => turnId.startsWith(PENDING_TURN_PREFIX);

/** The turn that runs in a conversation, as far as this page knows. */
export const getTurnIdForConv = (convId: string): string | null =>
  useChatStore.getState().turnIdBySession.get(convId) ?? null;

export function agentIdForConversation(convId: string): string | null {
  const named = agentIdFromSessionId(convId);
  if (named) return named;
  const lists = Object.entries(useChatStore.getState().conversationsByAgent);
  return lists.find(([, conversations]) => conversations.some(({ id }) => id === convId))?.[0] ?? null;
}

type TurnPatch = Pick<ChatState, "turnIdBySession" | "currentTurnId" | "isTyping">;

/** What changes when a conversation gets a turn, or with null loses the one that it has. */
export function turnPatch(state: ChatState, convId: string, turnId: string | null): TurnPatch {
  const turnIdBySession = new Map(state.turnIdBySession);
  if (turnId === null) turnIdBySession.delete(convId);
  else turnIdBySession.set(convId, turnId);
  return {
    turnIdBySession,
    currentTurnId: state.activeConversationId === convId ? turnId : state.currentTurnId,
    isTyping: turnIdBySession.size > 0,
  };
}

/** The same for one turn: a conversation that runs another one by now keeps it. */
export const releaseTurnFromSession = (state: ChatState, convId: string, turnId: string): Partial<ChatState> =>
  state.turnIdBySession.get(convId) === turnId ? turnPatch(state, convId, null) : {};

/** Changes a conversation's messages; the same state when there is nothing to change. */
export function messagesPatch(
  { messagesByConv }: ChatState,
  convId: string,
  change: (messages: Message[]) => Message[],
): Partial<ChatState> {
  const messages = messagesByConv[convId];
  const changed = messages && change(messages);
  return !changed || changed === messages ? {} : { messagesByConv: { ...messagesByConv, [convId]: changed } };
}

/** Changes one message; the same state when there is nothing to change. */
export const messagePatch = (
  state: ChatState,
  convId: string,
  isMeant: (message: Message) => boolean,
  change: (message: Message) => Message,
): Partial<ChatState> =>
  messagesPatch(state, convId, (messages) => {
    const at = messages.findLastIndex(isMeant);
    const message = messages[at];
    const changed = message && change(message);
    return !changed || changed === message ? messages : messages.with(at, changed);
  });

/** The user's message of that id, or of that client id. */
export const isUserMessage =
  (id: string) =>
  (message: Message): boolean =>
    message.role === "user" && (message.id === id || message.clientMsgId === id);
