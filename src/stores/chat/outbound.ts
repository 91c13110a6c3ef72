import type { ChatEvent, SocketRole } from "#shared/chat-protocol.ts";
import type { ChatClient } from "#src/services/chat-client.ts";
import { BackgroundLine, withTransientChatConnection as withTransient } from "#src/services/chat-outbound.ts";
import { getDeliveryReceiptForSession } from "./delivery/receipts.ts";
import { chatFlows } from "./flows.ts";
import { useChatStore } from "./store.ts";
import { getTurnIdForConv, isPendingTurn } from "./turns.ts";

/** Sockets beside the focused one: for one operation in another session, or for a turn that runs out of sight. */

const addressFor = (agentId: string, sessionId: string) => (role: SocketRole) =>
  chatFlows.buildChatSessionUrl(agentId, sessionId, role);

const withTransientChatConnection = <Result>(
  agentId: string,
  sessionId: string,
  operation: (client: ChatClient) => Result | Promise<Result>,
): Promise<Result> => withTransient({ agentId, sessionId }, addressFor(agentId, sessionId), operation);

type Followed = { line: BackgroundLine; opened: Promise<void>; onEnded?: () => void };

/** By session. Each lasts as long as its session runs a turn. */
const lines = new Map<string, Followed>();

const isShown = (sessionId: string): boolean =>
  useChatStore.getState().activeConversationId === sessionId ||
  chatFlows.getChatConnectionBinding().sessionId === sessionId;

/** A message is on its way that nobody has proven yet. */
function isSending(sessionId: string): boolean {
  const turnId = getTurnIdForConv(sessionId);
  return (turnId !== null && isPendingTurn(turnId)) || getDeliveryReceiptForSession(sessionId) !== undefined;
}

function lineFor(agentId: string, sessionId: string, prepare: (client: ChatClient) => void): Followed {
  const known = lines.get(sessionId);
  if (known) return known;
  const line = new BackgroundLine(addressFor(agentId, sessionId), (event) => onFrame(sessionId, event));
  prepare(line.client);
  line.client.setSessionHint(agentId, sessionId);
  line.life.add(() => void lines.delete(sessionId));
  const endWhenIdle = () => {
    if (getTurnIdForConv(sessionId) === null) line.life.end();
  };
  line.life.add(
    useChatStore.subscribe(({ turnIdBySession }, before) => {
      // What waits behind an ended turn takes its place before the same task is over.
      if (turnIdBySession !== before.turnIdBySession) queueMicrotask(endWhenIdle);
    }),
  );
  const followed: Followed = { line, opened: line.open(() => !isSending(sessionId)) };
  lines.set(sessionId, followed);
  return followed;
}

function onFrame(sessionId: string, event: ChatEvent): void {
  const turnId = getTurnIdForConv(sessionId);
  chatFlows.applyChatEvent(event, { sessionId, by: "server" });
  if (turnId === null || !saysEnded(event, turnId) || isSending(sessionId)) return;
  lines.get(sessionId)?.onEnded?.();
  chatFlows.releaseBackgroundTurnTerminal(sessionId, turnId);
}

function saysEnded({ type, turn_id, data }: ChatEvent, turnId: string): boolean {
  if (type === "turn.end") return turn_id === turnId;
  if (type !== "turn.resume.ack" || data["ready"] === false) return false;
  return data["in_flight"] !== true || data["turn_id"] !== turnId;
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
  // Nothing runs there yet, so there is nothing to ask for.
  const { line, opened } = lineFor(agentId, sessionId, (client) => client.skipNextAutoResume(agentId, sessionId));
  await opened;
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

/** Settles when the turn is followed. `onEnded` runs once, when it has ended. */
async function observeBackgroundTurnTerminal(
  agentId: string,
  sessionId: string,
  _turnId: string,
  onEnded: () => void,
): Promise<void> {
  const followed = lineFor(agentId, sessionId, () => undefined);
  followed.onEnded = onEnded;
  // Without a socket the account's events tell of the end.
  await followed.opened.catch(() => undefined);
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

export const outboundFlows = {
  withTransientChatConnection,
  chatClientFor,
  recoverDelivery,
  observeBackgroundTurnTerminal,
  stopBackgroundTurnObserver,
  stopAllBackgroundTurnObservers,
};
