import { snKey } from "#shared/device-serial.ts";
import { conversationActivationPatch } from "../chat/activation.ts";
import { agentIdForConversation } from "../chat/turns.ts";
import { useChatStore } from "../chat/store.ts";
import { resolveLandingAgent, useWorkspaceStore } from "../workspace/index.ts";
import { type ContextChatPointer, useContextChatSessionStore } from "./pointers.ts";

/** What the chat's own page had chosen. */
type Noted = { agentId: string | null; conversationId: string | null; last: Readonly<Record<string, string>> };

/** The visit that lasts now. */
let visit: Noted | undefined;
/** What the visit before had found. A message that was on its way when it ended may still make a conversation. */
let left: Noted | undefined;

const sessions = () => useContextChatSessionStore.getState();

/** Who goes to a blank chat never gets the conversation that is just being made in another one. */
function show({ agentId, conversationId }: Pick<Noted, "agentId" | "conversationId">): void {
  useWorkspaceStore.setState({ currentAgentId: agentId });
  useChatStore.setState((state) => ({
    ...(state.activeConversationId !== conversationId && {
      ...conversationActivationPatch(state, conversationId),
      searchAnchorActive: false,
      highlightMessageId: null,
    }),
    ...(conversationId === null && { blankChats: state.blankChats + 1 }),
  }));
}

/** The chat's own page doesn't open on what began beside another one. */
function giveBackLast({ last }: Noted): void {
  const { lastConversationIdByAgent, rememberAgentConversation } = useChatStore.getState();
  for (const [agentId, id] of Object.entries(lastConversationIdByAgent))
    if (id !== last[agentId] && sessions().owns(id)) rememberAgentConversation(agentId, last[agentId] ?? null);
}

/** The conversation beside the pages of the device. The first time it goes on with the one of the chat's own page. */
export function contextChatPointer(deviceSn: string): ContextChatPointer {
  const { currentAgentId: agentId } = useWorkspaceStore.getState();
  const { activeConversationId: conversationId } = useChatStore.getState();
  const { agents } = useWorkspaceStore.getState();
  const known = sessions().pointerFor(deviceSn);
  if (known && (agents.length === 0 || agents.some(({ id }) => id === known.agentId))) return known;
  const landing = resolveLandingAgent(agents)?.id ?? "main";
  sessions().inherit(deviceSn, landing, agentId === landing ? conversationId : null);
  return sessions().pointerFor(deviceSn)!;
}

/** The chat beside the page turns to the conversation that its pointer names now. */
export function showContextChat(pointer: ContextChatPointer): void {
  const { activeConversationId } = useChatStore.getState();
  const { currentAgentId } = useWorkspaceStore.getState();
  if (pointer.agentId !== currentAgentId || pointer.conversationId !== activeConversationId) show(pointer);
}

/**
 * The stores that all chats share work on the chat beside the page from now on. The result gives them back as they were,
 * unless the user has gone to another chat meanwhile.
 */
export function enterContextChat(deviceSn: string): () => void {
  const noted: Noted = {
    agentId: useWorkspaceStore.getState().currentAgentId,
    conversationId: useChatStore.getState().activeConversationId,
    last: useChatStore.getState().lastConversationIdByAgent,
  };
  const { connectorAuthorityEpoch } = useChatStore.getState();
  visit = noted;
  useContextChatSessionStore.setState({ shownSn: snKey(deviceSn) });
  show(contextChatPointer(deviceSn));
  return () => {
    if (visit === noted) {
      visit = undefined;
      useContextChatSessionStore.setState({ shownSn: null });
    }
    const { activeConversationId: shown, connectorAuthorityEpoch: epoch } = useChatStore.getState();
    // Another account or device has other chats.
    if (epoch !== connectorAuthorityEpoch) return;
    const pointer = sessions().pointerFor(deviceSn);
    // It was made a moment ago, and the panel hasn't told yet.
    if (pointer?.conversationId === null && shown && sessions().owns(shown)) sessions().commit(pointer.agentId, shown);
    const now = sessions().pointerFor(deviceSn);
    const isHere =
      now?.agentId === useWorkspaceStore.getState().currentAgentId &&
      now?.conversationId === useChatStore.getState().activeConversationId;
    if (isHere) show(noted);
    giveBackLast(noted);
    left = noted;
  };
}

/** A conversation has come of what was written in the chat beside a page, which may be closed by now. */
export function ownContextChat(deviceSn: string, conversationId: string): void {
  sessions().own(conversationId);
  if (visit) return;
  const pointer = sessions().pointerFor(deviceSn);
  const agentId = agentIdForConversation(conversationId);
  if (pointer?.conversationId === null && agentId === pointer.agentId) sessions().commit(agentId, conversationId);
  if (left) giveBackLast(left);
}
