import * as size from "./dimensions.ts";
import { OFFICE_EXTERIOR_ASSET_SPECS, type OfficeExteriorAssetId } from "./exterior-assets.ts";
import { turnedHalfExtents, turnedOffset, type FloorPoint, type Triple } from "./geometry.ts";
import {
  officeDetachedRestroomCenter,
  officeExteriorLayout,
  type OfficeExteriorLayout,
  type OfficeRoomLayout,
} from "./room-layout.ts";
import { officeRoadOpenPathLayout } from "./street.ts";

export interface OfficeExteriorPlacement {
  id: string;
  asset: OfficeExteriorAssetId;
  position: Triple;
  rotationY: number;
  scale: number;
  scaleXZ?: number;
  scaleX?: number;
}
export interface OfficeExteriorGround {
  position: Triple;
  size: readonly [width: number, depth: number];
}
export interface OfficeFenceSegment {
  id: string;
  position: readonly [x: number, z: number];
  length: number;
  rotationY: number;
}
export interface OfficeExteriorNeighbourhood {
  lawn: OfficeExteriorGround;
  houses: OfficeExteriorPlacement[];
  fenceSegments: OfficeFenceSegment[];
  gateOpenings: never[];
}
export interface OfficeExteriorRegion {
  position: readonly [x: number, z: number];
  size: readonly [width: number, depth: number];
}
export interface ForecourtKeepouts {
  obstacles: {
    position: readonly [x: number, z: number];
    size: readonly [width: number, depth: number];
    rotationY: number;
  }[];
  corridors: { from: readonly [x: number, z: number]; to: readonly [x: number, z: number]; halfWidth: number }[];
}

export const SCHOOL_BASKETBALL_CAMPUS_FOOTPRINT = [14, 10] as const;
export const SCHOOL_BASKETBALL_CAMPUS_KIOSK_GAP = 1;

const { abs, max, min, PI, round } = Math;

/** How much floor a placement covers, along the world's axes. */
export function officeExteriorPlacementFootprint({
  asset,
  scale,
  scaleXZ = 1,
  scaleX = 1,
  rotationY,
}: OfficeExteriorPlacement): [number, number] | null {
  const own = OFFICE_EXTERIOR_ASSET_SPECS[asset].footprintAtTargetHeight;
  if (!own) return null;
  const { halfWidth, halfDepth } = turnedHalfExtents(
    own[0] * scale * scaleXZ * scaleX,
    own[1] * scale * scaleXZ,
    rotationY,
  );
  return [2 * halfWidth, 2 * halfDepth];
}

export function officeExteriorWestNeighbourhoodLayout({
  officeHalfWidth,
  roomDepth,
}: OfficeExteriorLayout): OfficeExteriorNeighbourhood {
  const [east, width, depth] = [-officeHalfWidth - 0.8, 2.4, roomDepth - 0.32];
  const west = east - width;
  const fence = (id: string, x: number, z: number, rotationY: number, length: number): OfficeFenceSegment => ({
    id,
    position: [x, z],
    rotationY,
    length: max(0.8, length),
  });
  return {
    lawn: { position: [east - width / 2, -0.002, 0], size: [width, depth] },
    houses: [],
    fenceSegments: [
      fence("west-boundary-outer", west + 0.18, 0, PI / 2, depth - 0.5),
      fence("west-boundary-rear", east - width / 2, -roomDepth / 2 + 0.18, 0, width - 0.36),
      fence("west-boundary-front", east - width / 2, roomDepth / 2 - 0.18, 0, width - 0.36),
    ],
    gateOpenings: [],
  };
}

/** Where the sidewalk behind the rear road ends, and the town begins. */
const rearParcelEdge = ({ rearFarSidewalkCenterZ, sidewalkDepth }: OfficeExteriorLayout) =>
  rearFarSidewalkCenterZ - sidewalkDepth / 2;

export function officeExteriorCoffeeKioskPlacement(exterior: OfficeExteriorLayout): OfficeExteriorPlacement {
  const kiosk: OfficeExteriorPlacement = {
    id: "rear-coffee-kiosk",
    asset: "coffee-kiosk",
    position: [0, 0, 0],
    rotationY: 0,
    scale: 1,
    scaleXZ: 1,
  };
  const [width, depth] = officeExteriorPlacementFootprint(kiosk) ?? [5.8, 3.8];
  const line = min(23.5, 2 * exterior.officeHalfWidth - 1.2) / 2;
  return {
    ...kiosk,
    position: [line + width / 2 + SCHOOL_BASKETBALL_CAMPUS_KIOSK_GAP, 0, rearParcelEdge(exterior) - depth / 2 - 0.35],
  };
}

export function officeExteriorRearSchoolCampusPlacement(exterior: OfficeExteriorLayout): {
  position: Triple;
  rotationY: number;
} {
  const kiosk = officeExteriorCoffeeKioskPlacement(exterior);
  const [width, depth] = officeExteriorPlacementFootprint(kiosk) ?? [5.8, 3.8];
  const [campusWidth, campusDepth] = SCHOOL_BASKETBALL_CAMPUS_FOOTPRINT;
  const x = kiosk.position[0] - width / 2 - SCHOOL_BASKETBALL_CAMPUS_KIOSK_GAP - campusWidth / 2;
  return { position: [x, 0, kiosk.position[2] + depth / 2 - campusDepth / 2], rotationY: 0 };
}

/** From west to east. */
const REAR_HOUSES = [
  ["rear-farm-silo-house", "farm-silo-house"],
  ["rear-townhouse-gable-1", "townhouse-gable"],
  ["rear-townhouse-balcony-1", "townhouse-balcony"],
  ["rear-townhouse-gable", "townhouse-gable"],
  ["rear-townhouse-balcony", "townhouse-balcony"],
] as const;
const [REAR_HOUSE_SPACING, REAR_HOUSE_INSET] = [6, 3.9];

/** A lawn with a row of houses, west of the school. The opening picture shows them above the office. */
export function officeExteriorRearNeighbourhoodLayout(exterior: OfficeExteriorLayout): OfficeExteriorNeighbourhood {
  const [width, depth] = [REAR_HOUSES.length * REAR_HOUSE_SPACING + 2, 10];
  const campus = officeExteriorRearSchoolCampusPlacement(exterior).position;
  const [campusWidth, campusDepth] = SCHOOL_BASKETBALL_CAMPUS_FOOTPRINT;
  const [x, front] = [campus[0] - campusWidth / 2 - 1 - width / 2, campus[2] + campusDepth / 2];
  const z = front - depth / 2;
  return {
    lawn: { position: [x, -0.002, z], size: [width, depth] },
    houses: REAR_HOUSES.map(([id, asset], index) => ({
      id,
      asset,
      position: [
        x - width / 2 + REAR_HOUSE_INSET + index * REAR_HOUSE_SPACING,
        0,
        front - (asset === "farm-silo-house" ? 5.2 : 4.6),
      ],
      rotationY: 0,
      scale: 1,
    })),
    fenceSegments: [
      { id: "rear-boundary-back", position: [x, z - depth / 2 + 0.18], rotationY: 0, length: width - 0.5 },
      { id: "rear-boundary-west", position: [x - width / 2 + 0.18, z], rotationY: PI / 2, length: depth - 0.5 },
      { id: "rear-boundary-east", position: [x + width / 2 - 0.18, z], rotationY: PI / 2, length: depth - 0.5 },
    ],
    gateOpenings: [],
  };
}

/** Across the front road; low, for the office is seen over it. */
export function officeExteriorFrontCommercialLot({
  roadCenterZ,
  roadWidth,
  sidewalkDepth,
}: OfficeExteriorLayout): OfficeExteriorGround {
  const depth = 7;
  return { position: [-7, -0.002, roadCenterZ + roadWidth / 2 + sidewalkDepth + depth / 2], size: [18, depth] };
}

/** Everything beyond the streets that doesn't belong to a garden: buildings, then trees and bushes. */
export function officeExteriorBackdropPlacements(exterior: OfficeExteriorLayout): OfficeExteriorPlacement[] {
  const rear = officeExteriorRearNeighbourhoodLayout(exterior);
  const front = officeExteriorFrontCommercialLot(exterior).position;
  const kiosk = officeExteriorCoffeeKioskPlacement(exterior);
  const edge = rearParcelEdge(exterior);
  const west = officeExteriorWestNeighbourhoodLayout(exterior).lawn;
  const place = (
    id: string,
    asset: OfficeExteriorAssetId,
    x: number,
    z: number,
    rotationY = 0,
    scale = 1,
  ): OfficeExteriorPlacement => ({ id, asset, position: [x, 0, z], rotationY, scale });
  const beside = kiosk.position[0] + 2.9 + 1.2;
  const lawnFront = rear.lawn.position[2] + rear.lawn.size[1] / 2;
  return [
    ...rear.houses,
    kiosk,
    place("rear-city-midrise", "city-midrise", beside + 4.5, edge - 4.8),
    place("rear-farm-big-barn", "farm-big-barn", beside + 9 + 1.2 + 4, edge - 4),
    // Their doors look at the street, so they show the office their backs.
    place("front-convenience-store", "convenience-store", front[0] - 4.4, front[2] + 0.3, PI),
    place("front-chicken-restaurant", "chicken-restaurant", front[0] + 4.2, front[2] + 0.4, PI),
    // On the lawn between two doors each.
    ...rear.houses
      .slice(1)
      .map(({ position: [x] }, index) =>
        place(`rear-maple-${index}`, "nature-maple", x - REAR_HOUSE_SPACING / 2, lawnFront - 1.1, index * 1.9, 0.74),
      ),
    ...[-0.34, 0.06, 0.37].map((share, index) =>
      place(
        `west-${index === 1 ? "birch" : "bush"}-${index}`,
        index === 1 ? "nature-birch" : "nature-bush-flowers",
        west.position[0],
        share * west.size[1],
        index * 2.3,
        0.9,
      ),
    ),
  ];
}

export interface OfficeSideGarden {
  id: string;
  position: Triple;
  size: readonly [width: number, depth: number];
  patio?: { position: Triple; size: readonly [width: number, depth: number]; columns: number; rows: number };
  toolShed?: { position: Triple; size: Triple };
  wheelbarrow?: { position: Triple };
  diningSet?: { position: Triple; chairAngles: readonly number[] };
  vegetation: OfficeExteriorPlacement[];
  openGateLeaves?: { position: readonly [x: number, z: number]; rotationY: number; length: number }[];
}
export const GARDEN_TOOL_SHED_SIZE = [2, 1.9, 1.5] as const;
export const GARDEN_STEPPING_STONE_SIZE = [0.62, 0.06, 0.44] as const;

/** The way to the restroom leads between both gardens, 1.6 m wide and free of everything. */
export function officeExteriorSideGardens(exterior: OfficeExteriorLayout, meetingCenterZ: number): OfficeSideGarden[] {
  const {
    officeHalfWidth,
    sideGardenWidth,
    roomDepth,
    sideDoorCenterZ: way,
    sideRoadCenterX,
    roadWidth,
    sidewalkDepth,
  } = exterior;
  const inset = size.OFFICE_SIDE_GARDEN_PARCEL_INSET;
  const [left, right] = [officeHalfWidth + inset, officeHalfWidth + sideGardenWidth - inset];
  const [x, width] = [(left + right) / 2, right - left];
  const garden = (id: string, from: number, to: number) => ({
    id,
    position: [x, 0, (from + to) / 2] as Triple,
    size: [width, to - from] as const,
  });
  const rear = garden("side-garden-rear", -roomDepth / 2, way);
  const front = garden("side-garden-front", way, roomDepth / 2);
  const plant = (
    id: string,
    asset: OfficeExteriorAssetId,
    px: number,
    pz: number,
    rotationY = 0,
    scale = 1,
  ): OfficeExteriorPlacement => ({ id, asset, position: [px, 0, pz], rotationY, scale });
  const top = -roomDepth / 2;
  // A seat in the green, level with the meeting room if there is room beside the way.
  const patioZ = max(top + 4.6, min(meetingCenterZ - 5.2, way - 3.4));
  const fence = sideRoadCenterX - roadWidth / 2 - sidewalkDepth - inset - size.OFFICE_SIDE_GARDEN_FENCE_INSET;
  const gate = size.TOWN_NAVIGATION_PUBLIC_WIDTH / 2 + 0.2;
  return [
    {
      ...rear,
      patio: { position: [x - 0.4, 0, patioZ], size: [3.6, 3], columns: 4, rows: 3 },
      diningSet: { position: [x - 0.4, 0, patioZ], chairAngles: [0.4, 0.4 + PI / 2, 0.4 + PI, 0.4 + 1.5 * PI] },
      toolShed: { position: [right - 1.4, 0, top + 1.3], size: GARDEN_TOOL_SHED_SIZE },
      wheelbarrow: { position: [right - 3.4, 0, top + 1.5] },
      vegetation: [
        plant("garden-maple", "nature-maple", left + 1.8, top + 1.9, 0.8, 0.9),
        plant("garden-bush-0", "nature-bush-flowers", right - 1.1, patioZ - 1.2, 0.4),
        plant("garden-flowers-0", "nature-flower-clump", left + 0.7, patioZ + 1.3, 2.6, 1.1),
      ],
      openGateLeaves: [-1, 1].map((side) => ({
        position: [fence - 0.5, way + side * (gate - 0.08)],
        rotationY: 0,
        length: 0.84,
      })),
    },
    {
      ...front,
      vegetation: [
        plant("garden-birch", "nature-birch", right - 1.5, roomDepth / 2 - 1.6, 0.3, 0.95),
        plant("garden-flowers-2", "nature-flower-clump", left + 1.8, roomDepth / 2 - 0.8, 2.1, 1.1),
        plant("garden-rock", "nature-rock", left + 3.1, roomDepth / 2 - 1.2, 1.2),
      ],
    },
  ];
}

export interface OfficeExteriorForecourt {
  lawn: OfficeExteriorGround;
  promenade: OfficeExteriorGround;
  roadEdge: OfficeExteriorGround;
  pavingSeamOffsets: [number, number];
}
/** A quiet lawn with one narrow way of stone; nothing else, so that the office holds the picture. */
export function officeExteriorForecourtLayout({
  officeHalfWidth,
  roomDepth,
  expansionDepth,
}: OfficeExteriorLayout): OfficeExteriorForecourt {
  const [entry, y, z, width] = [
    size.OFFICE_ENTRY_X,
    size.OFFICE_EXTERIOR_FORECOURT_SURFACE_Y,
    roomDepth / 2 + expansionDepth / 2,
    1.32,
  ];
  return {
    lawn: { position: [0, y, z], size: [2 * officeHalfWidth, expansionDepth] },
    promenade: { position: [entry, y, z], size: [width, expansionDepth] },
    roadEdge: { position: [entry, y, roomDepth / 2 + expansionDepth - 0.07], size: [width + 0.18, 0.14] },
    pavingSeamOffsets: [entry - 0.34 * width, entry + 0.34 * width],
  };
}

export function officeExteriorDistanceSquaredToSegment(
  x: number,
  z: number,
  from: readonly [number, number],
  to: readonly [number, number],
): number {
  const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
  const long = dx * dx + dz * dz;
  const share = long ? min(1, max(0, ((x - from[0]) * dx + (z - from[1]) * dz) / long)) : 0;
  return (x - from[0] - share * dx) ** 2 + (z - from[1] - share * dz) ** 2;
}
export function officeExteriorPointOverlapsObstacle(
  x: number,
  z: number,
  { position, size: own, rotationY }: ForecourtKeepouts["obstacles"][number],
): boolean {
  const local: FloorPoint = turnedOffset(x - position[0], z - position[1], -rotationY);
  return abs(local.x) < own[0] / 2 + 0.42 && abs(local.z) < own[1] / 2 + 0.42;
}

/** The same numbers on every computer, so that everybody's grass grows in the same places. */
function grassDraws(): () => number {
  let state = 1369792237;
  return () => {
    state = Math.imul(state ^ (state >>> 15), state | 1) >>> 0;
    state = (state ^ (state + Math.imul(state ^ (state >>> 7), state | 61))) >>> 0;
    return ((state ^ (state >>> 14)) >>> 0) / 4294967296;
  };
}

export function officeExteriorForecourtPlacements(
  exterior: OfficeExteriorLayout,
  { obstacles, corridors }: ForecourtKeepouts,
): OfficeExteriorPlacement[] {
  const { lawn, promenade } = officeExteriorForecourtLayout(exterior);
  const [[width, depth], margin] = [lawn.size, 0.32];
  const wanted = min(28, max(16, round(width * 0.9)));
  const clearance = promenade.size[0] / 2 + size.OFFICE_EXTERIOR_FORECOURT_GRASS_CLEARANCE_RADIUS;
  const draw = grassDraws();
  const placed: OfficeExteriorPlacement[] = [];
  for (let attempt = 0; attempt < 8 * wanted && placed.length < wanted; attempt++) {
    const x = lawn.position[0] - width / 2 + margin + draw() * max(0, width - 2 * margin);
    const z = lawn.position[2] - depth / 2 + margin + draw() * max(0, depth - 2 * margin);
    const isTaken =
      abs(x - promenade.position[0]) < clearance ||
      obstacles.some((obstacle) => officeExteriorPointOverlapsObstacle(x, z, obstacle)) ||
      corridors.some(
        ({ from, to, halfWidth }) => officeExteriorDistanceSquaredToSegment(x, z, from, to) < (halfWidth + 0.42) ** 2,
      ) ||
      placed.some(({ position }) => (position[0] - x) ** 2 + (position[2] - z) ** 2 < 0.34 ** 2);
    if (isTaken) continue;
    const [rotationY, scale, scaleXZ] = [draw() * 2 * PI, 0.7 + draw() * 0.24, 2.4 + draw() * 0.8];
    placed.push({
      id: `forecourt-grass-${placed.length}`,
      asset: "nature-grass-short",
      position: [x, size.OFFICE_EXTERIOR_FORECOURT_SURFACE_Y, z],
      rotationY,
      scale,
      scaleXZ,
    });
  }
  return placed;
}

/** One floor under the whole town, larger than anybody can look. */
export function officeExteriorTerrainLayout(exterior: OfficeExteriorLayout): OfficeExteriorRegion {
  const path = officeRoadOpenPathLayout(exterior);
  const skirt = exterior.roadWidth / 2 + exterior.sidewalkDepth;
  const { lawn } = officeExteriorRearNeighbourhoodLayout(exterior);
  const lot = officeExteriorFrontCommercialLot(exterior);
  const campus = officeExteriorRearSchoolCampusPlacement(exterior).position;
  const [campusWidth, campusDepth] = SCHOOL_BASKETBALL_CAMPUS_FOOTPRINT;
  const [restroomX] = officeDetachedRestroomCenter(exterior);
  const left = min(
    path.leftEndX + size.OFFICE_EXTERIOR_ROAD_EXIT_OVERSCAN,
    lawn.position[0] - lawn.size[0] / 2 - 1,
    campus[0] - campusWidth / 2 - 1,
  );
  const right = max(
    path.rightX + skirt + 7.6,
    restroomX + size.OFFICE_RESTROOM_WIDTH / 2 + size.OFFICE_EXTERIOR_TERRAIN_MARGIN,
  );
  const rear = min(lawn.position[2] - lawn.size[1] / 2 - 1, campus[2] - campusDepth / 2 - 1);
  const front = max(path.frontZ + skirt + 0.45, lot.position[2] + lot.size[1] / 2 + 0.55);
  return { position: [(left + right) / 2, (rear + front) / 2], size: [right - left, front - rear] };
}

export interface OfficeForecourtFenceSegment {
  id: string;
  position: Triple;
  length: number;
}
export function officeForecourtFenceSegments(layout: OfficeRoomLayout): OfficeForecourtFenceSegment[] {
  const { roadEdgeInset, outerInset, gateWidth } = size.OFFICE_FORECOURT_FENCE;
  const z = layout.roomDepth / 2 + officeExteriorLayout(layout).expansionDepth - roadEdgeInset;
  const end = layout.roomWidth / 2 - outerInset;
  const span = (id: string, from: number, to: number): OfficeForecourtFenceSegment => ({
    id,
    position: [(from + to) / 2, 0, z],
    length: max(0, to - from),
  });
  return [
    span("forecourt-fence-left", -end, size.OFFICE_ENTRY_X - gateWidth / 2),
    span("forecourt-fence-right", size.OFFICE_ENTRY_X + gateWidth / 2, end),
  ].filter(({ length }) => length > 0.4);
}

/** Young trees in the lawn before the office, behind its fence. */
export function officeExteriorTreePlanterPlacements(
  exterior: OfficeExteriorLayout,
): { position: Triple; rotationY: number }[] {
  const far = exterior.officeHalfWidth * 0.62;
  return [-far, far].map((x) => ({
    position: [x, -0.05, exterior.sidewalkCenterZ - exterior.sidewalkDepth / 2 - 1.5],
    rotationY: 0,
  }));
}
