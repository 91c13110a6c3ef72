import type { DeviceAgent } from "#src/services/local-server/index.ts";

const LONGEST_MS = 60_000;

/** Agents that were deleted on another client, and until when a list that still has them isn't believed. */
const deletedElsewhere = new Map<string, number>();

export const noteDeletedAgent = (agentId: string): void => void deletedElsewhere.set(agentId, Date.now() + LONGEST_MS);
export const forgetDeletedAgents = (): void => deletedElsewhere.clear();

/** The device's list without them. It was read before the deletion, or the device is still at it. */
export function withoutDeletedAgents(listed: readonly DeviceAgent[]): readonly DeviceAgent[] {
  for (const [agentId, until] of deletedElsewhere)
    if (until < Date.now() || !listed.some(({ id }) => id === agentId)) deletedElsewhere.delete(agentId);
  return listed.filter(({ id }) => !deletedElsewhere.has(id));
}
