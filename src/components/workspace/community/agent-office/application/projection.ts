import * as size from "../domain/dimensions.ts";
import {
  townActivitySlotToWorld,
  townLocalAreaToWorld,
  turnedHalfExtents,
  turnedOffset,
  type Point,
  type TownSurface,
} from "../domain/geometry.ts";
import { townLayoutObjectIsSystemManaged, type TownLayout, type TownLayoutObject } from "../domain/layout-record.ts";
import {
  officeRestroomApproachPosition,
  officeRestroomTravelAnchors,
  type OfficeRoomLayout,
} from "../domain/room-layout.ts";
import type { OfficeSpatialFootprint, OfficeSpatialObject } from "../domain/spatial-object.ts";
import {
  townFurnitureBlocksNavigation,
  townFurnitureGeometryTransform,
  type TownFurnitureCatalog,
  type TownFurnitureDefinition,
  type TownWallSegment,
} from "../modules/furniture.ts";
import { resolveOfficeFurnitureModelKey } from "../modules/registry.ts";

const { abs } = Math;

/** A definition's place in the world: what it covers, turned and stretched with its object. */
const worldFootprint = (definition: TownFurnitureDefinition, object: TownLayoutObject) =>
  townLocalAreaToWorld(definition.physicalFootprint, townFurnitureGeometryTransform(definition, object));

const wallLength = ({ baseLength }: TownWallSegment, { scale }: TownLayoutObject) => baseLength * (scale?.x ?? 1);

export interface TownInteractionSlot {
  id: string;
  capability: string;
  slot: number;
  destination: Point;
  approach: Point;
  rotationY: number;
  surface: TownSurface;
  transitionMode?: string;
  reservationGroup: string;
}
export interface TownNoTargetZone {
  id: string;
  center: Point;
  halfWidth: number;
  halfDepth: number;
}
export interface TownSpatialProjection {
  sourceKey: string;
  room: OfficeRoomLayout;
  spatialObjects: OfficeSpatialObject[];
  rugs: {
    id: string;
    styleId: string;
    position: Point;
    rotationY: number;
    width: number;
    depth: number;
    textureRepeat?: [number, number];
  }[];
  interactionSlots: TownInteractionSlot[];
  noTargetZones: TownNoTargetZone[];
  replaceLegacyFloorDecor: true;
}

const zones: Record<string, string> = {
  ...Object.fromEntries(
    ["work", "meeting", "lounge", "utility", "gym", "restroom", "entry", "structure", "exterior"].map((zone) => [
      zone,
      zone,
    ]),
  ),
  fitness: "gym",
  bathroom: "restroom",
  building: "exterior",
};

type WorkstationSlots = Map<string, { id: string; index: number }>;
const ownerOf = ({ id, groupId }: TownLayoutObject) => groupId || id;

function projectInteractionSlots(
  { objects }: TownLayout,
  catalog: TownFurnitureCatalog,
): { slots: TownInteractionSlot[]; workstations: WorkstationSlots } {
  const counts = new Map<string, number>();
  const workstations: WorkstationSlots = new Map();
  const slots = objects.flatMap((object) => {
    const definition = catalog.get(object.definitionId);
    return (definition?.activitySlots ?? []).map((own): TownInteractionSlot => {
      const { capability, destination, approach, rotationY, surface, transitionMode, reservationGroup } =
        townActivitySlotToWorld(own, townFurnitureGeometryTransform(definition!, object));
      const index = counts.get(capability) ?? 0;
      counts.set(capability, index + 1);
      const id = `${object.id}:${own.id}`;
      if (capability === "workstation.typing") workstations.set(ownerOf(object), { id, index });
      return {
        id,
        capability,
        slot: index,
        destination,
        approach,
        rotationY,
        surface,
        ...(transitionMode ? { transitionMode } : {}),
        reservationGroup: `${object.id}:${reservationGroup || own.id}`,
      };
    });
  });
  return { slots, workstations };
}

function spatialFootprint(
  definition: TownFurnitureDefinition,
  object: TownLayoutObject,
): OfficeSpatialFootprint | null {
  if (!townFurnitureBlocksNavigation(definition) && !definition.wallMounted) return null;
  const { centerX, centerZ, width, depth } = worldFootprint(definition, object);
  if (width <= 0.081 && depth <= 0.081) return null;
  const offset = turnedOffset(centerX - object.position.x, centerZ - object.position.z, -object.rotationY);
  return {
    width,
    depth,
    localSpace: true,
    ...(abs(offset.x) > 0.0001 ? { offsetX: offset.x } : {}),
    ...(abs(offset.z) > 0.0001 ? { offsetZ: offset.z } : {}),
  };
}

function projectSpatialObject(
  object: TownLayoutObject,
  definition: TownFurnitureDefinition,
  workstations: WorkstationSlots,
): OfficeSpatialObject {
  const { visual, category, wallMounted, wallOpening, wallSegment } = definition;
  const { position, scale } = object;
  const model = resolveOfficeFurnitureModelKey(visual);
  const zone = zones[category] ?? "decor";
  const workstationSlot = workstations.get(ownerOf(object));
  return {
    id: object.id,
    kind: visual?.legacyKind ?? visual?.assetId ?? "furniture-model",
    zone,
    position: [position.x, position.y, position.z],
    rotationY: object.rotationY,
    scale: scale ? [scale.x, scale.y, scale.z] : [1, 1, 1],
    footprint: spatialFootprint(definition, object),
    ...(model ? { model } : {}),
    ...(wallMounted ? { wallMounted } : {}),
    ...(wallOpening ? { wallOpening: { ...wallOpening } } : {}),
    ...(wallSegment
      ? {
          wallDisplayMode: object.wallDisplayMode ?? "full",
          wallFinish: wallSegment.finish,
          wallLength: wallLength(wallSegment, object),
          wallBaseLength: wallSegment.baseLength,
          wallHeight: wallSegment.height,
        }
      : {}),
    ...(workstationSlot ? { workstationSlot: { ...workstationSlot } } : {}),
    ...(zone === "exterior" && townLayoutObjectIsSystemManaged(object) ? { exterior: true } : {}),
  };
}

/** Where nobody may be sent: into furniture, into doorways, into corners. */
export function townGreyboxNoTargetZones(
  room: OfficeRoomLayout,
  objects: readonly OfficeSpatialObject[],
): TownNoTargetZone[] {
  const furniture = objects.flatMap(({ id, position: [x, y, z], rotationY, footprint }): TownNoTargetZone[] => {
    if (!footprint) return [];
    const heading = footprint.localSpace ? rotationY : 0;
    const offset = turnedOffset(footprint.offsetX ?? 0, footprint.offsetZ ?? 0, heading);
    const { halfWidth, halfDepth } = turnedHalfExtents(footprint.width, footprint.depth, heading);
    const clearance = size.TOWN_NO_TARGET_CLEARANCE;
    return [
      {
        id: `no-target-${id}`,
        center: { x: x + offset.x, y, z: z + offset.z },
        halfWidth: halfWidth + clearance,
        halfDepth: halfDepth + clearance,
      },
    ];
  });
  const zone = (id: string, x: number, z: number, halfWidth: number, halfDepth: number): TownNoTargetZone => ({
    id: `no-target-${id}`,
    center: { x, y: size.OFFICE_FLOOR_Y, z },
    halfWidth,
    halfDepth,
  });
  const { insideSideDoor, restroomDoorOutside: before, restroomDoorInside: behind } = officeRestroomTravelAnchors(room);
  const [w, d] = [room.roomWidth / 2, room.roomDepth / 2];
  const corners = [
    [-w, -d],
    [w, -d],
    [-w, d],
    [w, d],
  ] as const;
  return [
    ...furniture,
    zone("front-entry", size.OFFICE_ENTRY_X, d, 1.65, size.TOWN_FRONT_ENTRY_NO_TARGET_DEPTH),
    zone("side-entry", w, insideSideDoor[2], 0.76, 1.42),
    zone("restroom-entry", (before[0] + behind[0]) / 2, (before[2] + behind[2]) / 2, 0.84, 0.68),
    ...[0, 1].map((stall) =>
      zone(
        `restroom-stall-door-${stall}`,
        officeRestroomApproachPosition(room, stall)[0],
        room.restroomCenterZ - 0.14,
        0.72,
        0.58,
      ),
    ),
    ...corners.map(([x, z], index) => zone(`room-corner-${index}`, x, z, 0.9, 0.9)),
  ];
}

export interface TownProjectionInput {
  layout: TownLayout;
  catalog: TownFurnitureCatalog;
  room: OfficeRoomLayout;
  protectedNoTargetZones?: readonly TownNoTargetZone[];
}
/** A layout as the world that drawing, walking and light read. The same layout always gives the same key. */
export function projectTownLayout({
  layout,
  catalog,
  room,
  protectedNoTargetZones = [],
}: TownProjectionInput): TownSpatialProjection {
  const { slots: interactionSlots, workstations } = projectInteractionSlots(layout, catalog);
  const spatialObjects = layout.objects.flatMap((object) => {
    const definition = catalog.get(object.definitionId);
    return definition ? [projectSpatialObject(object, definition, workstations)] : [];
  });
  const noTargetZones = [...protectedNoTargetZones, ...townGreyboxNoTargetZones(room, spatialObjects)];
  const rugs = layout.rugs.map(({ id, styleId, position, rotationY, width, depth, textureRepeat }) => ({
    id,
    styleId,
    position: { ...position },
    rotationY,
    width,
    depth,
    ...(textureRepeat ? { textureRepeat: [...textureRepeat] as [number, number] } : {}),
  }));
  const replaceLegacyFloorDecor = true as const;
  const sourceKey = JSON.stringify({
    room,
    objects: spatialObjects,
    rugs,
    interactionSlots,
    noTargetZones,
    replaceLegacyFloorDecor,
  });
  return { sourceKey, room, spatialObjects, rugs, interactionSlots, noTargetZones, replaceLegacyFloorDecor };
}
