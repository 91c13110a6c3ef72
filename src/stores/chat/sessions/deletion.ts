import { t } from "#src/i18n/chat.ts";
import { changeFailureText, LocalServerError } from "#src/services/local-server/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { restoredComposerAttachments } from "../composer-attachments.ts";
import { newAgentDraftKey } from "../composer-keys.ts";
import { captureDraftScope, getDraft, useDraftStore } from "../drafts/index.ts";
import { joinTexts } from "../drafts/merge.ts";
import { chatFlows } from "../flows.ts";
import { endTurn } from "../endings/end-turn.ts";
import { currentChatPrincipal } from "../principal.ts";
import { waitingMessages } from "../queue/waiting.ts";
import { useChatStore } from "../store.ts";
import { isUnsent } from "../timeline/window.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { agentIdForConversation } from "../turns.ts";
import { clearChatSessionScrollMemory } from "../view-state/scroll-memory.ts";
import { without } from "../without.ts";
import { beingDeleted, isSessionGoneError, isSessionOwnershipMismatchError } from "./availability.ts";
import { deletionPatch } from "./rows.ts";

/** With this code a device says that it doesn't have the thing, also where the request itself went well. */
const NOT_THERE = 20007;

const isGone = (error: unknown): boolean =>
  isSessionGoneError(error) ||
  (error instanceof LocalServerError && error.code === NOT_THERE && !isSessionOwnershipMismatchError(error));

/** False when the device kept the conversation: then it stays in the list. */
export async function deleteChatSession(agentId: string, sessionId: string): Promise<boolean> {
  const client = useConnectionStore.getState().result?.client;
  beingDeleted.add(sessionId);
  try {
    if (!client) throw new Error("no device is connected");
    await client.deleteChatSession(agentId, sessionId);
  } catch (error) {
    // Somebody else was faster, or the answer to an earlier try got lost.
    if (!isGone(error)) {
      console.warn("[chat] deleteChatSession failed:", error);
      tellUser("error", changeFailureText(error, t("chat:session.deleteFailed")), { cause: error });
      void chatFlows.fetchSessions(agentId);
      beingDeleted.delete(sessionId);
      // Its turn may have ended meanwhile.
      chatFlows.drainNextQueued(sessionId);
      return false;
    }
  } finally {
    beingDeleted.delete(sessionId);
  }
  useDraftStore.getState().setDraft(sessionId, "");
  letGo(sessionId);
  return true;
}

function letGo(sessionId: string): void {
  const { messagesByConv, turnIdBySession } = useChatStore.getState();
  const { result, targetSn } = useConnectionStore.getState();
  const turnId = turnIdBySession.get(sessionId);
  if (turnId) endTurn(sessionId, turnId, "interrupted");
  useChatStore.setState((state) => deletionPatch(state, sessionId));
  clearChatSessionScrollMemory(currentChatPrincipal()?.sub ?? "", result?.deviceSn ?? targetSn ?? "", sessionId);
  for (const { id } of messagesByConv[sessionId] ?? [])
    chatFlows.resolveAgentTurnByUserMsg(id, { ok: false, error: "interrupted" });
  // Nobody needs to hear how its turn ends, and not every device tells.
  useTurnStateStore.getState().clearSession(sessionId);
}

export async function removeConversation(sessionId: string, agentId: string): Promise<void> {
  await deleteChatSession(agentId, sessionId);
}

/** Another client has deleted the conversation. */
export function acceptDeletion(sessionId: string): void {
  if (beingDeleted.has(sessionId)) return;
  takeUnsentAlong(sessionId);
  letGo(sessionId);
}

/**
 * What the user had still to say in a conversation that is gone from the device goes into the agent's next chat: before
 * what stands there, unless it was `writtenSince`.
 */
export function takeUnsentAlong(sessionId: string, { writtenSince = false } = {}): void {
  const agentId = agentIdForConversation(sessionId);
  const scope = captureDraftScope();
  const { sub } = currentChatPrincipal() ?? {};
  if (beingDeleted.has(sessionId) || !agentId || !sub) return;
  const state = useChatStore.getState();
  // The user may have put those that wait into another order.
  const waiting = waitingMessages(state, sessionId);
  const left = (state.messagesByConv[sessionId] ?? []).filter(isUnsent);
  const unsent = [...left.filter((message) => !waiting.includes(message)), ...waiting];
  const text = joinTexts([...unsent.map(({ content }) => content.trim()), getDraft(sessionId)]);
  const composer = newAgentDraftKey(sub, scope.deviceSn, agentId);
  useChatStore.getState().moveComposerAttachments(sessionId, composer);
  for (const { attachments, appElementAttachment } of unsent)
    useChatStore.setState((state) =>
      restoredComposerAttachments(state, composer, attachments, appElementAttachment, true),
    );
  if (text) {
    const next = getDraft(composer);
    useDraftStore.getState().setDraft(composer, joinTexts(writtenSince ? [next, text] : [text, next]), scope);
    // The page leads to another chat, in which nothing of it is to be seen.
    tellUser("info", t("chat:session.unsentKept"), { id: "chat:session.unsentKept" });
  }
  useDraftStore.getState().setDraft(sessionId, "", scope);
  useChatStore.setState(({ messagesByConv, messageQueue }) => {
    const messages = messagesByConv[sessionId]?.filter((message) => !isUnsent(message));
    return {
      ...(messages && { messagesByConv: { ...messagesByConv, [sessionId]: messages } }),
      messageQueue: without(messageQueue, sessionId),
    };
  });
}
