import type { TownLocalArea, TownSurface } from "../domain/geometry.ts";

// What figures can do: with which furniture or on which free floor, for how long, and what happens when there is none.

export type TownActionRequirement =
  | { type: "none"; surface: "stand"; clearance?: TownLocalArea }
  | { type: "resource"; capability: string; surface: TownSurface; minimumClearance?: TownLocalArea };
export type TownActionUnavailablePolicy =
  | { type: "skip" }
  | { type: "wait"; maximumWaitMs?: number }
  | { type: "fallback"; actionId: string };

export interface TownActionDefinition {
  id: string;
  /** What the figure is seen doing. */
  activity: string;
  /** The motion that shows it. */
  animationId: string;
  requirement: TownActionRequirement;
  unavailablePolicy: TownActionUnavailablePolicy;
  performDuration: { minimumMs: number; maximumMs: number };
  cooldownMs: number;
  /** How much a figure likes it of itself. 0 is only done when asked. */
  baseWeight: number;
  tags: readonly string[];
}
export type TownActionCatalog = readonly TownActionDefinition[];

/** Leisure at a workstation, which is given up as soon as somebody has to work there. */
export const YIELD_TO_WORK_TAG = "yield-to-work";
export const WORK_ACTION_ID = "desk";

const SECOND = 1000;
const MINUTE = 60 * SECOND;

interface Pastime {
  /** Seconds, from and to. */
  lasts: readonly [from: number, to: number];
  /** Minutes until it is fresh again. */
  rests: number;
  weight: number;
  tags: readonly string[];
  otherwise?: TownActionUnavailablePolicy;
}
const action = (
  id: string,
  requirement: TownActionRequirement,
  { lasts: [from, to], rests, weight, tags, otherwise = { type: "skip" } }: Pastime,
): TownActionDefinition => ({
  id,
  activity: id,
  animationId: id,
  requirement,
  unavailablePolicy: otherwise,
  performDuration: { minimumMs: from * SECOND, maximumMs: to * SECOND },
  cooldownMs: rests * MINUTE,
  baseWeight: weight,
  tags,
});
const at = (capability: string, surface: TownSurface): TownActionRequirement => ({
  type: "resource",
  capability,
  surface,
});

export const TOWN_OFFICE_ACTION_DEFINITIONS: readonly TownActionDefinition[] = [
  // Its duration is also how soon a figure notices that its work has ended.
  action(WORK_ACTION_ID, at("workstation.typing", "sit"), {
    lasts: [10, 16],
    rests: 0,
    weight: 0,
    tags: ["work"],
    otherwise: { type: "wait" },
  }),
  action("gaming", at("workstation.typing", "sit"), {
    lasts: [70, 180],
    rests: 0.5,
    weight: 0.5,
    tags: ["play", "screen", YIELD_TO_WORK_TAG],
  }),
  action("billiards", at("table.billiards", "stand"), {
    lasts: [80, 180],
    rests: 3,
    weight: 0.6,
    tags: ["play", "together"],
  }),
  action("basketball", at("court.basketball", "stand"), {
    lasts: [60, 120],
    rests: 5,
    weight: 0.5,
    tags: ["play", "sport"],
  }),
  action("dining", at("seat.dining", "sit"), { lasts: [80, 180], rests: 8, weight: 0.5, tags: ["food", "together"] }),
  action("guitar", at("stage.guitar", "stand"), { lasts: [60, 150], rests: 6, weight: 0.4, tags: ["play"] }),
  action("meeting", at("seat.meeting", "sit"), {
    lasts: [90, 180],
    rests: 3,
    weight: 0.5,
    tags: ["together"],
    otherwise: { type: "wait", maximumWaitMs: MINUTE },
  }),
  action("lounge", at("seat.lounge", "sit"), { lasts: [80, 200], rests: 2, weight: 0.6, tags: ["rest"] }),
  action("coffee", at("station.coffee", "stand"), {
    lasts: [25, 60],
    rests: 4,
    weight: 0.5,
    tags: ["food"],
    otherwise: { type: "wait", maximumWaitMs: MINUTE },
  }),
  action(
    "phone",
    { type: "none", surface: "stand", clearance: { width: 0.8, depth: 0.8, offsetX: 0, offsetZ: 0 } },
    { lasts: [40, 100], rests: 0.4, weight: 0.3, tags: ["screen", "rest"] },
  ),
  action("treadmill", at("equipment.treadmill", "stand"), {
    lasts: [70, 150],
    rests: 8,
    weight: 0.5,
    tags: ["sport"],
    otherwise: { type: "fallback", actionId: "workout" },
  }),
  action("workout", at("surface.exercise-mat", "stand"), {
    lasts: [50, 110],
    rests: 8,
    weight: 0.5,
    tags: ["sport"],
  }),
  action("barbell", at("equipment.barbell", "stand"), {
    lasts: [40, 90],
    rests: 8,
    weight: 0.4,
    tags: ["sport"],
    otherwise: { type: "fallback", actionId: "workout" },
  }),
  action("smoke", at("seat.entry-bench", "sit"), { lasts: [50, 110], rests: 10, weight: 0.3, tags: ["rest"] }),
  action("restroom", at("seat.restroom", "sit"), {
    lasts: [40, 80],
    rests: 12,
    weight: 0.3,
    tags: [],
    otherwise: { type: "wait", maximumWaitMs: 2 * MINUTE },
  }),
];

const isAmount = (value: number) => Number.isFinite(value) && value >= 0;
function requirementIsValid(requirement: TownActionRequirement): boolean {
  const area = requirement.type === "none" ? requirement.clearance : requirement.minimumClearance;
  const { width, depth, offsetX, offsetZ } = area ?? { width: 1, depth: 1, offsetX: 0, offsetZ: 0 };
  if (![width, depth, offsetX, offsetZ].every(Number.isFinite) || width <= 0 || depth <= 0) return false;
  return requirement.type === "none"
    ? requirement.surface === "stand"
    : requirement.capability.trim() !== "" && ["stand", "sit", "recline"].includes(requirement.surface);
}
export function townActionDefinitionIsValid(definition: TownActionDefinition): boolean {
  const { id, activity, animationId, unavailablePolicy: policy, performDuration, cooldownMs, baseWeight } = definition;
  const { minimumMs, maximumMs } = performDuration;
  return (
    [id, activity, animationId].every(Boolean) &&
    requirementIsValid(definition.requirement) &&
    (policy.type !== "wait" || policy.maximumWaitMs === undefined || isAmount(policy.maximumWaitMs)) &&
    (policy.type !== "fallback" || policy.actionId.trim() !== "") &&
    [minimumMs, maximumMs, cooldownMs, baseWeight].every(isAmount) &&
    maximumMs >= minimumMs
  );
}

/** Built-in actions are right, or the office doesn't load. */
export function createTownActionCatalog(definitions: readonly TownActionDefinition[]): TownActionCatalog {
  const byId = new Map<string, TownActionDefinition>();
  for (const definition of definitions) {
    const { id } = definition;
    if (!townActionDefinitionIsValid(definition)) throw new Error(`Invalid town action definition: ${id || "<empty>"}`);
    if (byId.has(id)) throw new Error(`Duplicate town action definition id: ${id}`);
    byId.set(id, definition);
  }
  for (const { id, unavailablePolicy } of definitions) {
    const visited = new Set([id]);
    let policy = unavailablePolicy;
    while (policy.type === "fallback") {
      const next = byId.get(policy.actionId);
      if (!next) throw new Error(`Town action ${id} falls back to missing action ${policy.actionId}`);
      if (visited.has(next.id)) throw new Error(`Town action fallback cycle detected at ${next.id}`);
      visited.add(next.id);
      policy = next.unavailablePolicy;
    }
  }
  return definitions;
}

export const TOWN_OFFICE_ACTIONS: TownActionCatalog = createTownActionCatalog(TOWN_OFFICE_ACTION_DEFINITIONS);
