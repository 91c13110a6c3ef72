import { cut } from "#shared/cut.ts";
import { t } from "#src/i18n/chat.ts";
import { bindChatUxLatencySampleNetworkPath, rekeyChatUxLatencySample } from "#src/services/chat-latency/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import type { ChatClient, ChatSend } from "#src/services/chat/chat-client.ts";
import { connectorContextOf } from "../connectors/message-context.ts";
import { normalizeQuotedRefs, toWireQuoted } from "#src/utils/chat/converters/quotes.ts";
import { tellUser } from "#src/utils/notices.ts";
import { armDeliveryReceipt } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { renameTurn } from "../rename-turn.ts";
import { useChatStore } from "../store.ts";
import { LONGEST_EXCERPT } from "#src/utils/chat/converters/stored-parts.ts";
import type { Message, MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { rememberMode } from "../kept/sent-modes.ts";
import { turnFeedback } from "../turn-feedback.ts";
import type { TurnOwner } from "../turn-record.ts";
import { getTurnIdForConv, isUserMessage, messagePatch, ownerOfTurn, pendingTurnId } from "../turns.ts";
import { sendConsent } from "./consent.ts";
import { prepareSendMedia } from "./pictures.ts";
import { cameraReferenceOf } from "./visual-references.ts";
import { NoWayError, wayOut } from "./way-out.ts";

/** A message on its way: its conversation is kept for it. True when it went out. */
export async function dispatchMessage({ convId, agentId }: TurnOwner, message: Message): Promise<boolean> {
  const pendingTurn = pendingTurnId(message.id);
  // Stop, a sign-out or another device ends the way at any point.
  const isWanted = () => getTurnIdForConv(convId) === pendingTurn;
  const onWait = () => turnFeedback.setTurnFeedback(pendingTurn, convId, "recovering");
  const way = () => wayOut(agentId, convId, { isWanted, onWait });
  // Pictures lie on the device: while that is away, the message would leave without them.
  if (message.attachments?.some(({ type }) => type === "image")) await way();
  const { media, missing } = await prepareSendMedia(
    message.attachments,
    async () => isWanted() && way().then(isWanted),
  );
  if (!isWanted()) return false;
  for (const name of new Set(missing)) tellUser("warning", t("chat:pictureNotLoaded", { name }));
  const [connectorContext, cameraVisualReference] = await Promise.all([
    connectorContextOf(agentId, convId),
    cameraReferenceOf(message, media),
    way(),
  ]);
  // The socket may have become another one meanwhile.
  const client = await way();
  if (!isWanted()) return false;
  const { id, clientMsgId = id } = message;
  bindChatUxLatencySampleNetworkPath(clientMsgId, pathNow());
  const turnId = sendComposedChat(client, { ...message, cameraVisualReference }, media, connectorContext);
  rekeyChatUxLatencySample(clientMsgId, turnId, convId);
  renameTurn({ convId, agentId, msgId: message.id }, pendingTurn, turnId);
  const userMsgId = message.id;
  const pictureChars = media.reduce((sum, { uri }) => sum + uri.length, 0);
  armDeliveryReceipt(
    {
      turnId,
      agentId,
      sessionId: convId,
      convId,
      userMsgId,
      pictureChars,
      ...(message.clientMsgId && { clientMsgId }),
    },
    chatFlows.onDeliveryReceiptTimeout,
  );
  return true;
}

const PATHS = { lan: "LAN", p2p: "P2P", cloud: "CLOUD" } as const;
const pathNow = () => PATHS[useConnectionStore.getState().result?.mode ?? "lan"];

/** The one way out for a "chat.send". Answers the id of its turn. */
function sendComposedChat(
  client: ChatClient,
  message: Message,
  media: readonly object[],
  connectorContext: object | undefined,
): string {
  const quotes = normalizeQuotedRefs(message.quotes)
    .map(toWireQuoted)
    .filter((quote) => quote !== undefined);
  rememberMode(message);
  const sent: ChatSend = {
    content: message.content,
    attachments: message.attachments?.map(onWire),
    media,
    quotes,
    responseMode: message.responseMode,
    goal: message.goal,
    cameraVisualReference: message.cameraVisualReference,
    context: message.context,
    clientMsgId: message.clientMsgId,
    connectorContext,
  };
  return client.sendChat(sent);
}

const LONGEST_NAME = 255;

/** What the device has to know of a file. Addresses for this screen only, with their tokens, stay here. */
const onWire = ({ type, name, path, size, mimeType, thumbnailColor, excerpt }: MessageAttachment): object => ({
  type,
  name: excerpt ? cut(name, LONGEST_NAME) : name,
  ...(excerpt && { excerpt: { ...excerpt, text: cut(excerpt.text, LONGEST_EXCERPT) } }),
  ...(path && { path }),
  ...(size !== undefined && { size }),
  ...(mimeType && { mimeType }),
  ...(thumbnailColor && { thumbnailColor }),
});

/** Sends a message that has just left the queue. One that finds no way to the device is the next one again. */
export function dispatchQueuedTurn(convId: string, message: Message, historyEpoch: number): void {
  const pendingTurn = pendingTurnId(message.id);
  const agentId = ownerOfTurn(pendingTurn)?.agentId ?? "";
  useChatStore.setState((state) =>
    messagePatch(state, convId, isUserMessage(message.id), (one) => ({ ...one, userStatus: "sending" })),
  );
  const isSameHistory = () => (useChatStore.getState().historyEpochByConv[convId] ?? 0) === historyEpoch;
  const leave = async () => {
    // The user may have taken their yes back while it waited.
    const isAllowed = sendConsent.review(agentId, convId);
    if (isAllowed !== true && !(await isAllowed)) throw new Error("the user doesn't let it leave");
    await dispatchMessage({ convId, agentId, msgId: message.id }, message);
  };
  leave().catch((error: unknown) => {
    console.warn("[chat] a waiting message didn't get out:", error);
    if (getTurnIdForConv(convId) !== pendingTurn) return;
    if (error instanceof NoWayError && isSameHistory()) {
      chatFlows.releaseQueuedReservationAndRequeue(convId, message.id);
    } else {
      chatFlows.markUserMessageFailed(convId, message.id, pendingTurn, error);
    }
  });
}
