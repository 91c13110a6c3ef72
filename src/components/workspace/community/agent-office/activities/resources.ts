import {
  townActivitySlotToWorld,
  townLocalAreaToWorld,
  townWorldAreasOverlap,
  type Point,
  type TownLocalArea,
  type TownSurface,
  type TownWorldArea,
} from "../domain/geometry.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import {
  townFurnitureBlocksMovement,
  townFurnitureGeometryTransform,
  type TownFurnitureCatalog,
} from "../modules/furniture.ts";

/** A place at a piece of furniture. One figure at a time reserves it, walks there, uses it and gives it back. */
export interface TownActivityResource {
  id: string;
  objectId: string;
  slotId: string;
  capability: string;
  destination: Point;
  approach: Point;
  rotationY: number;
  surface: TownSurface;
  transitionMode?: string;
  clearance?: TownWorldArea;
  reservationGroup?: string;
  status: "available" | "reserved" | "occupied" | "blocked";
  /** Null until somebody has looked. */
  reachable: boolean | null;
  reservedBy: string | null;
  occupiedBy: string | null;
  queue: readonly string[];
  blockedReason?: string;
}
export type TownActivityResources = readonly TownActivityResource[];
export type TownActivityResourceFailure = "not-found" | "blocked" | "not-owner" | "not-reserved";
export type TownActivityResourceResult =
  | {
      ok: true;
      resources: TownActivityResources;
      resource: TownActivityResource;
      queued: boolean;
      displacedResidentIds?: string[];
    }
  | { ok: false; reason: TownActivityResourceFailure; resources: TownActivityResources };

const isTaken = ({ status }: TownActivityResource) => status === "reserved" || status === "occupied";
/** Places that share a group, or the floor before them, are used one at a time. */
const excludeEachOther = (left: TownActivityResource, right: TownActivityResource): boolean =>
  (left.reservationGroup !== undefined && left.reservationGroup === right.reservationGroup) ||
  (left.clearance !== undefined &&
    right.clearance !== undefined &&
    townWorldAreasOverlap(left.clearance, right.clearance));

export const townActivityResourceReservationGroupIsAvailable = (
  resources: TownActivityResources,
  resource: TownActivityResource,
): boolean =>
  !resources.some((other) => other.id !== resource.id && isTaken(other) && excludeEachOther(resource, other));

const resourceFailure = (
  resources: TownActivityResources,
  reason: TownActivityResourceFailure,
): TownActivityResourceResult => ({ ok: false, reason, resources });

function replaceResource(
  resources: TownActivityResources,
  index: number,
  change: Partial<TownActivityResource>,
  more: { queued?: boolean; displacedResidentIds?: string[] } = {},
): TownActivityResourceResult {
  const resource = { ...resources[index]!, ...change };
  return { ok: true, resources: resources.with(index, resource), resource, queued: false, ...more };
}

/** The place, unless nobody can take it now. */
function placeToTake(
  resources: TownActivityResources,
  resourceId: string,
): { index: number; resource: TownActivityResource } | TownActivityResourceFailure {
  const index = resources.findIndex(({ id }) => id === resourceId);
  const resource = resources[index];
  if (!resource) return "not-found";
  if (resource.status === "blocked" || resource.reachable !== true) return "blocked";
  return townActivityResourceReservationGroupIsAvailable(resources, resource) ? { index, resource } : "not-owner";
}

export function reserveTownActivityResource(
  resources: TownActivityResources,
  resourceId: string,
  residentId: string,
  allowQueue = true,
): TownActivityResourceResult {
  const place = placeToTake(resources, resourceId);
  if (typeof place === "string") return resourceFailure(resources, place);
  const { index, resource } = place;
  if (resource.reservedBy === residentId || resource.occupiedBy === residentId)
    return { ok: true, resources, resource, queued: false };
  if (resource.status === "available")
    return replaceResource(resources, index, { status: "reserved", reservedBy: residentId, occupiedBy: null });
  if (!allowQueue) return resourceFailure(resources, "not-owner");
  if (resource.queue.includes(residentId)) return { ok: true, resources, resource, queued: true };
  return replaceResource(resources, index, { queue: [...resource.queue, residentId] }, { queued: true });
}

export function occupyTownActivityResource(
  resources: TownActivityResources,
  resourceId: string,
  residentId: string,
): TownActivityResourceResult {
  const place = placeToTake(resources, resourceId);
  if (typeof place === "string") return resourceFailure(resources, place);
  if (place.resource.reservedBy !== residentId) return resourceFailure(resources, "not-reserved");
  return replaceResource(resources, place.index, { status: "occupied", occupiedBy: residentId });
}

export function releaseTownActivityResource(
  resources: TownActivityResources,
  resourceId: string,
  residentId: string,
): TownActivityResourceResult {
  const index = resources.findIndex(({ id }) => id === resourceId);
  const resource = resources[index];
  if (!resource) return resourceFailure(resources, "not-found");
  const isHolder = resource.reservedBy === residentId || resource.occupiedBy === residentId;
  if (!isHolder && !resource.queue.includes(residentId)) return resourceFailure(resources, "not-owner");
  const [next = null, ...others] = resource.queue.filter((id) => id !== residentId);
  if (!isHolder) return replaceResource(resources, index, { queue: next === null ? [] : [next, ...others] });
  return replaceResource(resources, index, {
    status: next === null ? "available" : "reserved",
    reservedBy: next,
    occupiedBy: null,
    queue: others,
  });
}

const usersOf = ({ reservedBy, occupiedBy, queue }: TownActivityResource) =>
  [reservedBy, occupiedBy, ...queue].filter((id) => id !== null);
const nobody = { reservedBy: null, occupiedBy: null, queue: [] } as const;

export function blockTownActivityResource(
  resources: TownActivityResources,
  resourceId: string,
  reason: string,
): TownActivityResourceResult {
  const index = resources.findIndex(({ id }) => id === resourceId);
  const resource = resources[index];
  if (!resource) return resourceFailure(resources, "not-found");
  return replaceResource(
    resources,
    index,
    {
      ...nobody,
      status: "blocked",
      blockedReason: reason,
      ...(reason === "unreachable" ? { reachable: false } : {}),
    },
    { displacedResidentIds: [...new Set(usersOf(resource))] },
  );
}

export const clearTownActivityResourceReservations = (
  resources: TownActivityResources,
): { resources: TownActivityResources; displacedResidentIds: string[] } => ({
  resources: resources.map((resource) => ({
    ...resource,
    ...nobody,
    status: resource.status === "blocked" ? "blocked" : "available",
  })),
  displacedResidentIds: [...new Set(resources.flatMap(usersOf))],
});

export function projectTownActivityResources({
  layout,
  catalog,
  blockedObjectIds = new Set(),
}: {
  layout: Pick<TownLayout, "objects">;
  catalog: TownFurnitureCatalog;
  blockedObjectIds?: ReadonlySet<string>;
}): TownActivityResource[] {
  return layout.objects.flatMap((object) => {
    const definition = catalog.get(object.definitionId);
    if (!definition) return [];
    const transform = townFurnitureGeometryTransform(definition, object);
    const { activitySlots = [], interactionClearance = [] } = definition;
    return activitySlots.map((slot, index): TownActivityResource => {
      const { id, reservationGroup, clearance, ...place } = townActivitySlotToWorld(slot, transform);
      const floor = interactionClearance[index] ?? interactionClearance[0];
      const free = clearance ?? (floor && townLocalAreaToWorld(floor, transform));
      const isBlocked = blockedObjectIds.has(object.id);
      return {
        id: `${object.id}:${id}`,
        objectId: object.id,
        slotId: id,
        ...place,
        ...(free ? { clearance: free } : {}),
        // Every sofa has a first seat: groups never reach from one piece to another.
        ...(reservationGroup ? { reservationGroup: `${object.id}:${reservationGroup}` } : {}),
        ...nobody,
        ...(isBlocked
          ? { status: "blocked", reachable: false, blockedReason: "placement" }
          : { status: "available", reachable: null }),
      };
    });
  });
}

export interface TownActivityReachabilityPort {
  isReachable(request: {
    layout: Pick<TownLayout, "objects">;
    origins: readonly Point[];
    resource: TownActivityResource;
    obstacles: readonly TownWorldArea[];
  }): boolean | Promise<boolean>;
}
/** Asks the scene about all places at once. */
export async function resolveTownActivityResourceReachability({
  layout,
  catalog,
  resources,
  origins,
  reachability,
}: {
  layout: Pick<TownLayout, "objects">;
  catalog: TownFurnitureCatalog;
  resources: TownActivityResources;
  origins: readonly Point[];
  reachability: TownActivityReachabilityPort;
}): Promise<TownActivityResource[]> {
  const obstacles = layout.objects.flatMap((object) => {
    const definition = catalog.get(object.definitionId);
    return definition && townFurnitureBlocksMovement(definition)
      ? [townLocalAreaToWorld(definition.physicalFootprint, townFurnitureGeometryTransform(definition, object))]
      : [];
  });
  const canReach = async (resource: TownActivityResource) => {
    try {
      return origins.length > 0 && (await reachability.isReachable({ layout, origins, resource, obstacles }));
    } catch {
      return false;
    }
  };
  return Promise.all(
    resources.map(async (resource): Promise<TownActivityResource> => {
      const { status, blockedReason, ...place } = resource;
      if (status === "blocked" && (blockedReason === "placement" || blockedReason === "disabled")) return resource;
      return (await canReach(resource))
        ? { ...place, status: status === "blocked" ? "available" : status, reachable: true }
        : { ...place, ...nobody, status: "blocked", reachable: false, blockedReason: "unreachable" };
    }),
  );
}

export function townResourceSatisfiesClearance(
  { clearance }: Pick<TownActivityResource, "clearance">,
  minimum: TownLocalArea | undefined,
): boolean {
  if (!minimum) return true;
  if (!clearance) return false;
  const holds = (width: number, depth: number) => clearance.width >= width && clearance.depth >= depth;
  return holds(minimum.width, minimum.depth) || holds(minimum.depth, minimum.width);
}

/** Places that somebody could reserve this very moment. */
export function townAvailableResourcesForCapability(
  resources: TownActivityResources,
  capability: string,
): TownActivityResource[] {
  const taken = resources.filter(isTaken);
  return resources.filter(
    (resource) =>
      resource.capability === capability &&
      resource.status === "available" &&
      resource.reachable === true &&
      !taken.some((other) => excludeEachOther(resource, other)),
  );
}
