import type { AgentNavigationTarget } from "#shared/agent-session.ts";
import type { ChatAccess } from "./chat-access.ts";
import { findAgentSessionAnchorMessageId } from "./find-anchor.ts";
import { revealAgentSessionTurn } from "./reveal-turn.ts";

export type { ChatAccess } from "./chat-access.ts";

/** Opens a conversation in the chat; settles when it is there. */
export type OpenConversation = (place: {
  agentId: string;
  conversationId: string;
  anchorMessageId?: number;
  replace?: boolean;
}) => Promise<void>;

/**
 * Shows one turn of a conversation. Each step counts only while account, device and conversation are those that it
 * began with; the first thing that is wrong ends it with an error that says what.
 */
export async function revealAgentSession(
  chat: ChatAccess,
  target: AgentNavigationTarget,
  navigate: OpenConversation,
): Promise<void> {
  const { agentId, conversationId, turnId } = target;
  const [resource, client, isCurrent] = [chat.resourceKey(), chat.client(), chat.captureSource()];
  const revision = chat.overrideRevision(conversationId);
  let isProven = false;
  const stands = () =>
    isCurrent() &&
    chat.resourceKey() === resource &&
    chat.client() === client &&
    chat.overrideRevision(conversationId) === revision &&
    !(isProven && chat.unavailability(conversationId));
  const check = () => {
    if (!stands()) throw new Error("Agent session context changed");
  };

  const mark = chat.unavailability(conversationId);
  if (mark || !chat.isListed(agentId, conversationId)) {
    if (!client) throw new Error("conversation_settings_capability_unknown");
    check();
    await chat.confirmSession(client, agentId, conversationId, stands);
    check();
    const newer = chat.unavailability(conversationId);
    if (newer && newer !== mark) throw new Error("Agent session context changed");
    if (mark) chat.clearUnavailability(conversationId, mark);
  }
  isProven = true;

  check();
  chat.show(agentId, conversationId);
  await navigate({ agentId, conversationId });
  check();
  if (!chat.isShown(agentId, conversationId)) {
    throw new Error("Agent session navigation did not reach the requested conversation");
  }
  const anchorMessageId = await findAgentSessionAnchorMessageId(chat, target, client, check);
  check();
  if (!chat.isShown(agentId, conversationId)) {
    throw new Error("Agent session navigation left the requested conversation");
  }
  if (anchorMessageId !== undefined) {
    await navigate({ agentId, conversationId, anchorMessageId, replace: true });
    check();
  }
  await revealAgentSessionTurn(chat, conversationId, turnId, check);
  chat.markRead(agentId, conversationId);
}
