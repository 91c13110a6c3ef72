import { BoundedMap } from "#shared/bounded-map.ts";
import { isContractMismatchActive } from "#src/services/local-server/index.ts";
import { consumeAgentNewSessionMark } from "#src/utils/storage/skill-install-mark.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { sessionBelongsToAgent } from "#src/utils/chat/converters/conversation.ts";
import { replyOfTurn } from "../events/hosts.ts";
import { chatFlows } from "../flows.ts";
import { attachTurnObserver, closePendingTurnObserver } from "../observers.ts";
import { isChatSessionUnavailable } from "../sessions/unavailable.ts";
import { useChatStore } from "../store.ts";
import { isFailed } from "#src/utils/chat/timeline/body.ts";
import type { Message, MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { getChatComposerState, intentOf } from "#src/utils/chat/turn-intent.ts";
import { isAsking, useTurnStateStore } from "../turn-state.ts";
import { isUserMessage } from "../turns.ts";
import type {
  AgentMessage,
  AgentSendResult,
  AgentTurnOutcome,
  AgentWaitOptions,
  SendOptions,
  SendResult,
} from "./options.ts";
import { sendMessage } from "./send-message.ts";

/** Other features speak to an agent through these. They never fail; what went wrong is the result's word. */

const LONGEST_WAIT_MS = 300_000;
const LONGEST_HEARING_MS = 5000;
const MOST_WAITING = 256;

type Failure = { ok: false; error: string };
const failure = (error: string): Failure => ({ ok: false, error });
const wordOf = (error: unknown) => (error instanceof Error ? error.message : "send-failed");

function whyNot(): Failure | undefined {
  if (isContractMismatchActive()) return failure("contract-version-mismatch");
  return getCurrentLocalServerClient() ? undefined : failure("not-connected");
}

/** What became of the message by the time that it should have left. */
function outcomeOf(sent: SendResult | undefined): Failure | SendResult {
  if (!sent?.userMsgId) return failure("send-skipped");
  const message = useChatStore.getState().messagesByConv[sent.convId]?.findLast(isUserMessage(sent.userMsgId));
  if (!message) return failure("interrupted");
  return message.userStatus === "failed" ? failure("send-failed") : sent;
}

/** Behind a question a message would wait until somebody has answered: it is the answer. */
export function answerIn(convId: string) {
  const { turnIdBySession, messagesByConv } = useChatStore.getState();
  const intent = intentOf(getChatComposerState(turnIdBySession.get(convId), messagesByConv[convId]));
  return intent?.kind === "answer" ? intent : undefined;
}

/** Where an agent is told something when nobody says where. */
function usualConversation(agentId: string): string | undefined {
  const { lastConversationIdByAgent, conversationsByAgent } = useChatStore.getState();
  const known = [lastConversationIdByAgent[agentId], conversationsByAgent[agentId]?.[0]?.id];
  return known.find((id) => id !== undefined && !isChatSessionUnavailable(id));
}

/** Whether somebody is to answer there, as the device tells or the chat itself. */
export const isAskingIn = (convId: string): boolean => isAsking(convId) || answerIn(convId) !== undefined;

/** The same conversation, if a question stands there. */
export function usualConversationIfAsking(agentId: string): string | undefined {
  const usual = usualConversation(agentId);
  return usual !== undefined && answerIn(usual) ? usual : undefined;
}

/** A question that was asked while nobody looked is known to the device alone. */
export async function hearQuestion(agentId: string, convId: string): Promise<void> {
  const isKnown = () => answerIn(convId) !== undefined || !isAsking(convId);
  if (isKnown()) return;
  const hasWay = await chatFlows.chatClientFor(agentId, convId).then(
    () => true,
    () => false,
  );
  // What is said then waits for one, like any other message.
  if (!hasWay) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const look = () => isKnown() && resolve();
  const ends = [useChatStore.subscribe(look), useTurnStateStore.subscribe(look)];
  const timer = setTimeout(resolve, LONGEST_HEARING_MS);
  look();
  await promise;
  clearTimeout(timer);
  for (const end of ends) end();
}

export async function sendToAgent(agentId: string, payload: AgentMessage): Promise<AgentSendResult> {
  const refused = whyNot();
  if (refused) return refused;
  const listed = useChatStore.getState().conversationsByAgent[agentId] ?? [];
  const belongs = (id: string | undefined): id is string => sessionBelongsToAgent(id, agentId, listed);
  if (payload.conversationId !== undefined && !belongs(payload.conversationId)) return failure("invalid-conversation");
  try {
    // Conversations that were there before don't know it.
    const hasNewSkill = payload.conversationId === undefined && consumeAgentNewSessionMark(agentId);
    const wanted = payload.conversationId ?? (hasNewSkill ? undefined : usualConversation(agentId));
    const targetConversationId = belongs(wanted)
      ? wanted
      : await chatFlows.createSession(agentId, { activate: false, preserveLastConversation: !hasNewSkill });
    const { attachments, isAnswer = true, questionItemId, turnObserver, onAccepted } = payload;
    const mayAnswer = isAnswer && !attachments?.length;
    if (mayAnswer) await hearQuestion(agentId, targetConversationId);
    const answer = mayAnswer ? answerIn(targetConversationId) : undefined;
    if (questionItemId !== undefined && answer?.questionItemId !== questionItemId) return failure("question-over");
    const outcome = outcomeOf(
      await sendMessage(payload.text, agentId, attachments, {
        targetConversationId,
        preserveActiveConversation: true,
        quotes: null,
        ...(answer ? { intent: answer } : turnObserver && { turnObserver }),
        onAccepted: (convId, userMsgId) => {
          onAccepted?.(convId, userMsgId);
          // An answer has no turn of its own: the one that has asked goes on.
          if (answer) attachTurnObserver(answer.turnId, turnObserver);
        },
      }),
    );
    if ("error" in outcome) return outcome;
    return { ok: true, conversationId: outcome.convId, userMessageId: outcome.userMsgId };
  } catch (error) {
    return failure(wordOf(error));
  }
}

const waiters = new BoundedMap<string, (outcome: AgentTurnOutcome) => void>(MOST_WAITING, (resolve) =>
  resolve(failure("timeout")),
);

/** Answers who waits for the turn of that message. Who only follows its turn hears as well when that doesn't come. */
export function resolveAgentTurnByUserMsg(userMsgId: string, outcome: AgentTurnOutcome): void {
  const resolve = waiters.get(userMsgId);
  waiters.delete(userMsgId);
  resolve?.(outcome);
  const failed = !outcome.ok && (outcome.error === "interrupted" ? "interrupted" : "error");
  closePendingTurnObserver(userMsgId, failed || "completed");
}

/** Some messages of the conversation have failed together, such as those that waited behind a lost one. */
export function rejectFailedAgentTurns(convId: string): void {
  for (const { id, userStatus } of useChatStore.getState().messagesByConv[convId] ?? [])
    if (userStatus === "failed") resolveAgentTurnByUserMsg(id, failure("send-failed"));
}

/** Answers them with what the turn has said. */
export function resolveAgentTurnWithReply(userMsgId: string, reply: Message | undefined): void {
  const summary = reply?.content.trim();
  const outcome: AgentTurnOutcome = { ok: true, ...(summary && { summary }) };
  resolveAgentTurnByUserMsg(userMsgId, reply && isFailed(reply) ? failure("send-failed") : outcome);
}

/** The same for a turn that has ended unheard. What it said is in the device's history. */
export async function resolveAgentTurnFromHistory(convId: string, turnId: string, userMsgId: string): Promise<void> {
  if (!waiters.has(userMsgId)) return;
  const look = () => {
    const reply = replyOfTurn(convId, turnId);
    if (reply && isTerminal(reply)) resolveAgentTurnWithReply(userMsgId, reply);
    if (!waiters.has(userMsgId)) end();
  };
  // A later load can overtake this one, and brings it instead.
  const end = useChatStore.subscribe((now, before) => {
    if (now.messagesByConv[convId] !== before.messagesByConv[convId]) look();
  });
  await chatFlows.loadIncrementalHistory(convId);
  look();
}

export const isAgentTurnAwaited = (userMsgId: string): boolean => waiters.has(userMsgId);

export function rejectAgentTurnWaiters(): void {
  for (const userMsgId of waiters.keys()) resolveAgentTurnByUserMsg(userMsgId, failure("interrupted"));
}

export async function sendToAgentAndWait(
  agentId: string,
  text: string,
  attachment?: MessageAttachment | readonly MessageAttachment[],
  prepare?: () => Promise<void>,
  options: AgentWaitOptions = {},
): Promise<AgentTurnOutcome> {
  const refused = whyNot();
  if (refused) return refused;
  const { preserveActiveConversation, targetConversationId, context, entryId, onDispatched } = options;
  const aside: SendOptions = {
    preserveActiveConversation: true,
    quotes: null,
    ...(targetConversationId !== undefined && { targetConversationId }),
  };
  let sent: Failure | SendResult;
  try {
    await prepare?.();
    const attachments = attachment === undefined ? undefined : [attachment].flat();
    const result = await sendMessage(text, agentId, attachments, {
      ...(preserveActiveConversation && aside),
      ...(context && { context }),
      ...(entryId && { entryId }),
    });
    if (result) onDispatched?.(result.convId);
    sent = outcomeOf(result);
  } catch (error) {
    return failure(wordOf(error));
  }
  return "error" in sent ? sent : turnOf(sent.userMsgId, options.timeoutMs ?? LONGEST_WAIT_MS);
}

function turnOf(userMsgId: string, timeoutMs: number): Promise<AgentTurnOutcome> {
  const { promise, resolve } = Promise.withResolvers<AgentTurnOutcome>();
  const timer = setTimeout(() => resolveAgentTurnByUserMsg(userMsgId, failure("timeout")), timeoutMs);
  waiters.set(userMsgId, (outcome) => {
    clearTimeout(timer);
    resolve(outcome);
  });
  return promise;
}
