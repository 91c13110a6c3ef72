import {
  bindChatUxLatencySampleSession,
  discardChatUxLatencySample,
  startChatUxLatencySample,
} from "#src/services/chat-latency/index.ts";
import { isContractMismatchActive } from "#src/services/local-server/index.ts";
import { Listeners } from "#shared/listeners.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { composerAttachmentsOf, composerHolding, isSameAttachment } from "../composer-attachments.ts";
import { normalizeQuotedRefs } from "#src/utils/chat/converters/quotes.ts";
import { chatFlows } from "../flows.ts";
import { registerPendingTurnObserver } from "../observers.ts";
import { tryQueueNow } from "../queue/send-later.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { Message, MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { turnFeedback } from "../turn-feedback.ts";
import { noteTurn } from "../turn-record.ts";
import { agentIdForConversation, getTurnIdForConv, pendingTurnId } from "../turns.ts";
import { admitMessage, consumePendingQuotes } from "./admission.ts";
import { sendConsent } from "./consent.ts";
import { dispatchMessage } from "./dispatch.ts";
import { composeMessage } from "./message.ts";
import type { SendOptions, SendResult } from "./options.ts";
import { NoWayError } from "./way-out.ts";

/** A message that an agent gets, as other features hear of it. */
export type ChatDispatch = { agentId: string; convId: string; userMsgId: string; taskText: string };
const dispatches = new Listeners<[dispatch: ChatDispatch]>();
export const subscribeChatDispatchAccepted = (listener: (dispatch: ChatDispatch) => void): (() => void) =>
  dispatches.add(listener);

/**
 * Takes what the user wrote. Undefined when no message was made of it; the text is then still the caller's. Throws
 * when it may not be sent from where it was written.
 */
export async function sendMessage(
  text: string,
  agentId: string,
  given?: readonly MessageAttachment[],
  options: SendOptions = {},
): Promise<SendResult | undefined> {
  if (isContractMismatchActive()) return undefined;
  const state = useChatStore.getState();
  const { preserveActiveConversation: preserveActive = false, sourceIsCurrent } = options;
  const { targetConversationId: known = shownConversationOf(agentId) } = options;
  const chosen = options.includePendingAttachments || [];
  const message = composeMessage(
    {
      text,
      attachments: [...(given ?? []), ...heldFiles(state, chosen)],
      quotes: normalizeQuotedRefs(
        options.quotes === undefined ? state.pendingQuotesByConv[known ?? ""] : (options.quotes ?? []),
      ),
    },
    options,
  );
  if (!message) return undefined;
  // Only a question that has to be asked takes time.
  const isAllowed = sendConsent.review(agentId, known);
  if (isAllowed !== true && !(await isAllowed)) return undefined;

  const { blankChat = state.blankChats } = options;
  const { id, clientMsgId = id } = message;
  const sample = { sessionId: known, profileId: agentId, clientMsgId, provisionalTurnId: pendingTurnId(id) };
  startChatUxLatencySample(sample);
  const discardSample = () => discardChatUxLatencySample(clientMsgId);
  const begin = () => newConversation(agentId, message, blankChat, preserveActive);
  const convId =
    known ??
    (await begin().catch((error: unknown) => {
      discardSample();
      throw error;
    }));
  if (known === null) bindChatUxLatencySampleSession(clientMsgId, convId);
  if (sourceIsCurrent?.() === false) {
    discardSample();
    return known === null ? { convId, userMsgId: "" } : undefined;
  }
  const sourceKey = composerHolding(useChatStore.getState(), chosen);
  // A new conversation is shown already, unless the user has gone elsewhere.
  const admitted = admitMessage({ convId, message, sourceKey, preserveActive: preserveActive || known === null });
  if (!admitted) {
    discardSample();
    return undefined;
  }
  consumePendingQuotes(known ?? convId, message.quotes ?? []);
  if (options.turnObserver) registerPendingTurnObserver(message.id, options.turnObserver);
  const result = { convId, userMsgId: message.id };
  options.onAccepted?.(convId, message.id);
  dispatches.tell({ agentId, taskText: text, ...result });

  if (admitted.outboundIntent) chatFlows.dispatchTurnIntent(convId, admitted);
  else if (admitted.userStatus === "queued") tryQueueNow(convId);
  else await dispatch(convId, agentId, admitted, options.turnObserver === undefined);
  return result;
}

/** Another feature may speak to an agent while the user talks with another one. */
function shownConversationOf(agentId: string): string | null {
  const { activeConversationId: shown } = useChatStore.getState();
  const owner = shown && agentIdForConversation(shown);
  return owner && owner !== agentId ? null : shown;
}

/** What is left of the files in their composer. The user may have taken some out since. */
function heldFiles(state: ChatState, files: readonly MessageAttachment[]): readonly MessageAttachment[] {
  const key = composerHolding(state, files);
  const held = key === undefined ? [] : composerAttachmentsOf(state, key);
  return held.filter((one) => files.some((file) => isSameAttachment(file, one)));
}

/** `canWait` says that nobody stands by for the answer. */
async function dispatch(convId: string, agentId: string, message: Message, canWait: boolean): Promise<void> {
  const pendingTurn = pendingTurnId(message.id);
  const owner = { convId, agentId, msgId: message.id };
  noteTurn(pendingTurn, { owner });
  turnFeedback.setTurnFeedback(pendingTurn, convId, "preparing", undefined, agentId);
  try {
    await dispatchMessage(owner, message);
  } catch (error) {
    console.warn("[chat] the message didn't get out:", error);
    turnFeedback.clearTurnFeedback(pendingTurn);
    discardChatUxLatencySample(message.clientMsgId ?? message.id);
    // What was written after it would overtake it. What is sent while the device is away leaves when it is back.
    const isFollowed = useChatStore.getState().messageQueue[convId] !== undefined;
    const isAway = useConnectionStore.getState().phase !== "connected";
    if (
      error instanceof NoWayError &&
      (isFollowed || (canWait && isAway)) &&
      getTurnIdForConv(convId) === pendingTurn
    ) {
      chatFlows.releaseQueuedReservationAndRequeue(convId, message.id);
      return;
    }
    chatFlows.markUserMessageFailed(convId, message.id, pendingTurn, error);
  }
}

/** The conversation that is being made for the first message of a blank chat. A second one goes into the same. */
const beginning = new OneForAll<string>();

/** Until the conversation is there, the text stands where its first message will be. */
async function newConversation(
  agentId: string,
  message: Message,
  blankChat: number,
  preserveActive: boolean,
): Promise<string> {
  const turnId = pendingTurnId(message.id);
  turnFeedback.setTurnFeedback(turnId, null, "preparing", undefined, agentId, message.content);
  const isStillThere = () => {
    const { activeConversationId, blankChats } = useChatStore.getState();
    return activeConversationId === null && blankChats === blankChat;
  };
  const activate = !preserveActive && isStillThere() && isStillThere;
  const options = { consumeProvisionalConnectorOverrides: true, activate };
  try {
    return await beginning.run(`${blankChat} ${agentId}`, () => chatFlows.createSession(agentId, options));
  } finally {
    turnFeedback.clearTurnFeedback(turnId);
  }
}
