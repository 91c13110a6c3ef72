import type { Point } from "../domain/geometry.ts";
import { byText } from "../domain/stable-unit.ts";
import type { TownActionCatalog, TownActionDefinition } from "./actions.ts";
import { townPlanarDistance } from "./free-targets.ts";
import {
  townAvailableResourcesForCapability,
  townResourceSatisfiesClearance,
  type TownActivityResource,
  type TownActivityResources,
} from "./resources.ts";
import { unitDraw } from "./sessions.ts";

// Which action a figure takes up by itself, and what becomes of one that somebody asked for.

export interface TownActivityHistoryEntry {
  actionId: string;
  completedAt: number;
}
export const TOWN_ACTIVITY_SCORING = {
  scheduledActionBonus: 0.5,
  distanceHorizon: 30,
  distanceBonus: 0.15,
  congestionPenalty: 0.1,
  neverPerformedBonus: 0.35,
  freshnessHorizonMs: 30 * 60_000,
  freshnessBonus: 0.25,
  repeatedActionPenalty: 0.5,
  repeatedTagPenalty: 0.06,
};
export type TownActivityScoring = typeof TOWN_ACTIVITY_SCORING;

export interface TownMatchingResources {
  hasCapability: boolean;
  all: TownActivityResource[];
  available: TownActivityResource[];
  clear: TownActivityResource[];
}
export function matchingResources(
  { requirement }: Pick<TownActionDefinition, "requirement">,
  resources: TownActivityResources,
): TownMatchingResources {
  if (requirement.type === "none") return { hasCapability: false, all: [], available: [], clear: [] };
  const { capability, surface, minimumClearance } = requirement;
  const fits = (resource: TownActivityResource) => resource.surface === surface;
  const available = townAvailableResourcesForCapability(resources, capability).filter(fits);
  return {
    hasCapability: resources.some((resource) => resource.capability === capability),
    all: resources.filter((resource) => resource.capability === capability && fits(resource)),
    available,
    clear: available.filter((resource) => townResourceSatisfiesClearance(resource, minimumClearance)),
  };
}

export interface TownScoringContext {
  history: readonly TownActivityHistoryEntry[];
  now: number;
  scoring: TownActivityScoring;
  baseWeight: number;
  scheduledActionId?: string | undefined;
  position: Point;
  matchingCount: number;
  actionsById: ReadonlyMap<string, TownActionDefinition>;
}
const { max, min } = Math;
export function contextualScore(
  action: Pick<TownActionDefinition, "id" | "tags">,
  resource: TownActivityResource | undefined,
  { history, now, scoring, baseWeight, scheduledActionId, position, matchingCount, actionsById }: TownScoringContext,
): number {
  let score = baseWeight + (action.id === scheduledActionId ? scoring.scheduledActionBonus : 0);
  if (resource) {
    const far = townPlanarDistance(position, resource.approach) / max(1, scoring.distanceHorizon);
    score += (1 - min(1, far)) * scoring.distanceBonus - resource.queue.length * scoring.congestionPenalty;
    if (matchingCount > 0) score -= scoring.congestionPenalty / matchingCount;
  }
  const latest = history.findLast(({ actionId }) => actionId === action.id);
  score += latest
    ? min(1, max(0, now - latest.completedAt) / max(1, scoring.freshnessHorizonMs)) * scoring.freshnessBonus
    : scoring.neverPerformedBonus;
  const newest = history.at(-1);
  if (newest?.actionId === action.id) score -= scoring.repeatedActionPenalty;
  const before = newest && actionsById.get(newest.actionId);
  if (before) score -= action.tags.filter((tag) => before.tags.includes(tag)).length * scoring.repeatedTagPenalty;
  return max(0, score);
}

export function weightedSelection<Candidate extends { score: number }>(
  candidates: readonly Candidate[],
  random: () => number,
): Candidate | undefined {
  const total = candidates.reduce((sum, { score }) => sum + score, 0);
  if (!(total > 0)) return undefined;
  let cursor = unitDraw(random) * total;
  return candidates.find(({ score }) => (cursor -= score) <= 0) ?? candidates.at(-1);
}

export interface TownActionResolution {
  status: "ready" | "skip" | "wait" | "unsupported" | "missing-definition";
  requestedActionId: string;
  action?: TownActionDefinition;
  resource?: TownActivityResource;
  freeActionTarget?: Point;
  reason?: "missing-capability" | "resource-unavailable" | "insufficient-clearance" | "unsafe-free-space";
  requiredCapability?: string;
  maximumWaitMs?: number;
  fallbackFromActionId?: string;
}
export interface TownRequestingResident {
  position: Point;
  capabilitiesReady: boolean;
  supportedActions: readonly string[];
  /** Its own workstation, which it prefers to a nearer one. */
  deskIndex?: number | undefined;
}

export const nearestResource = (
  resources: readonly TownActivityResource[],
  position: Point,
): TownActivityResource | undefined =>
  resources.reduce<TownActivityResource | undefined>((best, resource) => {
    if (!best) return resource;
    const nearer = townPlanarDistance(resource.approach, position) - townPlanarDistance(best.approach, position);
    return nearer < 0 || (nearer === 0 && byText(resource.id, best.id) < 0) ? resource : best;
  }, undefined);

export function resolveTownRequestedAction(
  requestedActionId: string,
  resident: TownRequestingResident,
  actions: TownActionCatalog,
  resources: TownActivityResources,
  freeTarget: (action: TownActionDefinition) => Point | undefined,
): TownActionResolution {
  const visited = new Set<string>();
  let actionId = requestedActionId;
  let fallback: { fallbackFromActionId?: string } = {};
  for (;;) {
    const known = { requestedActionId, ...fallback };
    if (visited.has(actionId)) return { status: "skip", ...known };
    visited.add(actionId);
    const action = actions.find(({ id }) => id === actionId);
    if (!action) return { status: "missing-definition", ...known };
    const { requirement, unavailablePolicy: policy } = action;
    const canDo = resident.capabilitiesReady && resident.supportedActions.includes(actionId);
    if (!canDo && policy.type !== "fallback") return { status: "unsupported", action, ...known };
    if (canDo) {
      const place = placeFor(action, resident, resources, freeTarget);
      if ("resource" in place || "freeActionTarget" in place) return { status: "ready", action, ...place, ...known };
      const missed = {
        action,
        ...place,
        ...(requirement.type === "resource" ? { requiredCapability: requirement.capability } : {}),
        ...known,
      };
      if (policy.type === "skip") return { status: "skip", ...missed };
      if (policy.type === "wait") {
        const { maximumWaitMs } = policy;
        return { status: "wait", ...missed, ...(maximumWaitMs === undefined ? {} : { maximumWaitMs }) };
      }
    }
    fallback = { fallbackFromActionId: actionId };
    actionId = (policy as { actionId: string }).actionId;
  }
}

type Place =
  | { resource: TownActivityResource }
  | { freeActionTarget: Point }
  | { reason: NonNullable<TownActionResolution["reason"]> };
function placeFor(
  action: TownActionDefinition,
  { position, deskIndex }: TownRequestingResident,
  resources: TownActivityResources,
  freeTarget: (action: TownActionDefinition) => Point | undefined,
): Place {
  if (action.requirement.type === "none") {
    try {
      const freeActionTarget = freeTarget(action);
      if (freeActionTarget) return { freeActionTarget };
    } catch {
      // As good as no place.
    }
    return { reason: "unsafe-free-space" };
  }
  const { hasCapability, all, available, clear } = matchingResources(action, resources);
  if (!all.length) return { reason: hasCapability ? "resource-unavailable" : "missing-capability" };
  if (!available.length) return { reason: "resource-unavailable" };
  const own = action.tags.includes("work") && deskIndex !== undefined ? all[deskIndex] : undefined;
  const resource = own && clear.includes(own) ? own : nearestResource(clear, position);
  return resource ? { resource } : { reason: "insufficient-clearance" };
}
