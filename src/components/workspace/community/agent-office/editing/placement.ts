import { objectAreas, type TownObjectAreas } from "../application/reachability.ts";
import {
  townAreaCorners,
  townWorldAreasOverlap,
  townWorldPositionToLocal,
  type Point,
  type TownWorldArea,
} from "../domain/geometry.ts";
import { type TownLayout, type TownLayoutObject, type TownLayoutRug } from "../domain/layout-record.ts";
import { OFFICE_RESTROOM_DEPTH, OFFICE_RESTROOM_WIDTH, OFFICE_WALL_THICKNESS } from "../domain/dimensions.ts";
import { officeExteriorTerrainLayout } from "../domain/parcels.ts";
import { officeExteriorLayout, type OfficeRoomLayout } from "../domain/room-layout.ts";
import { townImmutableRoad, townImmutableRoadAreas } from "../domain/surfaces.ts";
import { OFFICE_ENVELOPE_WALL_IDS } from "../domain/walls.ts";
import {
  townFurnitureAllowsWallSurface,
  townFurnitureRequiresWallMount,
  type TownFurnitureCatalog,
  type TownFurnitureDefinition,
} from "../modules/furniture.ts";
import { movedGroup } from "./draft.ts";
import { pieceHeight } from "./pieces.ts";

export type TownPlacementIssueCode =
  | "definition-not-found"
  | "outside-bounds"
  | "rug-outside-bounds"
  | "protected-zone-overlap"
  | "wall-mount-required"
  | "physical-overlap"
  | "activity-clearance-overlap"
  | "unreachable"
  | "reachability-unavailable";
export interface TownPlacementIssue {
  code: TownPlacementIssueCode;
  objectId?: string;
  otherObjectId?: string;
  /** What is shut off beside the first piece. */
  otherObjectIds?: readonly string[];
  rugId?: string;
  /** Where it would stand instead of where it may. */
  ground?: "street" | "far";
  /** What can't be reached: a seat, a machine. */
  capability?: string;
}
/** A wall on which things hang. It runs along its own x axis, and its things look along +z. */
export interface TownWallSurface {
  id: string;
  center: Point;
  rotationY: number;
  length: number;
}
export interface TownPlacementContext {
  catalog: TownFurnitureCatalog;
  /** Where people come in. */
  protectedZones: readonly TownWorldArea[];
  road: readonly TownWorldArea[];
  walls: readonly TownWallSurface[];
  /** The office itself, and the restroom across the street. */
  rooms: readonly [office: TownWorldArea, restroom: TownWorldArea];
  /** For what may stand in the garden, too. */
  ground: TownWorldArea;
}

const EPSILON = 0.02;
const MOUNT_TOLERANCE = 0.28;
const ANGLE_TOLERANCE = Math.PI / 16;
const { abs, PI } = Math;
const area = (centerX: number, centerZ: number, width: number, depth: number): TownWorldArea => ({
  centerX,
  centerZ,
  width,
  depth,
  rotationY: 0,
});

/** What a room of this size lets stand where. */
export function officePlacementContext(room: OfficeRoomLayout, catalog: TownFurnitureCatalog): TownPlacementContext {
  const { roomWidth: width, roomDepth: depth } = room;
  const exterior = officeExteriorLayout(room);
  const terrain = officeExteriorTerrainLayout(exterior);
  const wall = (id: string, x: number, z: number, rotationY: number, length: number): TownWallSurface => ({
    id,
    center: { x, y: 0, z },
    rotationY,
    length,
  });
  return {
    catalog,
    protectedZones: [area(0, depth / 2 - 0.6, 2.9, 1.5), area(width / 2 - 0.6, exterior.sideDoorCenterZ, 1.4, 1.7)],
    road: townImmutableRoadAreas(townImmutableRoad(room)),
    walls: [
      wall("back", 0, -depth / 2, 0, width),
      wall("left", -width / 2, 0, PI / 2, depth),
      wall("right", width / 2, 0, -PI / 2, depth),
      wall("front", 0, depth / 2, PI, width),
    ],
    rooms: [
      area(0, 0, width, depth),
      area(room.restroomCenterX, room.restroomCenterZ, OFFICE_RESTROOM_WIDTH, OFFICE_RESTROOM_DEPTH),
    ],
    ground: area(terrain.position[0], terrain.position[1], terrain.size[0], terrain.size[1]),
  };
}

const isInside = (inner: TownWorldArea, outer: TownWorldArea) =>
  townAreaCorners(inner).every(
    ({ x, z }) =>
      abs(x - outer.centerX) <= outer.width / 2 + EPSILON && abs(z - outer.centerZ) <= outer.depth / 2 + EPSILON,
  );

/** Two directions that differ by half a turn are one for a wall. */
const halfTurnApart = (left: number, right: number) => {
  const turned = abs((left - right) % PI);
  return Math.min(turned, PI - turned);
};
export function wallOf(
  { position, rotationY }: Pick<TownLayoutObject, "position" | "rotationY">,
  definition: TownFurnitureDefinition,
  width: number,
  walls: readonly TownWallSurface[],
  tolerance = MOUNT_TOLERANCE,
): TownWallSurface | undefined {
  return walls.find((wall) => {
    if (!townFurnitureAllowsWallSurface(definition, wall.id)) return false;
    const local = townWorldPositionToLocal(position, { position: wall.center, rotationY: wall.rotationY });
    return (
      abs(local.x) + width / 2 <= wall.length / 2 + EPSILON &&
      abs(local.z) <= tolerance &&
      halfTurnApart(rotationY, wall.rotationY) <= ANGLE_TOLERANCE
    );
  });
}

const areTogether = (one: TownLayoutObject, other: TownLayoutObject) =>
  one.groupId !== undefined && one.groupId === other.groupId;

/** From its lower to its upper edge. Windows are placed by their middle. */
function edgesOf(object: TownLayoutObject, catalog: TownFurnitureCatalog): [bottom: number, top: number] {
  const definition = catalog.get(object.definitionId)!;
  const height = definition.wallOpening?.height ?? pieceHeight(definition, object);
  const bottom = object.position.y - (definition.wallOpening && object.position.y > 0 ? height / 2 : 0);
  return [bottom, bottom + height];
}
/** Two things can hang on one wall above each other, but not in one place. */
function hangsOver(
  object: TownLayoutObject,
  physical: TownWorldArea,
  other: TownObjectAreas,
  catalog: TownFurnitureCatalog,
): boolean {
  if (catalog.get(other.object.definitionId)?.wallMounted !== true) return false;
  const [[bottom, top], [otherBottom, otherTop]] = [edgesOf(object, catalog), edgesOf(other.object, catalog)];
  return bottom < otherTop - EPSILON && top > otherBottom + EPSILON && townWorldAreasOverlap(physical, other.physical);
}

/** What is wrong with where a piece stands, by itself and beside these others. */
export function issuesOf(
  { object, physical, activity, blocks }: TownObjectAreas,
  others: readonly TownObjectAreas[],
  context: TownPlacementContext,
): TownPlacementIssue[] {
  const definition = context.catalog.get(object.definitionId)!;
  const objectId = object.id;
  const issue = (code: TownPlacementIssueCode, otherObjectId?: string): TownPlacementIssue => ({
    code,
    objectId,
    ...(otherObjectId === undefined ? {} : { otherObjectId }),
  });
  const isOutdoor = definition.placementScope === "any";
  const outside = (): TownPlacementIssue[] => {
    const allowed = isOutdoor ? [context.ground] : context.rooms;
    const isAllowed = allowed.some((room) => isInside(physical, room));
    if (context.road.some((band) => townWorldAreasOverlap(physical, band)))
      return [{ ...issue("outside-bounds"), ground: "street" }];
    return isAllowed ? [] : [{ ...issue("outside-bounds"), ...(isOutdoor ? { ground: "far" } : {}) }];
  };
  if (definition.wallMounted === true) {
    // The restroom is so small that there is a wall beside everything.
    const hasWall =
      isInside(physical, context.rooms[1]) || wallOf(object, definition, physical.width, context.walls) !== undefined;
    if (!hasWall) return townFurnitureRequiresWallMount(definition) ? [issue("wall-mount-required")] : outside();
    return others.flatMap((other) =>
      !areTogether(object, other.object) && hangsOver(object, physical, other, context.catalog)
        ? [issue("physical-overlap", other.object.id)]
        : [],
    );
  }
  const issues = outside();
  if (blocks && context.protectedZones.some((zone) => townWorldAreasOverlap(physical, zone)))
    issues.push(issue("protected-zone-overlap"));
  for (const other of others) {
    if (areTogether(object, other.object)) continue;
    if (blocks && other.blocks && townWorldAreasOverlap(physical, other.physical))
      issues.push(issue("physical-overlap", other.object.id));
    else if (
      (other.blocks && activity.some((free) => townWorldAreasOverlap(free, other.physical))) ||
      (blocks && other.activity.some((free) => townWorldAreasOverlap(free, physical)))
    )
      issues.push(issue("activity-clearance-overlap", other.object.id));
  }
  return issues;
}

/** Whether pieces may stand where they are now. Only their own faults count, not what was wrong before. */
export function validateTownPlacement(
  layout: Pick<TownLayout, "objects">,
  candidates: readonly TownLayoutObject[],
  context: TownPlacementContext,
): TownPlacementIssue[] {
  const ids = new Set(candidates.map(({ id }) => id));
  const around = layout.objects.flatMap((object) =>
    ids.has(object.id) ? [] : (objectAreas(object, context.catalog) ?? []),
  );
  return candidates.flatMap((candidate): TownPlacementIssue[] => {
    const own = objectAreas(candidate, context.catalog);
    return own ? issuesOf(own, around, context) : [{ code: "definition-not-found", objectId: candidate.id }];
  });
}

export function validateTownRug(
  { id, position, rotationY, width, depth }: TownLayoutRug,
  { ground, road, rooms }: TownPlacementContext,
): TownPlacementIssue[] {
  const covered: TownWorldArea = { centerX: position.x, centerZ: position.z, width, depth, rotationY };
  const isOutsideWell = isInside(covered, ground) && !road.some((band) => townWorldAreasOverlap(covered, band));
  const isWell = width > 0 && depth > 0 && (isOutsideWell || rooms.some((room) => isInside(covered, room)));
  return isWell ? [] : [{ code: "rug-outside-bounds", rugId: id }];
}

export const townPlacementIssueKey = ({ code, objectId, otherObjectId, rugId, capability }: TownPlacementIssue) =>
  [code, objectId, otherObjectId, rugId, capability].join("|");
/** What the present faults have that wasn't wrong before. */
export function townPlacementIssuesAddedSinceBaseline(
  baseline: readonly TownPlacementIssue[],
  issues: readonly TownPlacementIssue[],
): TownPlacementIssue[] {
  const known = new Set(baseline.map(townPlacementIssueKey));
  return issues.filter((issue) => !known.has(townPlacementIssueKey(issue)));
}

const snapped = (value: number, grid: number) => Math.round(value / grid) * grid;

/**
 * Where a piece comes to stand that is led to this place, and turned by so much: on the grid, and what hangs on a wall
 * flat at the nearest one.
 */
export function settledPosition(
  layout: TownLayout,
  objectId: string,
  wished: Point,
  context: TownPlacementContext,
  turn = 0,
): { position: Point; rotationY: number } {
  const object = layout.objects.find(({ id }) => id === objectId)!;
  const definition = context.catalog.get(object.definitionId);
  const onGrid = {
    x: snapped(wished.x, layout.gridSize / 2),
    y: object.position.y,
    z: snapped(wished.z, layout.gridSize / 2),
  };
  const free = { position: onGrid, rotationY: object.rotationY + turn };
  return definition?.wallMounted === true ? (onNearestWall(definition, wished, object, context) ?? free) : free;
}

const isDrawn = (wallId: string) => OFFICE_ENVELOPE_WALL_IDS.some((id) => id === wallId);

export function onNearestWall(
  definition: TownFurnitureDefinition,
  wished: Point,
  { position: { y } }: Pick<TownLayoutObject, "position">,
  { walls, rooms }: TownPlacementContext,
): { position: Point; rotationY: number } | undefined {
  const { width, depth } = definition.physicalFootprint;
  const mustHang = townFurnitureRequiresWallMount(definition);
  // In the restroom there is a wall beside everything.
  if (mustHang && isInside({ ...area(wished.x, wished.z, 0, 0) }, rooms[1])) return undefined;
  const near = walls
    // Where no wall is drawn, a picture would hang in the air.
    .filter(({ id, length }) => isDrawn(id) && length >= width && townFurnitureAllowsWallSurface(definition, id))
    .map((wall) => {
      const local = townWorldPositionToLocal(wished, { position: wall.center, rotationY: wall.rotationY });
      const room = (wall.length - width) / 2;
      const along = Math.max(-room, Math.min(room, snapped(local.x, 0.18)));
      return { wall, along, distance: Math.hypot(local.z, local.x - along) };
    })
    .toSorted((left, right) => left.distance - right.distance)[0];
  // Who points to a wall points to the floor behind it: what must hang finds its wall from anywhere.
  if (!near || (!mustHang && near.distance > (definition.wallSnapDistance ?? MOUNT_TOLERANCE))) return undefined;
  const { wall, along } = near;
  // A window fills its hole; everything else hangs before the wall.
  const out = depth / 2 + (definition.wallOpening ? 0 : OFFICE_WALL_THICKNESS / 2);
  return {
    position: {
      x: wall.center.x + Math.cos(wall.rotationY) * along + Math.sin(wall.rotationY) * out,
      y,
      z: wall.center.z - Math.sin(wall.rotationY) * along + Math.cos(wall.rotationY) * out,
    },
    rotationY: wall.rotationY,
  };
}

/** A piece with all that belongs to it at another place, and what speaks against it. */
export function tryMove(
  layout: TownLayout,
  objectId: string,
  place: { position: Point; rotationY: number },
  context: TownPlacementContext,
): { objects: TownLayoutObject[]; issues: TownPlacementIssue[] } {
  const objects = movedGroup(layout, objectId, place.position, place.rotationY);
  return { objects, issues: validateTownPlacement(layout, objects, context) };
}
