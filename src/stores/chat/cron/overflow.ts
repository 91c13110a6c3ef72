import { BoundedMap } from "#shared/bounded-map.ts";
import { chatFlows } from "../flows.ts";
import { agentIdForConversation } from "../turns.ts";

/** By conversation: counts the summaries that found no room, and so have to come from the stored history. */
const overflows = new BoundedMap<string, number>();
const loading = new Set<string>();

export const pendingCronOverflow = (convId: string): number | undefined => overflows.get(convId);

export function markPendingCronOverflow(convId: string): void {
  if (convId) overflows.set(convId, (overflows.get(convId) ?? 0) + 1);
}

/** Stored history has what overflowed before it was asked for, and nothing later. */
export function settlePendingCronOverflow(convId: string, seen: number | undefined): void {
  if (seen !== undefined && overflows.get(convId) === seen) overflows.delete(convId);
}

export function retryPendingCronOverflowHistory(convId: string): void {
  if (overflows.has(convId) && !loading.has(convId)) void loadUntilSettled(convId);
}

async function loadUntilSettled(convId: string): Promise<void> {
  const agentId = agentIdForConversation(convId);
  if (!agentId) return;
  loading.add(convId);
  try {
    let seen: number | undefined;
    while (overflows.has(convId) && seen !== overflows.get(convId)) {
      seen = overflows.get(convId);
      await chatFlows.loadChatSessionHistory(agentId, convId, { preserveActiveConversation: true });
    }
  } finally {
    loading.delete(convId);
  }
}

export function clearCronOverflow(convId?: string): void {
  if (convId === undefined) overflows.clear();
  else overflows.delete(convId);
}
