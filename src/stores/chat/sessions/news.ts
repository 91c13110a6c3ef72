import { isRealSessionId } from "#shared/chat-protocol.ts";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { type Conversation, parseSessionIMChannel } from "#src/utils/chat/converters/conversation.ts";
import { isLookedAt } from "#src/services/page/again.ts";
import { normalizeConversationSubtitle } from "#src/utils/chat/converters/subtitle.ts";
import { hiddenAgents } from "../../workspace/hidden-agents.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { nameSkills } from "../skill-names.ts";
import { useChatStore } from "../store.ts";
import { withChanges } from "#src/utils/chat/timeline/changes.ts";
import { agentIdForConversation, ownerOfTurn } from "../turns.ts";
import { markConversationRead } from "./changes.ts";
import { conversationPatch } from "./rows.ts";

/** Whose newest messages the page shows. Only who looks at it sees them: another computer may stand there alone. */
let inView: readonly string[] = [];

/** Whoever shows conversations names them, again whenever the user may have come back to them. */
export function setConversationsInView(convIds: readonly string[]): void {
  inView = convIds;
  markSeenAsRead();
}
const isSeen = (convId: string): boolean => inView.includes(convId) && isLookedAt();

/** What is seen has been read. */
export function markSeenAsRead(): void {
  for (const convId of inView.filter(isSeen)) {
    const agentId = agentIdForConversation(convId);
    const listed = (agentId && useChatStore.getState().conversationsByAgent[agentId]) || [];
    if (agentId && listed.some(({ id, isRead }) => id === convId && isRead === false))
      void markConversationRead(agentId, convId);
  }
}

type Activity = {
  markUnread?: boolean;
  /** How the turn ended, where that is known by now. */
  ending?: Conversation["ending"] | undefined;
};

/** Something was said in a conversation, or a turn has ended there: its row in the list tells of it. */
export function markConversationActivity(
  agentId: string | null | undefined,
  convId: string,
  preview: string,
  { markUnread = true, ending }: Activity = {},
): void {
  // The last words of a deleted conversation don't bring it back.
  const isDeleted = useChatStore.getState().locallyDeletedSessionIds.includes(convId);
  if (!agentId || hiddenAgents.has(agentId) || !isRealSessionId(convId) || isDeleted) return;
  const isListed = useChatStore.getState().conversationsByAgent[agentId]?.some(({ id }) => id === convId) === true;
  const { agents, agentsLoadedDeviceSn, fetchAgents } = useWorkspaceStore.getState();
  if (!isListed && agentsLoadedDeviceSn !== null && !agents.some(({ id }) => id === agentId)) {
    // A new agent comes with its chats. Before that a row would lead nowhere.
    void fetchAgents();
    return;
  }
  const lastMessage = nameSkills(normalizeConversationSubtitle(preview));
  const isUnread = markUnread && !isSeen(convId);
  const news = { updatedAt: Date.now(), ...(lastMessage && { lastMessage }), ...(isUnread && { isRead: false }) };
  useChatStore.setState((state) => {
    const listed = state.conversationsByAgent[agentId] ?? [];
    if (listed.some(({ id }) => id === convId))
      return conversationPatch(state, agentId, convId, (row) =>
        withChanges(row, { ...news, ending: ending ?? (row.isRead === false ? row.ending : undefined) }),
      );
    const imChannel = parseSessionIMChannel(convId);
    const made: Conversation = {
      id: convId,
      agentId,
      title: "",
      lastMessage,
      isLocalPlaceholder: true,
      ...news,
      ...(ending && { ending }),
      ...(imChannel && { imChannel }),
    };
    return { conversationsByAgent: { ...state.conversationsByAgent, [agentId]: [made, ...listed] } };
  });
  if (markUnread && !isUnread) void markConversationRead(agentId, convId);
}

/** The device, or another client, has given a conversation a title. A generated one never replaces the user's own. */
export function applyConversationTitle({ turn_id, data }: ChatEvent, scopedAgentId?: string): void {
  const owner = turn_id === undefined ? undefined : ownerOfTurn(turn_id);
  const convId = typeof data["session_id"] === "string" ? data["session_id"] : owner?.convId;
  const told = typeof data["title"] === "string" ? data["title"].trim() : "";
  const agentId = scopedAgentId ?? owner?.agentId ?? (convId && agentIdForConversation(convId));
  if (!convId || !told || !agentId) return;
  const isRename = data["source"] === "rename";
  const title = isRename ? told : nameSkills(told);
  const titleSource = isRename ? "rename" : data["source"] === "generated" ? "generated" : undefined;
  useChatStore.setState((state) =>
    conversationPatch(state, agentId, convId, (row) =>
      row.titleRenamePending || (row.titleSource === "rename" && !isRename)
        ? row
        : withChanges(row, { title, ...(titleSource && { titleSource }) }),
    ),
  );
}
