import { snKey } from "#shared/device-serial.ts";
import { t } from "#src/i18n/chat.ts";
import { changeFailureText, LocalServerError } from "#src/services/local-server/index.ts";
import { removed } from "#src/services/local-server/settled.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { restoredComposerAttachments } from "../composer-attachments.ts";
import { agentOfComposer, newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { captureDraftScope, getDraft, isFromOtherWindow, useDraftStore, writerOf } from "../drafts/index.ts";
import { isFormAbout } from "../drafts/form-names.ts";
import { writtenInForm } from "../drafts/form-words.ts";
import { joinTexts } from "../drafts/merge.ts";
import { chatFlows } from "../flows.ts";
import { endTurn } from "../endings/end-turn.ts";
import { letGoOn } from "../going-on.ts";
import { whenClosed } from "../kept/open-windows.ts";
import { currentChatPrincipal } from "../principal.ts";
import { waitingMessages } from "../queue/waiting.ts";
import { messagesTakenBack, textsMoved } from "../taken-back.ts";
import type { DeletedChat } from "../state.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { useChatStore } from "../store.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { agentIdForConversation } from "../turns.ts";
import { isInSight } from "../view-state/in-sight.ts";
import { clearChatSessionScrollMemory } from "../view-state/scroll-memory.ts";
import { without } from "#src/utils/without.ts";
import { beingDeleted, isSessionGoneError, isSessionOwnershipMismatchError } from "./availability.ts";
import { deletionPatch } from "./rows.ts";

/** With this code a device says that it doesn't have the thing, also where the request itself went well. */
const NOT_THERE = 20007;

export const isGone = (error: unknown): boolean =>
  isSessionGoneError(error) ||
  (error instanceof LocalServerError && error.code === NOT_THERE && !isSessionOwnershipMismatchError(error));

/** False when the device kept the conversation: then it stays in the list. */
export async function deleteChatSession(agentId: string, sessionId: string): Promise<boolean> {
  const client = useConnectionStore.getState().result?.client;
  const before = { draft: getDraft(sessionId), messages: useChatStore.getState().messagesByConv[sessionId] ?? [] };
  beingDeleted.add(sessionId);
  try {
    if (!client) throw new Error("no device is connected");
    await removed({
      remove: () => client.deleteChatSession(agentId, sessionId),
      read: () => client.getChatSession(agentId, sessionId),
      isMissing: isGone,
    });
  } catch (error) {
    console.warn("[chat] deleteChatSession failed:", error);
    tellUser("error", changeFailureText(error, t("chat:session.deleteFailed")), { cause: error });
    void chatFlows.fetchSessions(agentId);
    return false;
  } finally {
    beingDeleted.delete(sessionId);
    // The device may have kept it, and its turn may have ended meanwhile.
    letGoOn(sessionId);
  }
  keepWrittenSince(agentId, sessionId, before);
  useDraftStore.getState().setDraft(sessionId, "");
  letGo(sessionId);
  return true;
}

/** What the user has written since they asked for the deletion is no part of what they gave up: it goes on next. */
function keepWrittenSince(
  agentId: string,
  sessionId: string,
  { draft, messages }: { draft: string; messages: readonly Message[] },
): void {
  const { sub } = currentChatPrincipal() ?? {};
  if (!sub) return;
  const besides = new Set(messages.map(({ id }) => id));
  const withDraft = getDraft(sessionId) !== draft;
  const { messagesByConv } = useChatStore.getState();
  if (!withDraft && !messagesByConv[sessionId]?.some((one) => isUnsent(one) && !besides.has(one.id))) return;
  const next = newAgentDraftKey(sub, captureDraftScope().deviceSn, agentId);
  if (gatherUnsent(sessionId, next, { withDraft, besides }) && !isInSight(sessionId))
    tellUser("info", t("chat:session.unsentKept"), { id: "chat:session.unsentKept" });
}

function letGo(sessionId: string, deleted?: DeletedChat): void {
  const { messagesByConv, turnIdBySession } = useChatStore.getState();
  const { result, targetSn } = useConnectionStore.getState();
  const turnId = turnIdBySession.get(sessionId);
  for (const { id } of messagesByConv[sessionId] ?? [])
    chatFlows.resolveAgentTurnByUserMsg(id, { ok: false, error: "interrupted" });
  if (turnId) endTurn(sessionId, turnId, "interrupted");
  useChatStore.setState((state) => deletionPatch(state, sessionId, deleted));
  clearChatSessionScrollMemory(currentChatPrincipal()?.sub ?? "", result?.deviceSn ?? targetSn ?? "", sessionId);
  // Nobody needs to hear how its turn ends, and not every device tells.
  useTurnStateStore.getState().clearSession(sessionId);
}

export async function removeConversation(sessionId: string, agentId: string): Promise<void> {
  await deleteChatSession(agentId, sessionId);
}

/**
 * Another client has deleted the conversation. Whoever sees it stays there, with all that they had still to say: the next
 * letters are meant for nobody else.
 */
export function acceptDeletion(sessionId: string): void {
  // The device tells of it also whoever has asked for it, and perhaps only after its answer.
  if (beingDeleted.has(sessionId) || useChatStore.getState().locallyDeletedSessionIds.includes(sessionId)) return;
  const next = agentIdForConversation(sessionId);
  if (isInSight(sessionId) && next) {
    gatherUnsent(sessionId, sessionId);
    letGo(sessionId, { next });
  } else {
    passOn(sessionId);
    letGo(sessionId);
  }
}

/** Another client has deleted the agent. What the user had still to say to it goes to the one that takes its place. */
export function passOnTexts(agentId: string, next: string): void {
  const { draftsByConv } = useDraftStore.getState();
  const { messagesByConv } = useChatStore.getState();
  const composers = new Set([...Object.keys(draftsByConv), ...Object.keys(messagesByConv)]);
  for (const composer of composers) {
    if (agentOfComposer(composer) !== agentId) continue;
    if (isInSight(composer) && gatherUnsent(composer, composer)) {
      const deleted = { next, agentId };
      useChatStore.setState(({ deletedInSight }) => ({ deletedInSight: { ...deletedInSight, [composer]: deleted } }));
    } else passOn(composer, next);
  }
  const { deviceSn } = captureDraftScope();
  for (const form of Object.keys(draftsByConv))
    if (isFormAbout(form, `${snKey(deviceSn)}/${agentId}`, agentId)) takeFormAlong(form, next);
}

/** What was left in a form whose agent or task is gone goes into an agent's next chat. */
export function takeFormAlong(form: string, agentId: string): void {
  const { sub } = currentChatPrincipal() ?? {};
  const text = writtenInForm(getDraft(form));
  if (!sub) return;
  const composer = newAgentDraftKey(sub, captureDraftScope().deviceSn, agentId);
  const { together, setDraft } = useDraftStore.getState();
  together(() => {
    if (text) setDraft(composer, joinTexts([text, getDraft(composer)]));
    setDraft(form, "");
  });
  if (text) tellUser("info", t("chat:session.wordsKept"), { id: "chat:session.wordsKept" });
}

/** A draft belongs to the window in which it was written, which may show it, as long as that is open. */
function passOn(composer: string, agentId?: string): void {
  const options = agentId === undefined ? {} : { agentId };
  const writer = isFromOtherWindow(composer) ? writerOf(composer) : undefined;
  takeUnsentAlong(composer, { ...options, withDraft: writer === undefined });
  if (writer !== undefined) void whenClosed(writer, async () => takeUnsentAlong(composer, options));
}

type TakenAlong = {
  /** Whose next chat gets it. */
  agentId?: string;
  /** What stands there already is older. */
  writtenSince?: boolean;
  withDraft?: boolean;
  /** The user has asked for it, and sees where it goes. */
  isAsked?: boolean;
};

/** What the user had still to say in a conversation that is gone from the device goes into the agent's next chat. */
export function takeUnsentAlong(sessionId: string, options: TakenAlong = {}): void {
  const { agentId = agentOfComposer(sessionId) ?? agentIdForConversation(sessionId), isAsked = false } = options;
  const { sub } = currentChatPrincipal() ?? {};
  if (beingDeleted.has(sessionId) || !agentId || !sub) return;
  const composer = newAgentDraftKey(sub, captureDraftScope().deviceSn, agentId);
  // The page leads to another chat, in which nothing of it is to be seen.
  if (gatherUnsent(sessionId, composer, options) && !isAsked)
    tellUser("info", t("chat:session.unsentKept"), { id: "chat:session.unsentKept" });
}

/**
 * Puts all that is still to be said in a conversation into one composer, which may be its own: before what stands there,
 * unless it was `writtenSince`. True when that has any words then.
 */
function gatherUnsent(
  sessionId: string,
  composer: string,
  { writtenSince = false, withDraft = true, isAsked = false, besides = new Set<string>() } = {},
): boolean {
  const isLeft = (message: Message) => isUnsent(message) && !besides.has(message.id);
  const scope = captureDraftScope();
  const state = useChatStore.getState();
  const isOwn = composer === sessionId;
  // The user may have put those that wait into another order.
  const waiting = waitingMessages(state, sessionId).filter(({ id }) => !besides.has(id));
  const left = (state.messagesByConv[sessionId] ?? []).filter(isLeft);
  const unsent = [...left.filter((message) => !waiting.includes(message)), ...waiting];
  const draft = withDraft ? getDraft(sessionId) : "";
  const text = joinTexts([...unsent.map(({ content }) => content.trim()), draft]);
  useChatStore.getState().moveComposerAttachments(sessionId, composer);
  for (const message of unsent) {
    const { attachments, appElementAttachment } = message;
    useChatStore.setState((state) =>
      restoredComposerAttachments(state, composer, attachments, appElementAttachment, true),
    );
    messagesTakenBack.tell(composer, message);
  }
  const { setDraft } = useDraftStore.getState();
  const next = isOwn ? "" : getDraft(composer);
  const all = text && joinTexts(writtenSince ? [next, text] : [text, next]);
  // Who writes there right now keeps the caret, unless something comes before their words.
  if (all && !(isOwn && all === draft)) setDraft(composer, all, scope);
  if (!isOwn && withDraft) setDraft(sessionId, "", scope);
  if (!isOwn && withDraft && (isAsked || text)) textsMoved.tell(sessionId, composer);
  useChatStore.setState(({ messagesByConv, messageQueue }) => {
    const messages = messagesByConv[sessionId]?.filter((message) => !isLeft(message));
    return {
      ...(messages && { messagesByConv: { ...messagesByConv, [sessionId]: messages } }),
      messageQueue: without(messageQueue, sessionId),
    };
  });
  return text !== "";
}
