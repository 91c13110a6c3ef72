import type { DeviceAgent } from "#src/services/local-server/index.ts";

const LONGEST_MS = 60_000;

/** Agents that were deleted, and until when a list that still has them isn't believed. */
const deleted = new Map<string, number>();
/** Agents that were just made, and until when a list without them isn't believed. */
const made = new Map<string, { row: DeviceAgent; until: number }>();

/** A deletion that is under way has no `until`: it ends with `noteAgentStays`, or with a list that confirms it. */
export function noteDeletedAgent(agentId: string, until = Date.now() + LONGEST_MS): void {
  made.delete(agentId);
  deleted.set(agentId, until);
}
export const noteAgentStays = (agentId: string): void => void deleted.delete(agentId);
export const noteMadeAgent = (row: DeviceAgent): void => void made.set(row.id, { row, until: Date.now() + LONGEST_MS });

export function forgetCorrections(): void {
  deleted.clear();
  made.clear();
}

/** The device's list as it will soon be: it was read before the last change, or the device is still at it. */
export function corrected(listed: readonly DeviceAgent[]): readonly DeviceAgent[] {
  const isListed = (agentId: string) => listed.some(({ id }) => id === agentId);
  for (const [agentId, until] of deleted) if (until < Date.now() || !isListed(agentId)) deleted.delete(agentId);
  for (const [agentId, { until }] of made) if (until < Date.now() || isListed(agentId)) made.delete(agentId);
  return [...listed.filter(({ id }) => !deleted.has(id)), ...[...made.values()].map(({ row }) => row)];
}
