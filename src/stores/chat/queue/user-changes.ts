import { isContractMismatchActive } from "#src/services/local-server/index.ts";
import { chatFlows } from "../flows.ts";
import { letGoOn } from "../going-on.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { canSteerQueuedMessage, getChatComposerState, isQueueSteerPending } from "#src/utils/chat/turn-intent.ts";
import { messagesTakenBack } from "../taken-back.ts";
import { getTurnIdForConv, isUserMessage, messagePatch, messagesPatch, ownerOfTurn, pendingTurnId } from "../turns.ts";
import { backInComposerPatch, putIntoDraft, tellOfLostQuotes } from "./back-in-composer.ts";
import { hasQueueRoom, withQueue } from "./waiting.ts";

/** What the user does with messages that wait. */

function queuedMessage(convId: string, msgId: string): Message | undefined {
  const message = useChatStore.getState().messagesByConv[convId]?.findLast(({ id }) => id === msgId);
  const isLeaving = ownerOfTurn(pendingTurnId(msgId)) !== undefined;
  return message?.userStatus === "queued" && !isQueueSteerPending(message) && !isLeaving ? message : undefined;
}

/** One that the device would refuse again as it is. */
function refusedMessage(convId: string, msgId: string): Message | undefined {
  const message = useChatStore.getState().messagesByConv[convId]?.findLast(({ id }) => id === msgId);
  return message?.userStatus === "failed" && message.isRefused ? message : undefined;
}

/** A message that says that it waits but has no place in the queue gets one. */
export function restoreQueuedMessage(convId: string, msgId: string): void {
  if (!queuedMessage(convId, msgId)) return;
  useChatStore.setState((state) =>
    hasQueueRoom(state, convId) ? withQueue(state, convId, (ids) => (ids.includes(msgId) ? ids : [...ids, msgId])) : {},
  );
  letGoOn(convId);
}

/** Puts a waiting message where another one stands. */
export function moveQueuedMessage(convId: string, msgId: string, toMsgId: string): void {
  useChatStore.setState((state) =>
    withQueue(state, convId, (ids) => {
      const [from, to] = [ids.indexOf(msgId), ids.indexOf(toMsgId)];
      return from < 0 || to < 0 ? ids : ids.toSpliced(from, 1).toSpliced(to, 0, msgId);
    }),
  );
}

/**
 * Takes back a message that waits or was refused. With `restoreComposerState` all that it held returns to the composer,
 * and with `edit` it goes behind what is there. A text that can't be kept there isn't taken back. Says whether the message
 * is gone.
 */
export function cancelQueuedMessage(
  convId: string,
  msgId: string,
  { restoreComposerState = false, edit = false }: { restoreComposerState?: boolean; edit?: boolean } = {},
): boolean {
  const message = queuedMessage(convId, msgId) ?? refusedMessage(convId, msgId);
  if (!message) return false;
  const isRestored = restoreComposerState || edit;
  if (isRestored && !putIntoDraft(convId, message, edit)) return false;
  useChatStore.setState((state) => ({
    ...withQueue(state, convId, (ids) => ids.filter((id) => id !== msgId)),
    ...messagesPatch(state, convId, (messages) => messages.filter(({ id }) => id !== msgId)),
    ...(isRestored && backInComposerPatch(state, convId, message, edit)),
  }));
  if (isRestored) {
    tellOfLostQuotes(convId, message);
    messagesTakenBack.tell(convId, message);
  }
  chatFlows.resolveAgentTurnByUserMsg(msgId, { ok: false, error: "interrupted" });
  return true;
}

/** Puts a waiting text into the running turn. It keeps its place, in case the turn ends first. */
export function steerQueuedMessage(convId: string, msgId: string): void {
  const { capabilitiesByConv, messageQueue, messagesByConv } = useChatStore.getState();
  const { steer, steerLifecycle } = capabilitiesByConv[convId] ?? {};
  const messages = messagesByConv[convId] ?? [];
  const queue = messageQueue[convId] ?? [];
  const message = queuedMessage(convId, msgId);
  if (isContractMismatchActive() || !steer || !steerLifecycle || !message || !queue.includes(msgId)) return;
  if (!canSteerQueuedMessage(message)) return;
  if (messages.some((one) => queue.includes(one.id) && isQueueSteerPending(one))) return;
  const composer = getChatComposerState(getTurnIdForConv(convId), messages);
  if (composer.mode !== "queue" || composer.turnId === undefined) return;
  const { turnId } = composer;
  const steered: Message = {
    ...message,
    userStatus: "sending",
    steerPendingAt: Date.now(),
    steerTurnId: turnId,
    outboundIntent: { kind: "steer", turnId },
  };
  useChatStore.setState((state) => messagePatch(state, convId, isUserMessage(msgId), () => steered));
  chatFlows.dispatchTurnIntent(convId, steered);
}
