import { OFFICE_MAXIMUM_STATIONS } from "../domain/dimensions.ts";
import { officeInteractionSlots, type OfficeInteractionSlot } from "../domain/interaction-slots.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import {
  assignIdleActivities,
  isDeskIndex,
  officeStationCountForAgents,
  type IdleActivity,
} from "../domain/personalities.ts";
import { officeRoomLayout } from "../domain/room-layout.ts";
import { TOWN_OFFICE_ACTIONS, WORK_ACTION_ID } from "./actions.ts";
import type { TownMovementIntent } from "./movement.ts";

// Who goes where in an office that has no layout yet. With a layout, the runtime decides.

export const TOWN_ACTIVITY_CYCLE_DURATION_MS = 20_000;
export const TOWN_EXERCISE_ACTIVITY_CYCLE_DURATION_MS = 28_000;
/** The restroom lies across the street: one must be back before the next plan. */
export const TOWN_OFFSITE_ACTIVITY_CYCLE_DURATION_MS = 42_000;

export const townActivityCycleDurationMs = (activities: readonly string[]): number =>
  activities.includes("restroom")
    ? TOWN_OFFSITE_ACTIVITY_CYCLE_DURATION_MS
    : activities.some((activity) => activity === "treadmill" || activity === "workout")
      ? TOWN_EXERCISE_ACTIVITY_CYCLE_DURATION_MS
      : TOWN_ACTIVITY_CYCLE_DURATION_MS;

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

const everything = TOWN_OFFICE_ACTIONS.map(({ id }) => id);
type PlannedAgent = Pick<OfficeAgent, "id" | "state" | "deskIndex" | "personality" | "characterProfileId">;

export function planTownActivities(
  agents: readonly PlannedAgent[],
  cycle: number,
  activityOverrides: ReadonlyMap<string, IdleActivity> = new Map(),
  supportedActions: (agent: PlannedAgent) => readonly string[] = () => everything,
): TownMovementIntent[] {
  const stations = officeStationCountForAgents(agents);
  const slots = new Map<string, OfficeInteractionSlot>(
    officeInteractionSlots(officeRoomLayout(stations), stations).map((slot) => [`${slot.activity}:${slot.slot}`, slot]),
  );
  const slotOf = (activity: string, index: number) =>
    slots.get(`${activity === "smoke" ? "smoking" : activity}:${index}`);
  const supported = new Map(agents.map((agent) => [agent.id, new Set(supportedActions(agent))]));
  const assigned = new Map(
    assignIdleActivities(agents, Math.max(0, cycle))
      // More wishes than seats: who finds none stays at the desk.
      .filter(({ agentId, activity, slot }) => supported.get(agentId)!.has(activity) && slotOf(activity, slot))
      .map(({ agentId, activity, slot }) => [agentId, { activity, slot }]),
  );
  const keyOf = ({ activity, slot }: { activity: IdleActivity; slot: number }) => `${activity}:${slot}`;
  const taken = new Set([...assigned].flatMap(([id, own]) => (activityOverrides.has(id) ? [] : [keyOf(own)])));
  const firstFree = (activity: IdleActivity) => {
    let slot = 0;
    while (taken.has(keyOf({ activity, slot }))) slot++;
    return slotOf(activity, slot) && { activity, slot };
  };
  for (const { id, state } of agents) {
    const activity = activityOverrides.get(id);
    if (!activity) continue;
    const isPossible = state === "idle" && supported.get(id)!.has(activity);
    const place = (isPossible && firstFree(activity)) || assigned.get(id);
    // What it would keep may have gone to somebody else by now.
    if (!place || taken.has(keyOf(place))) assigned.delete(id);
    else {
      taken.add(keyOf(place));
      assigned.set(id, place);
    }
  }
  return agents.flatMap(({ id, deskIndex }, index): TownMovementIntent[] => {
    const own = assigned.get(id);
    const atDesk = deskIndex !== undefined && supported.get(id)!.has(WORK_ACTION_ID);
    const place = own ? slotOf(own.activity, own.slot) : atDesk ? slotOf("desk", deskIndex) : undefined;
    if (!place) return [];
    const { approach, rotationY, surface: style, transitionMode } = place;
    return [
      {
        sourceAgentId: id,
        activity: place.activity,
        destination: { ...place.destination },
        revision: Math.max(0, cycle) * 10_000 + index + 1,
        interactionSlotId: place.id,
        reservationGroup: place.reservationGroup,
        arrivalRotationY: rotationY,
        surfaceArrival: { approach: { ...approach }, rotationY, style, ...(transitionMode ? { transitionMode } : {}) },
      },
    ];
  });
}
