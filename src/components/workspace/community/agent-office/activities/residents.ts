import type { Point } from "../domain/geometry.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { gatherMeeting, officePersonalityForAgent, type OfficePersonality } from "../domain/personalities.ts";
import { stableUnit } from "../domain/stable-unit.ts";
import type { TownActionCatalog } from "./actions.ts";
import type { TownActivityRuntimeResident } from "./runtime/state.ts";

const FAVOURITE = 1.6;

/** How much an agent likes each pastime today. What its character says nothing about is drawn by day, too. */
export function ambientActionWeights(
  agentId: string,
  { dayKey, activityWeights, favoriteActivity }: OfficePersonality,
  actions: TownActionCatalog,
): Record<string, number> {
  const own: Readonly<Record<string, number>> = activityWeights;
  return Object.fromEntries(
    actions.map(({ id, baseWeight }) => {
      const weight = own[id] ?? baseWeight * (0.4 + 0.8 * stableUnit(`${agentId}:${dayKey}:${id}`));
      return [id, id === favoriteActivity ? weight * FAVOURITE : weight];
    }),
  );
}

export type ActivityAgent = Pick<OfficeAgent, "id" | "state" | "deskIndex" | "personality">;
const activeStates: ReadonlySet<string> = new Set(["thinking", "tool", "replying", "clarify", "error"]);
export const officeStateIsActiveWork = (state: string): boolean => activeStates.has(state);

/** The roster as the runtime wants it. In every fourth cycle some have a meeting on their mind. */
export function activityResidents(
  agents: readonly ActivityAgent[],
  {
    actions,
    cycle,
    meetingRooms,
    positionOf,
    supportedActions = () => actions.map(({ id }) => id),
    isCalledAway = () => false,
    isOpening = false,
  }: {
    actions: TownActionCatalog;
    cycle: number;
    meetingRooms: number;
    positionOf: (agentId: string) => Point;
    /** Undefined while the figure hasn't loaded. */
    supportedActions?: (agentId: string) => readonly string[] | undefined;
    isCalledAway?: (agentId: string) => boolean;
    isOpening?: boolean;
  },
): TownActivityRuntimeResident[] {
  const idle = agents.filter(({ state }) => state === "idle");
  const attendees = new Set(gatherMeeting(idle, cycle, meetingRooms).map(({ agentId }) => agentId));
  return agents.map((agent) => {
    const { id, deskIndex, state } = agent;
    const personality = agent.personality ?? officePersonalityForAgent(id);
    const supported = supportedActions(id);
    const { activityQueue: deck } = personality;
    const next = deck[Math.max(0, cycle) % deck.length];
    const weights = ambientActionWeights(id, personality, actions);
    // Who has just come to see them finds them there, not across the street.
    if (isOpening) weights["restroom"] = 0;
    return {
      residentId: id,
      capabilitiesReady: supported !== undefined,
      working: officeStateIsActiveWork(state),
      ambientEligible: state === "idle" && !isCalledAway(id),
      position: positionOf(id),
      deskIndex,
      supportedActions: supported ?? [],
      ambientActionWeights: weights,
      ambientActionQueue: attendees.has(id) ? ["meeting"] : next ? [next] : [],
    };
  });
}
