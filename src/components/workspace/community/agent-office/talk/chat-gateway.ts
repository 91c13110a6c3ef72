import { closePendingTurnObserver, type TurnCloseReason } from "#src/stores/chat/observers.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { isAskingIn } from "#src/stores/chat/send/to-agent.ts";
import { ownerOfTurn } from "#src/stores/chat/turns.ts";
import {
  createOfficeAgentCommandService,
  type OfficeChatGateway,
  type OfficeDispatchCallbacks,
} from "./command-service.ts";
import { type OfficeAgentLiveReply, reduceOfficeAgentLiveReply } from "./live-reply.ts";

/** One command on its way through the chat, for as long as the office watches it. */
interface Dispatch {
  agentId: string;
  conversationId?: string;
  userMessageId?: string;
  /** Null when the message was withdrawn before its turn began: whoever wrote it gets it back. */
  cancelledTurnId?: string | null;
  isCancelWanted: boolean;
  isClosed: boolean;
  isDetached: boolean;
  watching: AbortController;
  callbacks: OfficeDispatchCallbacks;
  reply?: OfficeAgentLiveReply;
  settle: (reason: string) => void;
}
/** One for each agent: a later command takes the place of the one before, which goes on unseen. */
const dispatches = new Map<string, Dispatch>();
const CANCELLATION_SETTLE_TIMEOUT_MS = 30_000;
/** What became of a command that still waited behind another turn when it was stopped. That turn goes on. */
export const WITHDRAWN = "withdrawn";

function close(dispatch: Dispatch, reason: string): void {
  if (dispatch.isClosed) return;
  dispatch.isClosed = true;
  if (dispatches.get(dispatch.agentId) === dispatch) dispatches.delete(dispatch.agentId);
  if (!dispatch.isDetached) dispatch.callbacks.onClosed?.(reason);
  dispatch.settle(reason);
}

/** The office looks away. The chat goes on with the turn. */
function stopObserving(dispatch: Dispatch | undefined): boolean {
  if (!dispatch || dispatch.isClosed) return false;
  dispatch.isDetached = true;
  dispatch.watching.abort();
  if (dispatch.userMessageId) closePendingTurnObserver(dispatch.userMessageId, "stopped");
  close(dispatch, "stopped");
  return true;
}

/** Stops this command, if the chat has it by now. No turn that another message began is ever touched. */
function cancelNow(dispatch: Dispatch): boolean {
  const { agentId, conversationId, userMessageId } = dispatch;
  if (!conversationId || !userMessageId) return false;
  const { messageQueue, turnIdBySession, cancelQueuedMessage, cancelCurrentTurn } = useChatStore.getState();
  if (messageQueue[conversationId]?.includes(userMessageId)) {
    // One that is just leaving can't be withdrawn any more. Its turn can be stopped in a moment.
    if (!cancelQueuedMessage(conversationId, userMessageId, { restoreComposerState: false })) return false;
    dispatch.cancelledTurnId = null;
    return true;
  }
  const turnId = turnIdBySession.get(conversationId);
  const owner = turnId && ownerOfTurn(turnId);
  const isOurs = owner && owner.convId === conversationId && owner.msgId === userMessageId && owner.agentId === agentId;
  if (!isOurs) return false;
  dispatch.cancelledTurnId = turnId;
  void cancelCurrentTurn(conversationId, { restoreComposerState: false });
  return true;
}

function hasSettled({ conversationId = "", userMessageId = "", cancelledTurnId }: Dispatch): boolean {
  const { messageQueue, turnIdBySession } = useChatStore.getState();
  if (cancelledTurnId === undefined) return false;
  return cancelledTurnId === null
    ? !messageQueue[conversationId]?.includes(userMessageId)
    : turnIdBySession.get(conversationId) !== cancelledTurnId;
}

/** Waits for the chat until the wish can be carried out, and then until it has been. */
function cancelled(dispatch: Dispatch): Promise<boolean> {
  return new Promise((resolve) => {
    let isAsked = false;
    const finish = (isCancelled: boolean) => {
      unsubscribe();
      clearTimeout(timer);
      resolve(isCancelled);
    };
    const look = () => {
      if (!isAsked) {
        if (dispatch.isClosed) return finish(false);
        // What this changes in the chat is heard here again.
        isAsked = true;
        isAsked = cancelNow(dispatch);
      }
      if (isAsked && hasSettled(dispatch)) finish(true);
    };
    const unsubscribe = useChatStore.subscribe(look);
    const timer = setTimeout(() => finish(false), CANCELLATION_SETTLE_TIMEOUT_MS);
    look();
  });
}

function follow(dispatch: Dispatch) {
  const show = (reply: OfficeAgentLiveReply) => {
    if (reply === dispatch.reply) return;
    dispatch.reply = reply;
    if (!dispatch.isDetached) dispatch.callbacks.onReply?.(reply);
  };
  return {
    accepted: (conversationId: string, userMessageId: string) => {
      Object.assign(dispatch, { conversationId, userMessageId });
      dispatch.callbacks.onAccepted?.();
      show({ conversationId, userMessageId, text: "", status: "waiting" });
    },
    observer: {
      signal: dispatch.watching.signal,
      onEvent: (event: Parameters<typeof reduceOfficeAgentLiveReply>[1]) => {
        const { reply } = dispatch;
        if (!reply) return;
        // The chat tells of this one turn only, and may have begun to before it had its name.
        const bound = reply.turnId || !event.turn_id ? reply : { ...reply, turnId: event.turn_id };
        show(reduceOfficeAgentLiveReply(bound, event));
      },
      onClosed: (reason: TurnCloseReason) => close(dispatch, reason),
    },
  };
}

const gateway: OfficeChatGateway = {
  async dispatch(agentId, text, attachments: readonly MessageAttachment[], callbacks, answers, questionItemId) {
    stopObserving(dispatches.get(agentId));
    const ended = Promise.withResolvers<string>();
    const dispatch: Dispatch = {
      agentId,
      isCancelWanted: false,
      isClosed: false,
      isDetached: false,
      watching: new AbortController(),
      callbacks,
      settle: ended.resolve,
    };
    dispatches.set(agentId, dispatch);
    const { accepted, observer } = follow(dispatch);
    // Somebody else may have answered since.
    const asking = answers !== undefined && isAskingIn(answers) ? answers : undefined;
    const sent = await useChatStore.getState().sendToAgent(agentId, {
      text,
      isAnswer: asking !== undefined,
      ...(asking !== undefined && { conversationId: asking }),
      ...(questionItemId !== undefined && { questionItemId }),
      ...(attachments.length > 0 && { attachments }),
      turnObserver: observer,
      onAccepted: accepted,
    });
    if (!sent.ok) {
      close(dispatch, "error");
      if (dispatch.cancelledTurnId === null) return { ok: false, error: WITHDRAWN };
      return dispatch.isCancelWanted ? { ok: false, error: "interrupted" } : sent;
    }
    const reason = await ended.promise;
    if (dispatch.cancelledTurnId === null) return { ok: false, error: WITHDRAWN };
    const { conversationId, userMessageId } = sent;
    const summary = dispatch.reply?.text ?? "";
    // Another account or device has taken the chats' place.
    if (reason === "interrupted" || reason === "stopped") return { ok: false, error: "interrupted" };
    if (reason === "error") return { ok: false, error: "turn-failed" };
    return { ok: true, summary, conversationId, userMessageId };
  },
  cancel(agentId) {
    const dispatch = dispatches.get(agentId);
    if (!dispatch) return Promise.resolve(false);
    dispatch.isCancelWanted = true;
    return cancelled(dispatch);
  },
  stopObserving: (agentId) => stopObserving(dispatches.get(agentId)),
  isDispatching: (agentId) => dispatches.has(agentId),
};

export const officeAgentCommands = createOfficeAgentCommandService(gateway);
