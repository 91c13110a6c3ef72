import * as size from "./dimensions.ts";
import { turnedHalfExtents, turnedOffset, type TownWorldArea } from "./geometry.ts";
import {
  officeExteriorLayout,
  officeMeetingCenterZs,
  officeTreadmillCount,
  officeTreadmillPosition,
  officeZoneLightPlacements,
  type OfficeRoomLayout,
  type OfficeZoneLight,
} from "./room-layout.ts";
import type { OfficeSpatialObject } from "./spatial-object.ts";
import { officeRoadOpenPathLayout, type OfficeRoadOpenPath } from "./street.ts";

const { abs, cos, hypot, max, min, PI, sin } = Math;

/** Desks no farther apart than this share a lamp. */
export const WORKSTATION_CLUSTER_CLEARANCE = 2.4;
export const WORK_LIGHT_EDGE_PADDING = 0.6;
export const OFFICE_BASE_FLOOR_HEIGHT = 0.012;
export const MINIMUM_GYM_DEPTH = 4.4;

/** Numbers in ids count as numbers, so that desk 10 comes after desk 9. */
const byStableKey = (one: string, other: string): number => {
  const parts = (key: string) => key.split(/(\d+)/);
  const [left, right] = [parts(one), parts(other)];
  const index = left.findIndex((part, at) => part !== right[at]);
  if (index < 0) return left.length - right.length;
  const [a, b] = [left[index]!, right[index] ?? ""];
  return index % 2 && b ? Number(a) - Number(b) : a < b ? -1 : 1;
};

interface WorkstationLightAnchor {
  stableKey: string;
  centerX: number;
  centerZ: number;
  halfWidth: number;
  halfDepth: number;
}
const isDesk = ({ kind }: OfficeSpatialObject) => kind === "station-desk";
const stationIndex = ({ id }: OfficeSpatialObject) => /^station-(?:desk|chair|accessories)-\d+$/.test(id);

/** Of all pieces of a workstation its desk stands for it. */
function workstationLightObjects(objects: readonly OfficeSpatialObject[]): OfficeSpatialObject[] {
  const score = (object: OfficeSpatialObject) => (isDesk(object) ? 2 : 0) + Number(object.footprint !== null);
  const groups = Map.groupBy(
    objects.filter((object) => isDesk(object) || object.workstationSlot),
    (object) => object.workstationSlot?.id ?? object.id,
  );
  return [...groups.values()].map((group) =>
    group.reduce((best, object) =>
      score(object) > score(best) || (score(object) === score(best) && object.id < best.id) ? object : best,
    ),
  );
}

function workstationLightAnchor(object: OfficeSpatialObject): WorkstationLightAnchor {
  const {
    id,
    position: [x, , z],
    rotationY,
    footprint,
    workstationSlot,
  } = object;
  const heading = footprint?.localSpace ? rotationY : 0;
  const { width, depth } = footprint ?? size.OFFICE_DESK_GEOMETRY;
  // A station of the generated room lights its whole place, not only its desk.
  const shift = stationIndex(object) ? -size.OFFICE_STATION_ORIENTATION.deskZ : 0;
  const offset = turnedOffset(footprint?.offsetX ?? 0, (footprint?.offsetZ ?? 0) + shift, heading);
  return {
    stableKey: workstationSlot?.id ?? id,
    centerX: x + offset.x,
    centerZ: z + offset.z,
    ...turnedHalfExtents(width, depth, heading),
  };
}

function connectedWorkstationClusters(objects: readonly OfficeSpatialObject[]): WorkstationLightAnchor[][] {
  const anchors = workstationLightObjects(objects)
    .map(workstationLightAnchor)
    .toSorted((one, other) => byStableKey(one.stableKey, other.stableKey));
  const isConnected = (one: WorkstationLightAnchor, other: WorkstationLightAnchor) => {
    const gapX = max(0, abs(one.centerX - other.centerX) - one.halfWidth - other.halfWidth);
    const gapZ = max(0, abs(one.centerZ - other.centerZ) - one.halfDepth - other.halfDepth);
    return hypot(gapX, gapZ) <= WORKSTATION_CLUSTER_CLEARANCE;
  };
  const waiting = new Set(anchors);
  const clusters: WorkstationLightAnchor[][] = [];
  for (const start of anchors) {
    if (!waiting.delete(start)) continue;
    const cluster = [start];
    // The list grows while it is walked: whoever is reached brings their own neighbours.
    for (const reached of cluster) {
      for (const other of waiting) {
        if (!isConnected(reached, other)) continue;
        waiting.delete(other);
        cluster.push(other);
      }
    }
    clusters.push(cluster.toSorted((one, other) => byStableKey(one.stableKey, other.stableKey)));
  }
  return clusters;
}

function clusteredWorkZoneLightPlacements(
  template: OfficeZoneLight,
  objects: readonly OfficeSpatialObject[],
): OfficeZoneLight[] {
  return connectedWorkstationClusters(objects).map((cluster, index) => {
    const [minX, maxX] = [
      min(...cluster.map((one) => one.centerX - one.halfWidth)),
      max(...cluster.map((one) => one.centerX + one.halfWidth)),
    ];
    const [minZ, maxZ] = [
      min(...cluster.map((one) => one.centerZ - one.halfDepth)),
      max(...cluster.map((one) => one.centerZ + one.halfDepth)),
    ];
    const [, height] = template.position;
    const glowRadius = max(template.glowRadius, hypot(maxX - minX, maxZ - minZ) / 2 + WORK_LIGHT_EDGE_PADDING);
    return {
      ...template,
      id: index ? `work-${index}` : "work",
      position: [(minX + maxX) / 2, height, (minZ + maxZ) / 2],
      glowRadius,
      distance: max(template.distance, hypot(glowRadius, height) + WORK_LIGHT_EDGE_PADDING),
    };
  });
}

const fixedKinds = [
  "office-envelope-wall",
  "restroom-wall",
  "restroom-door",
  "meeting-divider",
  "wall-window",
  "wall-sconce",
];

/** Where the ceiling's lamps belong after the furniture was moved. */
export function townGreyboxZoneLightPlacements(
  room: OfficeRoomLayout,
  objects: readonly OfficeSpatialObject[],
): OfficeZoneLight[] {
  const authored = officeZoneLightPlacements(room);
  const template = authored.find(({ id }) => id === "work");
  const tables = objects.filter(({ kind }) => kind === "meeting-table");
  const sofa = objects.find(({ id }) => id === "lounge-sofa") ?? objects.find(({ kind }) => kind === "lounge-sofa");
  const above = (light: OfficeZoneLight, x: number, z: number): OfficeZoneLight => ({
    ...light,
    position: [x, light.position[1], z],
  });
  const moved = (light: OfficeZoneLight): OfficeZoneLight => {
    const [x, , z] = light.position;
    if (light.id.startsWith("meeting")) {
      const table = tables[Number(light.id.slice(8)) || 0];
      return table ? above(light, table.position[0], table.position[2]) : light;
    }
    if (light.id === "lounge") {
      if (!sofa) return light;
      if (sofa.id !== "lounge-sofa") return above(light, sofa.position[0], sofa.position[2]);
      return above(
        light,
        x + sofa.position[0] - room.loungeCenterX - size.LOUNGE_SOFA_OFFSET_X,
        z + sofa.position[2] - room.loungeCenterZ,
      );
    }
    const own = objects.filter(({ zone, kind }) => zone === light.id && !fixedKinds.includes(kind));
    if (!["utility", "gym", "restroom"].includes(light.id) || !own.length) return light;
    const mean = (axis: 0 | 2) => own.reduce((sum, { position }) => sum + position[axis], 0) / own.length;
    return above(light, mean(0), mean(2));
  };
  return [
    ...(template ? clusteredWorkZoneLightPlacements(template, objects) : []),
    ...authored.filter(({ id }) => id !== "work" && !id.startsWith("work-")).map(moved),
  ];
}

export const nearestMeetingRoomIndex = (z: number, room: OfficeRoomLayout): number =>
  officeMeetingCenterZs(room).reduce(
    (best, centre, index, all) => (abs(centre - z) < abs(all[best]! - z) ? index : best),
    0,
  );

export type OfficeFloorZone = "base" | "work" | "lounge" | "meeting" | "gym" | "restroom";
export interface OfficeSurfaceStyle {
  textureKey: "carpet" | "ceramic" | "rubber" | "wood";
  color: string;
  roughness: number;
}
/** By day and at night. */
const floorStyles: Record<OfficeFloorZone, readonly [OfficeSurfaceStyle["textureKey"], string, string, number]> = {
  base: ["wood", "#E6CDA3", "#8A7861", 0.62],
  work: ["carpet", "#C3D7DA", "#5E7A80", 0.96],
  lounge: ["carpet", "#DFA48E", "#8C6457", 1],
  meeting: ["carpet", "#DBD0BC", "#857D70", 0.98],
  gym: ["rubber", "#B7B5AA", "#6B706E", 0.88],
  restroom: ["ceramic", "#DCE6E5", "#7B8C90", 0.4],
};
export function officeFloorSurfaceStyle(zone: OfficeFloorZone, isDark: boolean): OfficeSurfaceStyle {
  const [textureKey, day, night, roughness] = floorStyles[zone];
  return { textureKey, color: isDark ? night : day, roughness };
}

const zoneRugPrefix = "zone-rug-";
export const officeZoneRugStyleId = (zone: Exclude<OfficeFloorZone, "base">): string => zoneRugPrefix + zone;
export function officeFloorZoneOfRug(styleId: string): Exclude<OfficeFloorZone, "base"> | null {
  const zone = styleId.startsWith(zoneRugPrefix) ? styleId.slice(zoneRugPrefix.length) : "";
  return zone !== "base" && Object.hasOwn(floorStyles, zone) ? (zone as Exclude<OfficeFloorZone, "base">) : null;
}

/** In the order in which the catalogue's rugs meet their colour. */
const rugPalette = ["#BD6E52", "#97AA93", "#AFCBCF", "#5C7F5F", "#DFA48E", "#DBD0BC", "#418696"];
export function officeRugSurfaceStyle(styleId: string, isDark: boolean): OfficeSurfaceStyle {
  const zone = officeFloorZoneOfRug(styleId);
  if (zone) return officeFloorSurfaceStyle(zone, isDark);
  let hash = 0;
  for (let index = 0; index < styleId.length; index++) hash = (hash * 31 + styleId.charCodeAt(index)) % 2 ** 32;
  return { textureKey: "carpet", color: rugPalette[hash % rugPalette.length]!, roughness: 1 };
}

export interface OfficeFloorSurfacePlacement {
  id: string;
  zone: OfficeFloorZone;
  position: [x: number, z: number];
  size: [width: number, depth: number];
  repeat: [number, number];
  height?: number;
}
export function officeFloorSurfacePlacements(room: OfficeRoomLayout): OfficeFloorSurfacePlacement[] {
  const { roomWidth, roomDepth, workWidth, workDepth } = room;
  const treadmills = Array.from(
    { length: officeTreadmillCount(room) },
    (_, index) => officeTreadmillPosition(room, index)[2],
  );
  const [first, last] = [min(...treadmills), max(...treadmills)];
  const gymDepth = max(MINIMUM_GYM_DEPTH, last - first + 1.8);
  const floorDepth = gymDepth - 0.24;
  const reach = roomDepth / 2 - floorDepth / 2 - 0.12;
  const gymZ = max(-reach, min(reach, (first + last) / 2));
  const [gymLeft, gymRight] = [room.gymCenterX - 4.1, roomWidth / 2 - 0.18];
  return [
    {
      id: "base",
      zone: "base",
      position: [0, 0],
      size: [roomWidth, roomDepth],
      repeat: [roomWidth / 6.2, roomDepth / 6.2],
      height: OFFICE_BASE_FLOOR_HEIGHT,
    },
    {
      id: "work",
      zone: "work",
      position: [room.workCenterX, room.workCenterZ],
      size: [workWidth - 1.4, workDepth - 0.42],
      repeat: [max(1.2, workWidth / 5), max(1, workDepth / 5)],
    },
    {
      id: "lounge",
      zone: "lounge",
      position: [room.loungeCenterX, room.loungeCenterZ],
      size: [5.15, 4.05],
      repeat: [1.15, 1],
    },
    ...officeMeetingCenterZs(room).map((z, index): OfficeFloorSurfacePlacement => ({
      id: `meeting-${index}`,
      zone: "meeting",
      position: [room.meetingCenterX, z],
      size: [7, 5.85],
      repeat: [1.45, 1.2],
    })),
    {
      id: "gym",
      zone: "gym",
      position: [(gymLeft + gymRight) / 2, gymZ],
      size: [gymRight - gymLeft, floorDepth],
      repeat: [1.45, max(1, gymDepth / 5)],
    },
    {
      id: "restroom",
      zone: "restroom",
      position: [room.restroomCenterX, room.restroomCenterZ],
      size: [size.OFFICE_RESTROOM_WIDTH - 0.22, size.OFFICE_RESTROOM_DEPTH - 0.22],
      repeat: [0.75, 0.88],
    },
  ];
}

/** The one part of the town that nobody can move: the street. */
export interface TownImmutableRoad extends Pick<
  OfficeRoadOpenPath,
  "leftEndX" | "tangentX" | "rightX" | "rearZ" | "frontZ" | "radius"
> {
  width: number;
}
export function townImmutableRoad(room: OfficeRoomLayout): TownImmutableRoad {
  const exterior = officeExteriorLayout(room);
  const { leftEndX, tangentX, rightX, rearZ, frontZ, radius } = officeRoadOpenPathLayout(exterior);
  return { leftEndX, tangentX, rightX, rearZ, frontZ, radius, width: exterior.roadWidth };
}

/** The carriageway as rectangles; sidewalks beside it and the corners outside its turns stay free for furniture. */
export function townImmutableRoadAreas({
  leftEndX,
  tangentX,
  rightX,
  rearZ,
  frontZ,
  radius,
  width,
}: TownImmutableRoad): TownWorldArea[] {
  const along = (z: number): TownWorldArea => ({
    centerX: (leftEndX + tangentX) / 2,
    centerZ: z,
    width: max(0.2, tangentX - leftEndX),
    depth: width,
    rotationY: 0,
  });
  const turn = (middleZ: number, start: number): TownWorldArea[] =>
    Array.from({ length: 24 }, (_, index) => {
      const angle = start + ((index + 0.5) * (PI / 2)) / 24;
      return {
        centerX: tangentX + radius * cos(angle),
        centerZ: middleZ + radius * sin(angle),
        width: (PI * radius) / 2 / 24 + 0.08,
        depth: width,
        rotationY: -angle - PI / 2,
      };
    });
  return [
    along(rearZ),
    along(frontZ),
    {
      centerX: rightX,
      centerZ: (rearZ + frontZ) / 2,
      width,
      depth: max(0.2, frontZ - rearZ - 2 * radius),
      rotationY: 0,
    },
    ...turn(rearZ + radius, -PI / 2),
    ...turn(frontZ - radius, 0),
  ];
}
