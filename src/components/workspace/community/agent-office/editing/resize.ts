import { townSystemObjects } from "../application/default-layouts.ts";
import { sameAuthoredObjectGeometry } from "../application/layout-wire.ts";
import { OFFICE_RESIZE_STEP } from "../domain/dimensions.ts";
import {
  townBoundsOfSize,
  townLayoutObjectIsSystemManaged,
  townLayoutOfficeSize,
  type TownLayout,
  type TownLayoutObject,
} from "../domain/layout-record.ts";
import { objectAreas } from "../application/reachability.ts";
import { turnedHalfExtents, turnedOffset, type Point } from "../domain/geometry.ts";
import {
  officeExteriorLayout,
  officeRoomLayout,
  officeRoomLayoutAtDimensions,
  type OfficeRoomLayout,
} from "../domain/room-layout.ts";
import type { TownFurnitureCatalog } from "../modules/furniture.ts";
import { officePlacementContext, wallOf } from "./placement.ts";

export interface TownOfficeSizeLimits {
  minimum: { width: number; depth: number };
  maximum: { width: number; depth: number };
  step: number;
}
const MOST_STEPS = 10;
/** From the size that the system gives it, up to ten steps larger each way. */
export function townOfficeSizeLimits(minimum: TownLayout): TownOfficeSizeLimits {
  const { width, depth } = townLayoutOfficeSize(minimum);
  const more = MOST_STEPS * OFFICE_RESIZE_STEP;
  return {
    minimum: { width, depth },
    maximum: { width: width + more, depth: depth + more },
    step: OFFICE_RESIZE_STEP,
  };
}
const settled = (wished: number, least: number, most: number, step: number) =>
  Math.min(most, least + Math.round((Math.max(least, wished) - least) / step) * step);

export const townRoomOf = ({ bounds }: Pick<TownLayout, "bounds">, stationCount: number): OfficeRoomLayout =>
  officeRoomLayoutAtDimensions(officeRoomLayout(stationCount), townLayoutOfficeSize({ bounds }));

/** How far a place outside the office moves when that gets another size. Undefined inside. */
function outsideShift(
  { x, z }: Point,
  before: OfficeRoomLayout,
  after: OfficeRoomLayout,
): { x: number; z: number } | undefined {
  const { abs, sign } = Math;
  if (abs(x - before.restroomCenterX) <= 2.8 && abs(z - before.restroomCenterZ) <= 2.7)
    return { x: after.restroomCenterX - before.restroomCenterX, z: after.restroomCenterZ - before.restroomCenterZ };
  const [isBeside, isAhead] = [abs(x) > before.roomWidth / 2, abs(z) > before.roomDepth / 2];
  if (!isBeside && !isAhead) return undefined;
  // The houses behind the rear road stay beside each other, however wide the office is.
  const isBehindRoad = z < officeExteriorLayout(before).rearRoadCenterZ;
  return {
    x: isBeside && !isBehindRoad ? (sign(x) * (after.roomWidth - before.roomWidth)) / 2 : 0,
    z: isAhead ? (sign(z) * (after.roomDepth - before.roomDepth)) / 2 : 0,
  };
}

/** So near to a wall, and with its back to it, a cupboard belongs there. */
const AT_WALL = 0.35;
/** How far a piece goes that stands at a wall. */
function alongWithWalls(
  object: TownLayoutObject,
  before: OfficeRoomLayout,
  after: OfficeRoomLayout,
  catalog: TownFurnitureCatalog,
): { x: number; z: number } {
  const area = objectAreas(object, catalog)?.physical;
  if (!area) return { x: 0, z: 0 };
  const { halfWidth, halfDepth } = turnedHalfExtents(area.width, area.depth, area.rotationY);
  const back = turnedOffset(0, -1, object.rotationY);
  const shift = (at: number, half: number, behind: number, wall: number, nextWall: number) =>
    behind * Math.sign(at) > 0.9 && Math.abs(at) + half > wall - AT_WALL ? Math.sign(at) * (nextWall - wall) : 0;
  return {
    x: shift(area.centerX, halfWidth, back.x, before.roomWidth / 2, after.roomWidth / 2),
    z: shift(area.centerZ, halfDepth, back.z, before.roomDepth / 2, after.roomDepth / 2),
  };
}

/**
 * The same office in another size. What the user arranged stands where it stood; what hangs on a wall or stands at it
 * goes with it, and the town around makes room.
 */
export function resizedOffice(
  layout: TownLayout,
  requested: { width: number; depth: number },
  {
    limits,
    stationCount,
    catalog,
  }: { limits: TownOfficeSizeLimits; stationCount: number; catalog: TownFurnitureCatalog },
): TownLayout {
  const { minimum, maximum, step } = limits;
  const bounds = townBoundsOfSize(
    settled(requested.width, minimum.width, maximum.width, step),
    settled(requested.depth, minimum.depth, maximum.depth, step),
  );
  const [before, after] = [layout.bounds, bounds].map((own) => townRoomOf({ bounds: own }, stationCount)) as [
    OfficeRoomLayout,
    OfficeRoomLayout,
  ];
  const townOf = (own: TownLayout["bounds"]) =>
    new Map(townSystemObjects(own, stationCount, layout.objects).map((object) => [object.id, object]));
  const [authored, next] = [townOf(layout.bounds), townOf(bounds)];
  const [walls, nextWalls] = [before, after].map((room) => officePlacementContext(room, catalog).walls) as [
    ReturnType<typeof officePlacementContext>["walls"],
    ReturnType<typeof officePlacementContext>["walls"],
  ];
  const roots = new Map(
    layout.objects.flatMap(({ groupId, groupRoot, position }) => (groupId && groupRoot ? [[groupId, position]] : [])),
  );
  /** What stands outside goes along with what moves there. */
  const shifted = <Piece extends Pick<TownLayoutObject, "position" | "groupId">>(piece: Piece): Piece | undefined => {
    const { x, y, z } = piece.position;
    // A table takes its chairs along.
    const way = outsideShift(roots.get(piece.groupId ?? "") ?? piece.position, before, after);
    return way && { ...piece, position: { x: x + way.x, y, z: z + way.z } };
  };
  const moved = (object: TownLayoutObject): TownLayoutObject => {
    const known = authored.get(object.id);
    const successor = next.get(object.id);
    if (known && successor && sameAuthoredObjectGeometry(object, known))
      return { ...object, ...structuredClone(successor) };
    const { position } = object;
    const outside = shifted(object);
    if (outside) return outside;
    const definition = catalog.get(object.definitionId);
    const width = definition?.physicalFootprint.width ?? 0;
    const wall = definition?.wallMounted === true ? wallOf(object, definition, 0, walls, 0.45) : undefined;
    const successorWall = wall && nextWalls.find(({ id }) => id === wall.id);
    if (definition?.wallMounted !== true) {
      const root = layout.objects.find(({ groupId, groupRoot }) => groupRoot && groupId === object.groupId) ?? object;
      const { x, z } = alongWithWalls(root, before, after, catalog);
      return x || z ? { ...object, position: { x: position.x + x, y: position.y, z: position.z + z } } : object;
    }
    if (!wall || !successorWall) return object;
    // It keeps its place along the wall, as far as that still reaches.
    const isAcross = wall.id === "back" || wall.id === "front";
    const room = Math.max(0, successorWall.length / 2 - width / 2);
    const along = (value: number) => Math.max(-room, Math.min(room, value));
    return {
      ...object,
      position: isAcross
        ? { ...position, x: along(position.x), z: position.z + successorWall.center.z - wall.center.z }
        : { ...position, x: position.x + successorWall.center.x - wall.center.x, z: along(position.z) },
    };
  };
  // Where the town has grown, new houses stand; where it hasn't any more, they go.
  const own = layout.objects.filter(
    (one) => !townLayoutObjectIsSystemManaged(one) || !authored.has(one.id) || next.has(one.id),
  );
  const missing = [...next.values()].filter(
    ({ id }) => !authored.has(id) && !layout.objects.some((one) => one.id === id),
  );
  return {
    ...layout,
    bounds,
    objects: [...own.map(moved), ...structuredClone(missing)],
    rugs: layout.rugs.map((rug) => shifted(rug) ?? { ...rug }),
  };
}
