import { InTurn } from "#shared/in-turn.ts";
import { t } from "#src/i18n/chat.ts";
import { changeFailureText, type DeviceChatSession, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { clampSessionTitle, type Conversation } from "#src/utils/chat/converters/conversation.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { withChanges } from "#src/utils/chat/timeline/changes.ts";
import { beginChange, changesUnderWay, type ConversationChange } from "./changes-under-way.ts";
import { tellOtherWindows } from "./other-windows.ts";
import { conversationPatch } from "./rows.ts";

/** The device hears of the changes to one conversation in their order. */
const inTurn = new InTurn();

const rowOf = (agentId: string, sessionId: string): Conversation | undefined =>
  useChatStore.getState().conversationsByAgent[agentId]?.find(({ id }) => id === sessionId);

type Change = {
  agentId: string;
  sessionId: string;
  /** Shown at once. */
  shown: ConversationChange;
  send: (client: LocalServerClient) => Promise<unknown>;
  /** Whether the device's own record says that it is done. */
  isSo: (now: DeviceChatSession) => boolean;
};

/** Settles when the device has taken the change; fails when it hasn't. */
async function changeSession({ agentId, sessionId, shown, send, isSo }: Change): Promise<void> {
  const client = useConnectionStore.getState().result?.client;
  if (!client) throw new Error("no device is connected");
  write(agentId, sessionId, shown);
  const end = beginChange(sessionId, shown);
  let isTaken = false;
  try {
    const look = async () => isSo(await client.getChatSession(agentId, sessionId));
    await inTurn.run(sessionId, () => settledIf(() => send(client), look));
    isTaken = true;
  } finally {
    end();
    // After a failure only the device knows how it is. But each list marks what is seen as read: where that fails,
    // asking for another one would never end.
    const isUnknown = !isTaken && !shown.isRead;
    // A list that is being loaded may tell how it was before.
    if (isUnknown || useChatStore.getState().sessionsLoadingByAgent[agentId]) void chatFlows.fetchSessions(agentId);
  }
}

const write = (
  agentId: string,
  sessionId: string,
  change: { [Field in keyof Conversation]?: Conversation[Field] | undefined },
) => useChatStore.setState((state) => conversationPatch(state, agentId, sessionId, (row) => withChanges(row, change)));

/** False when the title stays as it was. */
export async function renameChatSession(agentId: string, sessionId: string, title: string): Promise<boolean> {
  const clamped = clampSessionTitle(title);
  const before = rowOf(agentId, sessionId);
  if (!clamped || before?.titleRenamePending || !useConnectionStore.getState().result) return false;
  if (before?.title === clamped && before.titleSource === "rename") return true;
  try {
    await changeSession({
      agentId,
      sessionId,
      shown: { title: clamped, titleSource: "rename", titleRenamePending: true },
      send: (client) => client.patchChatSession(agentId, sessionId, { title: clamped }),
      isSo: ({ title: now }) => now === clamped,
    });
    write(agentId, sessionId, { titleRenamePending: undefined });
    return true;
  } catch (error) {
    console.warn("[chat] renameChatSession failed:", error);
    tellUser("error", changeFailureText(error, t("chat:session.renameFailed")), { cause: error });
    write(agentId, sessionId, {
      titleRenamePending: undefined,
      ...(before && { title: before.title, titleSource: before.titleSource }),
    });
    return false;
  }
}

/** Says whether the conversation is now pinned, or not pinned, as asked. */
export async function setConversationPinned(agentId: string, sessionId: string, isPinned: boolean): Promise<boolean> {
  if (!useConnectionStore.getState().result) return false;
  if ((rowOf(agentId, sessionId)?.isPinned ?? false) === isPinned) return true;
  try {
    await changeSession({
      agentId,
      sessionId,
      shown: { isPinned },
      send: (client) => client.setChatSessionPinned(agentId, sessionId, isPinned),
      isSo: ({ is_pinned: now = false }) => now === isPinned,
    });
    tellOtherWindows(agentId, sessionId, { isPinned });
    return true;
  } catch (error) {
    console.warn("[chat] setChatSessionPinned failed, rolling back:", error);
    const text = t(isPinned ? "chat:session.pinFailed" : "chat:session.unpinFailed");
    tellUser("error", changeFailureText(error, text), { cause: error });
    // A later wish may be on its way already.
    if (rowOf(agentId, sessionId)?.isPinned === isPinned) write(agentId, sessionId, { isPinned: !isPinned });
    return false;
  }
}

export async function markConversationRead(agentId: string, sessionId: string): Promise<void> {
  // Several sockets tell of the same answer, each with a row that is unread again.
  if (changesUnderWay(sessionId).isRead) return write(agentId, sessionId, { isRead: true });
  if (!useConnectionStore.getState().result) return write(agentId, sessionId, { isRead: true });
  try {
    await changeSession({
      agentId,
      sessionId,
      shown: { isRead: true },
      send: (client) => client.markChatSessionRead(agentId, sessionId),
      isSo: ({ is_read: now }) => now === true,
    });
    tellOtherWindows(agentId, sessionId, { isRead: true });
  } catch (error) {
    console.warn("[chat] markChatSessionRead failed:", error);
  }
}
