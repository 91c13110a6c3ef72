import { BoundedMap } from "#shared/bounded-map.ts";
import { reconcileScheduledShortcutIntent } from "../../destination-guides/index.ts";
import { chatFlows } from "../flows.ts";
import { letGoOn } from "../going-on.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { agentIdForConversation } from "../turns.ts";
import { settlePendingCronOverflow } from "./overflow.ts";

const LONGEST_WAIT_MS = 15_000;
const RETRY_MS = 1000;
const MOST_MISSES = 3;
const MOST_WAITS = 64;

type Wait = { turnId: string; misses: number; timeout: Timer; retry?: Timer };
type Timer = ReturnType<typeof setTimeout>;

function stop({ timeout, retry }: Wait): void {
  clearTimeout(timeout);
  clearTimeout(retry);
}

/** By conversation: for whose answer the held-back reports wait, to stand behind it. */
const waits = new BoundedMap<string, Wait>(MOST_WAITS, (wait, convId) => {
  stop(wait);
  letGoOn(convId);
});

/** Whether reports still wait for an answer; the queue waits with them. */
export const isWaitingForCronFlush = (convId: string): boolean => waits.has(convId);

export function clearCronFlushWait(convId: string): void {
  const wait = waits.get(convId);
  if (!wait) return;
  stop(wait);
  waits.delete(convId);
  letGoOn(convId);
}

export function clearCronFlushWaits(): void {
  for (const convId of waits.keys()) clearCronFlushWait(convId);
}

/** A turn that this window didn't start has ended: shows what was held back, behind its answer. */
export function flushCronAfterWinnerTurn(
  convId: string,
  turnId?: string,
  finalText?: string,
  { waitForBubble = true }: { waitForBubble?: boolean } = {},
): void {
  if (!convId) return;
  void reconcileScheduledShortcutIntent(convId);
  if (turnId) ensureEndedTurnBubble(convId, turnId, finalText ?? "");
  clearCronFlushWait(convId);
  letGoOn(convId);
  const hasParked = useChatStore.getState().pendingCronBySession[convId] !== undefined;
  if (!waitForBubble || !hasParked || !turnId || hasAnswer(convId, turnId)) return;
  const timeout = setTimeout(() => clearCronFlushWait(convId), LONGEST_WAIT_MS);
  waits.set(convId, { turnId, misses: 0, timeout });
}

const isAnswerOf = (turnId: string) => (message: Message) => message.role === "agent" && message.turnId === turnId;
const hasAnswer = (convId: string, turnId: string): boolean =>
  useChatStore.getState().messagesByConv[convId]?.some(isAnswerOf(turnId)) ?? false;

/** The answer as its end told it, until the stored history brings the whole of it. */
export function ensureEndedTurnBubble(convId: string, turnId: string, finalText: string): void {
  const content = finalText.trim();
  if (!content || hasAnswer(convId, turnId)) return;
  const id = `hist-end-${turnId}`;
  const create: Message = { id, role: "agent", content, createdAt: "", agentStatus: "done", turnId };
  useChatStore.setState(({ messagesByConv }) => ({
    messagesByConv: {
      ...messagesByConv,
      [convId]: reduce(messagesByConv[convId] ?? [], { source: "local", host: { id, create } }),
    },
  }));
}

/** Stored history has come. `overflow` is what `pendingCronOverflow` said when it was asked for. */
export function maybeFlushCronAfterHistory(convId: string, overflow?: number): void {
  settlePendingCronOverflow(convId, overflow);
  const wait = waits.get(convId);
  if (!wait) return;
  if (hasAnswer(convId, wait.turnId) || ++wait.misses >= MOST_MISSES) {
    clearCronFlushWait(convId);
    return;
  }
  clearTimeout(wait.retry);
  wait.retry = setTimeout(() => {
    const agentId = agentIdForConversation(convId);
    if (agentId) void chatFlows.loadChatSessionHistory(agentId, convId, { preserveActiveConversation: true });
  }, RETRY_MS);
}
