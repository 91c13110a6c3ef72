import {
  townLocalAreaToWorld,
  townWorldAreasOverlap,
  type Point,
  type TownLocalArea,
  type TownWorldArea,
} from "../domain/geometry.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import { townFurnitureGeometryTransform, type TownFurnitureCatalog } from "../modules/furniture.ts";
import type { TownActionDefinition } from "./actions.ts";
import { projectTownActivityResources } from "./resources.ts";

// Where a figure can stand that needs no furniture: on free floor, out of everybody's way.

export interface TownFreeActionTargetRequest {
  action: Pick<TownActionDefinition, "requirement">;
  origin: Point;
  preferredTargets?: readonly Point[];
  otherResidentPositions: readonly Point[];
  activePlanTargets: readonly Point[];
  excludedTargets?: readonly Point[];
}
export type TownFreeActionTargetResolver = (request: TownFreeActionTargetRequest) => Point | undefined;
export interface TownActivityNavigationPort {
  resolveReachablePoint(request: { origins: readonly Point[]; candidates: readonly Point[] }): Point | null | undefined;
}

export const DEFAULT_FREE_ACTION_CLEARANCE = { width: 0.7, depth: 0.7 } as const;
export const MINIMUM_CANDIDATE_GRID_SIZE = 1.08;
export const MAXIMUM_NAVIGATION_CANDIDATES = 24;
const FLOOR = 0.02;
const POINT_SIZE = 0.4;

const { ceil, hypot, max, min, round } = Math;
export const townPlanarDistance = (left: Readonly<Point>, right: Readonly<Point>): number =>
  hypot(left.x - right.x, left.z - right.z);

const pointArea = ({ x, z }: Point, width = POINT_SIZE, depth = POINT_SIZE): TownWorldArea => ({
  centerX: x,
  centerZ: z,
  width,
  depth,
  rotationY: 0,
});
const targetArea = ({ x, z }: Point, { width, depth, offsetX, offsetZ }: TownLocalArea): TownWorldArea => ({
  centerX: x + offsetX,
  centerZ: z + offsetZ,
  width,
  depth,
  rotationY: 0,
});
const areaInsideLayout = (
  { centerX, centerZ, width, depth }: TownWorldArea,
  { minX, maxX, minZ, maxZ }: TownLayout["bounds"],
) =>
  centerX - width / 2 >= minX &&
  centerX + width / 2 <= maxX &&
  centerZ - depth / 2 >= minZ &&
  centerZ + depth / 2 <= maxZ;

export function normalizedClearance(area: Partial<TownLocalArea> = {}): TownLocalArea {
  const finite = (value: number | undefined, otherwise: number) =>
    value !== undefined && Number.isFinite(value) ? value : otherwise;
  const { width, depth } = DEFAULT_FREE_ACTION_CLEARANCE;
  return {
    offsetX: finite(area.offsetX, 0),
    offsetZ: finite(area.offsetZ, 0),
    width: max(width, finite(area.width, width)),
    depth: max(depth, finite(area.depth, depth)),
  };
}

export function staticBlockedAreas(layout: TownLayout, catalog: TownFurnitureCatalog): TownWorldArea[] {
  const furniture = layout.objects.flatMap((object) => {
    const definition = catalog.get(object.definitionId);
    return definition && definition.collisionMode !== "none"
      ? [townLocalAreaToWorld(definition.physicalFootprint, townFurnitureGeometryTransform(definition, object))]
      : [];
  });
  const places = projectTownActivityResources({ layout, catalog });
  return [...furniture, ...places.map(({ clearance, destination }) => clearance ?? pointArea(destination))];
}

export function layoutCandidates({ bounds, gridSize }: TownLayout, safeOrigins: readonly Point[]): Point[] {
  const step = max(MINIMUM_CANDIDATE_GRID_SIZE, gridSize);
  const candidates = safeOrigins.map((point) => ({ ...point }));
  for (let row = ceil(bounds.minZ / step); row * step <= bounds.maxZ; row++)
    for (let column = ceil(bounds.minX / step); column * step <= bounds.maxX; column++)
      candidates.push({ x: column * step, y: FLOOR, z: row * step });
  return candidates;
}

export function uniqueCandidates(points: readonly Point[]): Point[] {
  const seen = new Set<string>();
  return points.filter(({ x, z }) => {
    if (!Number.isFinite(x) || !Number.isFinite(z)) return false;
    const key = `${round(x * 100)}:${round(z * 100)}`;
    return !seen.has(key) && seen.add(key);
  });
}

export function createTownFreeActionTargetResolver({
  layout,
  catalog,
  safeOrigins,
  navigation,
}: {
  layout: TownLayout;
  catalog: TownFurnitureCatalog;
  safeOrigins: readonly Point[];
  navigation: TownActivityNavigationPort;
}): TownFreeActionTargetResolver {
  const blocked = staticBlockedAreas(layout, catalog);
  const candidates = layoutCandidates(layout, safeOrigins);
  const isFree = (point: Point, clearance: TownLocalArea, areas: readonly TownWorldArea[]) => {
    const area = targetArea(point, clearance);
    return areaInsideLayout(area, layout.bounds) && !areas.some((other) => townWorldAreasOverlap(area, other));
  };
  // The furniture stands still, so what is free of it is found once for each size.
  const freeBySize = new Map<string, Point[]>();
  const freeCandidates = (clearance: TownLocalArea) => {
    const key = Object.values(clearance).join(":");
    const known = freeBySize.get(key) ?? candidates.filter((point) => isFree(point, clearance, blocked));
    freeBySize.set(key, known);
    return known;
  };
  return ({
    action: { requirement },
    origin,
    preferredTargets = [],
    otherResidentPositions,
    activePlanTargets,
    excludedTargets = [],
  }) => {
    if (requirement.type !== "none" || requirement.surface !== "stand") return undefined;
    const clearance = normalizedClearance(requirement.clearance);
    const moving = [
      ...[...otherResidentPositions, ...activePlanTargets].map((point) => pointArea(point)),
      ...excludedTargets.map((point) => pointArea(point, clearance.width, clearance.depth)),
    ];
    const own = [...preferredTargets, origin].filter((point) => isFree(point, clearance, blocked));
    const nearest = (point: Point) =>
      min(...(preferredTargets.length ? preferredTargets : [origin]).map((to) => townPlanarDistance(point, to)));
    const ordered = uniqueCandidates([...own, ...freeCandidates(clearance)])
      .map((point) => ({ point, far: nearest(point), fromOrigin: townPlanarDistance(point, origin) }))
      .sort(
        (left, right) =>
          left.far - right.far ||
          left.fromOrigin - right.fromOrigin ||
          left.point.x - right.point.x ||
          left.point.z - right.point.z,
      );
    const best: Point[] = [];
    for (const { point } of ordered) {
      if (best.length === MAXIMUM_NAVIGATION_CANDIDATES) break;
      if (isFree(point, clearance, moving)) best.push(point);
    }
    if (!best.length) return undefined;
    try {
      const found = navigation.resolveReachablePoint({ origins: [origin], candidates: best });
      return found && isFree(found, clearance, blocked) && isFree(found, clearance, moving) ? found : undefined;
    } catch {
      return undefined;
    }
  };
}
