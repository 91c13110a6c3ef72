import { OFFICE_MAXIMUM_STATIONS } from "../domain/dimensions.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { isDeskIndex } from "../domain/personalities.ts";

/** How long everybody stays with what they do while nothing happens. */
export const TOWN_ACTIVITY_CYCLE_DURATION_MS = 20_000;

/** One figure for each workstation. Whoever claims a free one first keeps it. */
export function reconcileTownAgentDeskAssignments(
  agents: readonly Pick<OfficeAgent, "id" | "deskIndex">[],
): Map<string, number> {
  const desks = new Map<string, number>();
  const taken = new Set<number>();
  const enter = (id: string, desk: number) => {
    desks.set(id, desk);
    taken.add(desk);
  };
  const seen = new Set<string>();
  for (const { id, deskIndex } of agents) {
    if (!seen.has(id) && isDeskIndex(deskIndex) && !taken.has(deskIndex)) enter(id, deskIndex);
    seen.add(id);
  }
  let free = 0;
  for (const id of seen) {
    if (desks.has(id)) continue;
    while (taken.has(free)) free++;
    if (free >= OFFICE_MAXIMUM_STATIONS) break;
    enter(id, free);
  }
  return desks;
}
