import { normalizeMeetingId } from "#shared/meeting-id.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { LocalServerError } from "#src/services/local-server/errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { trackRecordEvent } from "#src/services/tracking/index.ts";
import { sessionBelongsToAgent } from "#src/utils/chat/converters/conversation.ts";
import { getDraft } from "#src/stores/chat/drafts/index.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useContextChatSessionStore } from "#src/stores/context-chat/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { buildMeetingQuote, type QuoteLabels } from "./quote.ts";

const NOT_THERE = 20_007;

/** The device has summed up nothing yet. */
export class MeetingQuoteUnavailableError extends Error {
  constructor() {
    super("there is nothing to quote of this meeting yet");
  }
}
/** The agent that has worked on the meeting is gone. */
export class MeetingAgentUnavailableError extends Error {
  constructor() {
    super("meeting agent unavailable");
  }
}

const stagedIn = (conversationId: string) => useChatStore.getState().pendingQuotesByConv[conversationId] ?? [];
const isReference = ({ meetingId, askFlowId }: QuotedRef) => meetingId !== undefined && askFlowId !== undefined;

/**
 * Puts the meeting among what goes along with the next message. Answers whether it is there. With `replaces`, other
 * meetings that were put there give way; what the user has quoted never does.
 */
export function stageMeetingQuote(conversationId: string, quote: QuotedRef, replaces: boolean): boolean {
  const { addPendingQuote, removePendingQuote } = useChatStore.getState();
  const before = stagedIn(conversationId);
  if (before.some(({ meetingId }) => normalizeMeetingId(meetingId) === quote.meetingId)) return true;
  const answer = addPendingQuote(conversationId, quote);
  const isThere = answer === "added" || answer === "duplicate";
  if (!replaces) return isThere;
  const others = before.flatMap((one, at) => (isReference(one) ? at : []));
  if (!isThere && others.length < before.length) return false;
  for (const at of others.toReversed()) removePendingQuote(conversationId, at);
  return isThere || (others.length > 0 && addPendingQuote(conversationId, quote) === "added");
}

/** What was put into a chat for a meeting's page leaves it with the page, unless the user is writing about it. */
export function takeMeetingFromChat(id: string): void {
  const meetingId = normalizeMeetingId(id);
  const { pendingQuotesByConv, removePendingQuote } = useChatStore.getState();
  for (const [conversationId, quotes] of Object.entries(pendingQuotesByConv)) {
    const at = quotes.findIndex((one) => isReference(one) && normalizeMeetingId(one.meetingId) === meetingId);
    if (at >= 0 && !getDraft(conversationId).trim()) removePendingQuote(conversationId, at);
  }
}

async function sessionExists(client: LocalServerClient, agentId: string, sessionId: string): Promise<boolean> {
  const isDeleted = () => useChatStore.getState().locallyDeletedSessionIds.includes(sessionId);
  if (isDeleted()) return false;
  const awaiting = useChatStore.getState().sessionsAwaitingFirstSend;
  // The device may not list one without a message.
  if (awaiting.some((one) => one.sessionId === sessionId && one.resourceKey === currentChatResourceKey())) return true;
  try {
    await client.getChatSession(agentId, sessionId);
  } catch (error) {
    if (error instanceof LocalServerError && (error.httpStatus === 404 || error.code === NOT_THERE)) return false;
    throw error;
  }
  return !isDeleted();
}

/**
 * Brings the meeting into a chat beside its page: the one that stands there, the meeting's own, or a new one, which the
 * user may also want in any case. Answers false when the user has gone on meanwhile.
 */
export async function attachMeetingToChat(
  meeting: Meeting,
  labels: QuoteLabels,
  client: LocalServerClient,
  isCurrent: () => boolean,
  wantsNew = false,
): Promise<boolean> {
  const agentId = meeting.agent_id;
  const meetingId = normalizeMeetingId(meeting.id);
  const { agents } = useWorkspaceStore.getState();
  const { createSession, conversationsByAgent } = useChatStore.getState();
  const belongs = (sessionId: string | null | undefined): sessionId is string =>
    typeof sessionId === "string" && sessionBelongsToAgent(sessionId, agentId, conversationsByAgent[agentId]);
  const deviceSn = useConnectionStore.getState().result?.deviceSn;
  const pointer = deviceSn === undefined ? undefined : useContextChatSessionStore.getState().pointerFor(deviceSn);
  const beside = pointer?.agentId === agentId && belongs(pointer.conversationId) ? pointer.conversationId : undefined;
  const known = beside && stagedIn(beside).find((one) => normalizeMeetingId(one.meetingId) === meetingId)?.askFlowId;
  const askFlowId = known ?? crypto.randomUUID();
  if (meetingId) trackRecordEvent("tolv_record_chatclick", { record_id: meetingId, ask_flow_id: askFlowId });

  if (!agents.some(({ id }) => id === agentId)) throw new MeetingAgentUnavailableError();
  const built = buildMeetingQuote(meeting, labels);
  if (!built) throw new MeetingQuoteUnavailableError();
  const quote = { ...built, askFlowId };
  const show = (conversationId: string) => {
    useContextChatSessionStore.getState().commit(agentId, conversationId);
    return true;
  };
  const isBesideThere = !wantsNew && beside !== undefined && (await sessionExists(client, agentId, beside));
  if (!isCurrent()) return false;
  if (isBesideThere && stageMeetingQuote(beside, quote, true)) return show(beside);

  const own =
    !wantsNew && meeting.session_id !== beside && belongs(meeting.session_id) ? meeting.session_id : undefined;
  const isOwnThere = own !== undefined && (await sessionExists(client, agentId, own));
  if (!isCurrent()) return false;
  const chosen = isOwnThere ? own : await createSession(agentId, { activate: false, preserveLastConversation: true });
  if (!isCurrent()) return false;
  if (!belongs(chosen)) throw new Error("invalid meeting conversation");
  if (!stageMeetingQuote(chosen, quote, false)) throw new Error("meeting quote unavailable");
  return show(chosen);
}
