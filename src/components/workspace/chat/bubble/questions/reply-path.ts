import { t } from "#src/i18n/chat.ts";
import type { RecommendationActionWord } from "#src/services/local-server/creation/payload.ts";
import type { SendOptions } from "#src/stores/chat/send/options.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { buildCreationRecommendationContext } from "#src/utils/chat/context.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { getChatComposerState, type TurnIntent, waitingMessage } from "#src/utils/chat/turn-intent.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { parseChatInputSendResult } from "../../send-result.ts";
import type { MessageSurroundings } from "../surroundings.ts";
import {
  applyFilePermissionResponse,
  captureFilePermissionReplyScope,
  isFilePermissionReplyScopeCurrent,
  type PermissionAction,
} from "./permission-reply.ts";

const changesOfRights = new OneForAll<void>();

/** A failure in words for the user, which the card shows as they are. */
export class ReplyError extends Error {}

/** One that the user has been told already. */
class ToldError extends ReplyError {}

export const reasonOfReply = (error: unknown): string | undefined =>
  error instanceof ReplyError ? error.message : undefined;

/** For what has no place of its own to say why its answer wasn't taken. */
export function tellOfRefusal(error: unknown): void {
  console.warn("[chat] an answer wasn't taken:", error);
  if (!(error instanceof ToldError)) tellUser("error", reasonOfReply(error) ?? t("chat:card.actionFailed"));
}

type PreparedReply = { assertScope: () => void; send: (text: string) => Promise<true> };

/** The one way on which the cards and prompts of a message answer its agent. */
export function replyPath(message: Message, surroundings: MessageSurroundings) {
  const { agentId, conversationId, entryId, hostContext, isShown, onSend, toEnd } = surroundings;
  async function sendAgentReply(text: string, options: SendOptions = {}): Promise<true> {
    if (!(onSend ? await askHost(text, options) : await askChat(text, options)))
      throw new ReplyError(t("chat:card.actionFailed"));
    return true;
  }

  const askHost = async (text: string, options: SendOptions) =>
    parseChatInputSendResult(await onSend!(text, options)).accepted;

  async function askChat(text: string, options: SendOptions): Promise<boolean> {
    const { currentAgentId } = useWorkspaceStore.getState();
    if (!currentAgentId) throw new ReplyError(t("chat:bubble.noAgentSelected"));
    const context = options.skipHostContext ? undefined : hostContext?.();
    const { promise, resolve, reject } = Promise.withResolvers<boolean>();
    useChatStore
      .getState()
      .sendMessage(text, currentAgentId, [], {
        ...(entryId && { entryId }),
        ...(context && { context }),
        ...options,
        // It stands in the conversation, and what becomes of it is told there. To ask again would send it twice.
        onAccepted: () => {
          toEnd?.();
          resolve(true);
        },
      })
      .then(() => resolve(false), reject);
    return promise;
  }

  function refuse(text = t("chat:card.actionFailed")): never {
    tellUser("error", text);
    throw new ToldError(text);
  }

  /** To be called at the click, before anything is waited for. */
  function prepareCardReply(): PreparedReply {
    const { result: connection } = useConnectionStore.getState();
    const assertScope = () => {
      const isOpen = () => useChatStore.getState().activeConversationId === conversationId;
      const isHere = conversationId !== null && (isShown ?? isOpen)();
      if (!isHere || useConnectionStore.getState().result !== connection) refuse();
    };
    assertScope();
    const intent = answerIntent(message, conversationId!, refuse);
    return {
      assertScope,
      send: async (text) => {
        assertScope();
        return sendAgentReply(text, intent && { intent, includePendingAttachments: false, quotes: [] });
      },
    };
  }

  function preparePermissionReply(): PreparedReply & { agentId: string } {
    const reply = prepareCardReply();
    const scope = captureFilePermissionReplyScope(conversationId!, isShown && { agentId, isShown });
    const assertScope = () => {
      reply.assertScope();
      if (!scope || !isFilePermissionReplyScopeCurrent(scope)) refuse();
    };
    assertScope();
    return { ...reply, agentId: scope!.agentId, assertScope };
  }

  /** A card that was drawn anew meanwhile joins the answer that is under way. */
  const respondToPermission = (paths: readonly string[] | undefined, action: PermissionAction): Promise<void> =>
    changesOfRights.run(message.id, () => changeRights(paths, action));

  async function changeRights(paths: readonly string[] | undefined, action: PermissionAction): Promise<void> {
    const { assertScope, agentId, send } = preparePermissionReply();
    if (!paths) throw new ReplyError(t("chat:bubble.permExpired"));
    const client = getCurrentLocalServerClient();
    if (!client) throw new ReplyError(t("chat:bubble.localServerOff"));
    const text = t(action === "allowed" ? "chat:bubble.fileAllowed" : "chat:bubble.fileDenied");
    await applyFilePermissionResponse({ paths, action, agentId, client, assertScope, sendReply: () => send(text) });
  }

  const answerRecommendation = (proposalId: string, action: RecommendationActionWord, text: string) =>
    sendAgentReply(text, {
      ...(entryId && { entryId }),
      action: "creation_recommendation",
      skipHostContext: true,
      includePendingAttachments: false,
      quotes: [],
      context: [buildCreationRecommendationContext({ proposal_id: proposalId, action })],
    });

  return { sendAgentReply, prepareCardReply, respondToPermission, answerRecommendation };
}
export type ReplyPath = ReturnType<typeof replyPath>;

/** While the agent waits for an answer, only the message that asked can give one. */
function answerIntent(
  message: Message,
  conversationId: string,
  refuse: (text?: string) => never,
): TurnIntent | undefined {
  const { messagesByConv, turnIdBySession, currentTurnId } = useChatStore.getState();
  const messages = messagesByConv[conversationId] ?? [];
  const turnId = turnIdBySession.size > 0 ? turnIdBySession.get(conversationId) : currentTurnId;
  const composer = getChatComposerState(turnId, messages);
  if (composer.mode !== "answer") return undefined;
  const { questionItemId } = composer;
  if (!questionItemId) return refuse(t("chat:composerIntent.restoringQuestion"));
  const waiting = waitingMessage(composer.turnId, messages);
  if (waiting?.id !== message.id || waiting.awaitingQuestionItemId !== questionItemId) return refuse();
  return { kind: "answer", turnId: composer.turnId, questionItemId };
}
