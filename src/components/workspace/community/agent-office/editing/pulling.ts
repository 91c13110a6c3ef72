import { turnedOffset, type FloorPoint } from "../domain/geometry.ts";
import type { TownLayout, TownLayoutObject, TownLayoutRug } from "../domain/layout-record.ts";
import type { TownFurnitureCatalog, TownWallSegment } from "../modules/furniture.ts";

// Pieces that are pulled at a handle, and walls that find each other's ends.

const PERPENDICULAR = 0.08;
const PARALLEL = 0.996;
const REACH = 0.42;
const ALIGNED = 0.04;
const { abs, hypot, max, min, round } = Math;
type Side = -1 | 1;

interface Wall {
  object: TownLayoutObject;
  segment: TownWallSegment;
  length: number;
  axis: FloorPoint;
}
function wallOfObject(object: TownLayoutObject, catalog: TownFurnitureCatalog): Wall | undefined {
  const segment = catalog.get(object.definitionId)?.wallSegment;
  if (!segment) return undefined;
  const length = segment.baseLength * (object.scale?.x ?? 1);
  return { object, segment, length, axis: turnedOffset(1, 0, object.rotationY) };
}
const endOf = ({ object: { position }, axis, length }: Wall, side: Side): FloorPoint => ({
  x: position.x + (side * axis.x * length) / 2,
  z: position.z + (side * axis.z * length) / 2,
});

/** Where an end of this wall would meet the ends of the others: in one line, or against the outside of a corner. */
function meetingPoints(wall: Wall, side: Side, others: readonly Wall[]): FloorPoint[] {
  return others.flatMap((other) => {
    const likeness = abs(wall.axis.x * other.axis.x + wall.axis.z * other.axis.z);
    const isAcross = likeness <= PERPENDICULAR;
    if (!isAcross && likeness < PARALLEL) return [];
    const aside = isAcross ? (-side * other.segment.thickness) / 2 : 0;
    return ([-1, 1] as const).map((end) => {
      const { x, z } = endOf(other, end);
      return { x: x + wall.axis.x * aside, z: z + wall.axis.z * aside };
    });
  });
}
const apart = (left: FloorPoint, right: FloorPoint) => hypot(left.x - right.x, left.z - right.z);
const nearest = (from: FloorPoint, points: readonly FloorPoint[], reach: number) => {
  const [found] = points.toSorted((left, right) => apart(from, left) - apart(from, right));
  return found && apart(from, found) <= reach ? found : undefined;
};
/** What isn't seen meets nothing. */
const isHidden = ({ wallDisplayMode }: TownLayoutObject) => wallDisplayMode === "hidden";
const otherWalls = (layout: Pick<TownLayout, "objects">, own: TownLayoutObject, catalog: TownFurnitureCatalog) =>
  isHidden(own)
    ? []
    : layout.objects.flatMap((object) =>
        object.id === own.id || isHidden(object) ? [] : (wallOfObject(object, catalog) ?? []),
      );

/** The place at which a wall that is carried near another one's end meets it. */
export function meetingPlace(
  layout: Pick<TownLayout, "objects">,
  object: TownLayoutObject,
  catalog: TownFurnitureCatalog,
): TownLayoutObject["position"] {
  const wall = wallOfObject(object, catalog);
  if (!wall) return object.position;
  const others = otherWalls(layout, object, catalog);
  const [best] = ([-1, 1] as const)
    .flatMap((side) => {
      const end = endOf(wall, side);
      const to = nearest(end, meetingPoints(wall, side, others), REACH);
      return to ? [{ x: to.x - end.x, z: to.z - end.z }] : [];
    })
    .toSorted((left, right) => hypot(left.x, left.z) - hypot(right.x, right.z));
  const { x, y, z } = object.position;
  return best ? { x: x + best.x, y, z: z + best.z } : object.position;
}

/** One end of a wall is elsewhere. */
export interface WallChange {
  position: TownLayoutObject["position"];
  length: number;
}
const resizableWall = (object: TownLayoutObject, catalog: TownFurnitureCatalog) => {
  const wall = wallOfObject(object, catalog);
  return wall?.segment.resizable === false ? undefined : wall;
};
const steppedLength = ({ segment: { minLength, maxLength } }: Wall, wished: number, step: number) =>
  min(maxLength, max(minLength, round(max(0, wished) / step) * step));
/** So far from the end that stays, towards the one at this side. */
const along = (wall: Wall, side: Side, length: number): FloorPoint => {
  const fixed = endOf(wall, -side as Side);
  return { x: fixed.x + side * wall.axis.x * length, z: fixed.z + side * wall.axis.z * length };
};
const ofLength = (wall: Wall, side: Side, length: number): WallChange => ({
  length,
  position: { ...along(wall, side, length / 2), y: wall.object.position.y },
});

/** One end of a wall is pulled; the other one stays where it is. */
export function pulledWall(
  layout: Pick<TownLayout, "objects" | "gridSize">,
  object: TownLayoutObject,
  side: Side,
  to: FloorPoint,
  catalog: TownFurnitureCatalog,
): WallChange | undefined {
  const wall = resizableWall(object, catalog);
  if (!wall) return undefined;
  const { axis, segment } = wall;
  const fixed = endOf(wall, -side as Side);
  const lengthTo = ({ x, z }: FloorPoint) => side * ((x - fixed.x) * axis.x + (z - fixed.z) * axis.z);
  const free = steppedLength(wall, lengthTo(to), layout.gridSize);
  const meeting = meetingPoints(wall, side, otherWalls(layout, object, catalog)).filter((point) => {
    const length = lengthTo(point);
    const fits = length >= segment.minLength && length <= segment.maxLength;
    return fits && apart(along(wall, side, length), point) <= ALIGNED;
  });
  // Less than a step, so that an end that met another one can leave it by the next step.
  const target = nearest(along(wall, side, free), meeting, layout.gridSize * 0.9);
  return ofLength(wall, side, target ? lengthTo(target) : free);
}

/** A wall that is longer or shorter by so much, at its right end. It meets nothing on its way. */
export function lengthenedWall(
  { gridSize }: Pick<TownLayout, "gridSize">,
  object: TownLayoutObject,
  by: number,
  catalog: TownFurnitureCatalog,
): WallChange | undefined {
  const wall = resizableWall(object, catalog);
  return wall && ofLength(wall, 1, steppedLength(wall, wall.length + by, gridSize));
}

/** A corner of a rug is pulled; the opposite one stays. It never turns over. */
export function pulledRug(rug: TownLayoutRug, cornerX: Side, cornerZ: Side, to: FloorPoint, step: number) {
  const { position, rotationY } = rug;
  const away = turnedOffset((-cornerX * rug.width) / 2, (-cornerZ * rug.depth) / 2, rotationY);
  const fixed = { x: position.x + away.x, z: position.z + away.z };
  const own = turnedOffset(to.x - fixed.x, to.z - fixed.z, -rotationY);
  const width = max(step, round((cornerX * own.x) / step) * step);
  const depth = max(step, round((cornerZ * own.z) / step) * step);
  const middle = turnedOffset((cornerX * width) / 2, (cornerZ * depth) / 2, rotationY);
  return { ...rug, width, depth, position: { x: fixed.x + middle.x, y: position.y, z: fixed.z + middle.z } };
}

/** How large a piece becomes whose corner is pulled there. */
export function pulledScale(
  object: TownLayoutObject,
  cornerX: Side,
  cornerZ: Side,
  to: FloorPoint,
  catalog: TownFurnitureCatalog,
): number {
  const definition = catalog.get(object.definitionId);
  const now = object.scale?.x ?? 1;
  if (!definition?.uniformScale) return now;
  const { min: least, max: most, step } = definition.uniformScale;
  const { width, depth } = definition.physicalFootprint;
  const corner = { x: (cornerX * width) / 2, z: (cornerZ * depth) / 2 };
  const own = turnedOffset(to.x - object.position.x, to.z - object.position.z, -object.rotationY);
  const wished = max(0, (own.x * corner.x + own.z * corner.z) / (corner.x ** 2 + corner.z ** 2));
  return min(most, max(least, round(wished / step) * step));
}
