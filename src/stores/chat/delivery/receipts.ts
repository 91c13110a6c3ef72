import { boundedId, isSequence } from "#shared/chat-protocol.ts";

/** A message that went out and whose arrival isn't proven yet. */
export type DeliveryReceipt = {
  turnId: string;
  agentId: string;
  sessionId: string;
  convId: string;
  userMsgId: string;
  agentMsgId?: string;
  clientMsgId?: string;
  /** Marks what isn't a turn of its own; it is proven by its client message id only and never moves. */
  command?: string;
  /** How many characters its pictures have, when it takes any along. */
  pictureChars?: number;
  attempts: number;
  resumeGeneration?: number;
};

const DELIVERY_RECEIPT_TIMEOUT_MS = 15_000;
/** On a slow line. A new socket would begin with all pictures again, and so they would never arrive. */
const CHARS_PER_MS = 50;
const MAX_PENDING_DELIVERY_RECEIPTS = 64;

type Pending = { receipt: DeliveryReceipt; timer: ReturnType<typeof setTimeout> };
const pendingReceipts = new Map<string, Pending>();

const isId = (id: unknown) => boundedId(id) !== undefined;
const isOptionalId = (id: unknown) => id === undefined || isId(id);

/**
 * The name of a receipt in every function here: its turn id. A command runs inside a turn that may have a receipt of
 * its own, and must not be proven by that turn's frames.
 */
export const deliveryReceiptKey = ({
  turnId,
  command,
  clientMsgId,
}: Pick<DeliveryReceipt, "turnId" | "command" | "clientMsgId">): string =>
  command ? JSON.stringify([turnId, clientMsgId]) : turnId;

function startTimer(receipt: DeliveryReceipt, onTimeout: (turnId: string) => void) {
  const patience = DELIVERY_RECEIPT_TIMEOUT_MS + (receipt.pictureChars ?? 0) / CHARS_PER_MS;
  // The receipt may have moved to another turn meanwhile.
  return setTimeout(() => onTimeout(deliveryReceiptKey(receipt)), patience);
}

function remove(key: string, { receipt, timer }: Pending): DeliveryReceipt {
  clearTimeout(timer);
  pendingReceipts.delete(key);
  return { ...receipt };
}

/** False when the ids can't be right or too much is unproven; the message then counts on its acknowledgement alone. */
export function armDeliveryReceipt(
  sent: Omit<DeliveryReceipt, "attempts" | "resumeGeneration">,
  onTimeout: (turnId: string) => void,
): boolean {
  const { turnId, agentId, sessionId, convId, userMsgId, agentMsgId, clientMsgId, command } = sent;
  if (![turnId, agentId, sessionId, convId, userMsgId].every(isId)) return false;
  if (!isOptionalId(agentMsgId) || !isOptionalId(clientMsgId) || (command && !clientMsgId)) return false;
  const key = deliveryReceiptKey(sent);
  const previous = pendingReceipts.get(key);
  if (!previous && pendingReceipts.size >= MAX_PENDING_DELIVERY_RECEIPTS) return false;
  if (previous) remove(key, previous);
  const receipt = { ...sent, attempts: 0 };
  pendingReceipts.set(key, { receipt, timer: startTimer(receipt, onTimeout) });
  return true;
}

/** The device matched a repeated message to the turn that its first copy had started. */
export function rekeyDeliveryReceipt(turnId: string, originalTurnId: string): boolean {
  const pending = pendingReceipts.get(turnId);
  if (!isId(originalTurnId) || turnId === originalTurnId || !pending || pendingReceipts.has(originalTurnId))
    return false;
  pendingReceipts.delete(turnId);
  pending.receipt.turnId = originalTurnId;
  pendingReceipts.set(originalTurnId, pending);
  return true;
}

/** Proof has come. Null when nothing was open, or it was another agent's or session's. */
export function acknowledgeDeliveryReceipt(
  turnId: string,
  scope: { agentId?: string; sessionId?: string } = {},
): DeliveryReceipt | null {
  const pending = pendingReceipts.get(turnId);
  if (!pending) return null;
  const { agentId, sessionId } = pending.receipt;
  if ((scope.agentId ?? agentId) !== agentId || (scope.sessionId ?? sessionId) !== sessionId) return null;
  return remove(turnId, pending);
}

export function getDeliveryReceipt(turnId: string): DeliveryReceipt | undefined {
  const pending = pendingReceipts.get(turnId);
  return pending && { ...pending.receipt };
}

export const deliveryReceiptsOf = (sessionId: string): DeliveryReceipt[] =>
  [...pendingReceipts.values()].flatMap(({ receipt }) => (receipt.sessionId === sessionId ? [{ ...receipt }] : []));

export const getDeliveryReceiptForSession = (sessionId: string): DeliveryReceipt | undefined =>
  deliveryReceiptsOf(sessionId)[0];

/** The messages of a conversation that are on their way. */
export const unprovenMessageIds = (convId: string): string[] =>
  [...pendingReceipts.values()].flatMap(({ receipt }) => (receipt.convId === convId ? [receipt.userMsgId] : []));

export function clearDeliveryReceipt(turnId: string): DeliveryReceipt | undefined {
  return acknowledgeDeliveryReceipt(turnId) ?? undefined;
}

/** Another wait of the same length. */
export function retryDeliveryReceipt(turnId: string, onTimeout: (turnId: string) => void): void {
  const pending = pendingReceipts.get(turnId);
  if (!pending) return;
  clearTimeout(pending.timer);
  pending.receipt.attempts++;
  pending.timer = startTimer(pending.receipt, onTimeout);
}

export function setDeliveryReceiptResumeGeneration(turnId: string, generation: number): boolean {
  const pending = pendingReceipts.get(turnId);
  if (!pending || !isSequence(generation)) return false;
  pending.receipt.resumeGeneration = generation;
  return true;
}

export function clearAllDeliveryReceipts(): void {
  for (const { timer } of pendingReceipts.values()) clearTimeout(timer);
  pendingReceipts.clear();
}
