import type { ChatEvent, SocketRole } from "#shared/chat-protocol.ts";
import { Scope } from "#shared/scope.ts";
import type { ChatClient } from "#src/services/chat/chat-client.ts";
import {
  BackgroundLine,
  hasFreeSlot,
  withTransientChatConnection as withTransient,
} from "#src/services/chat/chat-outbound.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { getDeliveryReceiptForSession } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { isAsking } from "../turn-state.ts";
import { agentIdForConversation, getTurnIdForConv, isPendingTurn, ownerOfTurn } from "../turns.ts";

/** Sockets beside the focused one: for one operation in another session, or for a turn that runs out of sight. */

const addressFor = (agentId: string, sessionId: string) => (role: SocketRole) =>
  chatFlows.buildChatSessionUrl(agentId, sessionId, role);

const withTransientChatConnection = <Result>(
  agentId: string,
  sessionId: string,
  operation: (client: ChatClient) => Result | Promise<Result>,
): Promise<Result> => withTransient({ agentId, sessionId }, addressFor(agentId, sessionId), operation);

type Followed = { line: BackgroundLine; opened: Promise<void> };

/** By session. Each lasts as long as its session runs a turn. */
const lines = new Map<string, Followed>();

const isShown = (sessionId: string): boolean => useChatStore.getState().activeConversationId === sessionId;

/** A message is on its way that nobody has proven yet. */
function isSending(sessionId: string): boolean {
  const turnId = getTurnIdForConv(sessionId);
  return (turnId !== null && isPendingTurn(turnId)) || getDeliveryReceiptForSession(sessionId) !== undefined;
}

function lineFor(agentId: string, sessionId: string, prepare?: (client: ChatClient) => void): Followed {
  const known = lines.get(sessionId);
  if (known) return known;
  const line = new BackgroundLine(addressFor(agentId, sessionId), (event) => onFrame(sessionId, event));
  prepare?.(line.client);
  line.client.setSessionHint(agentId, sessionId);
  line.life.add(() => void lines.delete(sessionId));
  line.life.add(
    useChatStore.subscribe(({ turnIdBySession }, before) => {
      if (turnIdBySession !== before.turnIdBySession) endWhenIdle(sessionId);
    }),
  );
  const followed: Followed = { line, opened: line.open(() => !isSending(sessionId)) };
  lines.set(sessionId, followed);
  return followed;
}

/** What waits behind an ended turn takes its place before the same task is over. */
function endWhenIdle(sessionId: string): void {
  queueMicrotask(() => {
    const isIdle = getTurnIdForConv(sessionId) === null && !chatFlows.isConcurrentTurnBlocked(sessionId);
    if (isIdle) lines.get(sessionId)?.line.life.end();
  });
}

function onFrame(sessionId: string, event: ChatEvent): void {
  chatFlows.applyChatEvent(event, { sessionId, by: "server" });
  if (event.type === "turn.resume.ack") endWhenIdle(sessionId);
}

/**
 * The open socket over which a session is spoken to. What is shown has the focused one; any other session gets its
 * own, so that nothing is taken from under the user's eyes.
 */
async function chatClientFor(agentId: string, sessionId: string): Promise<ChatClient> {
  if (!lines.has(sessionId) && isShown(sessionId)) {
    await chatFlows.ensureChatSessionConnection(agentId, sessionId);
    return chatFlows.getChatClient();
  }
  // A question that was asked out of sight has to be heard. Else nothing runs there yet, and there is nothing to ask for.
  const { line, opened } = lineFor(agentId, sessionId, (client) => {
    if (!isAsking(sessionId)) client.skipNextAutoResume(agentId, sessionId);
  });
  await opened;
  if (!line.client.isConnected()) await line.reopen();
  return line.client;
}

/** Asks, over a new socket, what became of a message. `onResumePrepared` gets the number of that question. */
async function recoverDelivery(
  agentId: string,
  sessionId: string,
  onResumePrepared: (generation: number) => boolean,
): Promise<void> {
  if (!lines.has(sessionId) && isShown(sessionId)) {
    return chatFlows.recoverChatDelivery(agentId, sessionId, onResumePrepared);
  }
  const prepare = (client: ChatClient) => {
    client.disconnect();
    if (onResumePrepared(client.reserveNextResumeGeneration())) return;
    throw new Error("[chat-outbound] delivery receipt disappeared before recovery");
  };
  const known = lines.get(sessionId);
  if (known) prepare(known.line.client);
  await (known ? known.line.reopen() : lineFor(agentId, sessionId, prepare).opened);
}

/** Somebody else's turn holds up a message: its frames only come to who asks for it. */
function followWinner(agentId: string, sessionId: string, turnId: string): void {
  const known = lines.get(sessionId);
  if (known) known.line.client.sendResume();
  else if (isShown(sessionId)) chatFlows.requestFocusedResumeFromLifecycle(agentId, sessionId, turnId);
}

/**
 * Out of sight, somebody has to hear the end of each turn that messages or another feature wait for, and the proof of
 * each message. The account's events tell of ends, too, but they can be away.
 */
function needsLine(sessionId: string): boolean {
  const turnId = getTurnIdForConv(sessionId);
  const isRunning = turnId !== null && !isPendingTurn(turnId);
  const isWaitedFor = useChatStore.getState().messageQueue[sessionId] !== undefined;
  const owner = ownerOfTurn(turnId);
  return (
    (isRunning && owner !== undefined && chatFlows.isAgentTurnAwaited(owner.msgId)) ||
    (isWaitedFor && (isRunning || chatFlows.isConcurrentTurnBlocked(sessionId))) ||
    (isRunning && getDeliveryReceiptForSession(sessionId) !== undefined)
  );
}

function listenOutOfSight(): void {
  const { turnIdBySession, messageQueue } = useChatStore.getState();
  for (const sessionId of new Set([...turnIdBySession.keys(), ...Object.keys(messageQueue)])) {
    const agentId = agentIdForConversation(sessionId);
    if (agentId && !isShown(sessionId) && needsLine(sessionId)) observeBackgroundTurnTerminal(agentId, sessionId);
  }
}

function observeBackgroundTurnTerminal(agentId: string, sessionId: string): void {
  if (!lines.has(sessionId) && hasFreeSlot()) lineFor(agentId, sessionId).opened.catch(() => undefined);
}

/** Runs once in every page. */
function startBackgroundLines(): () => void {
  const scope = new Scope();
  scope.add(
    useChatStore.subscribe((now, before) => {
      const isOther = (["turnIdBySession", "messageQueue", "activeConversationId"] as const).some(
        (key) => now[key] !== before[key],
      );
      if (isOther) listenOutOfSight();
    }),
  );
  scope.add(
    useConnectionStore.subscribe((now, before) => {
      const isOther = now.phase !== before.phase || now.result !== before.result;
      if (now.phase === "connected" && isOther) listenOutOfSight();
    }),
  );
  scope.add(stopAllBackgroundTurnObservers);
  return () => scope.end();
}

/**
 * The session is shown now, and the focused socket asks for its turn. A turn that only begins would be missed by that
 * question, so its socket stays to its end.
 */
function stopBackgroundTurnObserver(sessionId: string): void {
  if (!isSending(sessionId)) lines.get(sessionId)?.line.life.end();
}

function stopAllBackgroundTurnObservers(): void {
  for (const { line } of lines.values()) line.life.end();
}

/** Whether a socket is there, or on its way, that tells of the session's turns. */
const hasChatSocket = (sessionId: string): boolean =>
  lines.has(sessionId) || chatFlows.getChatConnectionBinding().sessionId === sessionId;

export const outboundFlows = {
  hasChatSocket,
  withTransientChatConnection,
  chatClientFor,
  recoverDelivery,
  followWinner,
  startBackgroundLines,
  stopBackgroundTurnObserver,
  stopAllBackgroundTurnObservers,
};
