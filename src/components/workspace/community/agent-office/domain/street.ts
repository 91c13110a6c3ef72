import * as size from "./dimensions.ts";
import { headingOf, type Triple } from "./geometry.ts";
import type { OfficeExteriorLayout } from "./room-layout.ts";

/** The street runs behind the office, around its east side and past the entrance; both ends leave the picture in the west. */
export interface OfficeRoadOpenPath {
  rightX: number;
  frontZ: number;
  rearZ: number;
  frontEndZ: number;
  rearEndZ: number;
  radius: number;
  tangentX: number;
  leftEndX: number;
  rearHorizontalLength: number;
  frontHorizontalLength: number;
  horizontalLength: number;
  verticalLength: number;
  horizontalSurfaceLength: number;
  verticalSurfaceLength: number;
  curveLength: number;
  totalLength: number;
}
export interface OfficeRoadTile {
  id: string;
  position: Triple;
  rotationY: number;
  scale: Triple;
}
export interface OfficeRoadCorner {
  id: string;
  position: Triple;
  rotationY: number;
  thetaStart: number;
  centerRadius: number;
  innerRadius: number;
  outerRadius: number;
}
export interface OfficeStreetLightPlacement {
  id: string;
  position: [x: number, z: number];
  rotationY: number;
}

export const OFFICE_EXTERIOR_ROAD_ASSET_PATH = "models/agent-office/exterior/city-road-2lane.glb";
export const OFFICE_EXTERIOR_ROAD_CURVE_ASSET_PATH = "models/agent-office/exterior/city-road-curve-2lane.glb";

const { abs, ceil, cos, floor, max, min, PI, sin } = Math;

const paths = new WeakMap<OfficeExteriorLayout, OfficeRoadOpenPath>();
/** Each car asks for it in each frame. */
export function officeRoadOpenPathLayout(exterior: OfficeExteriorLayout): OfficeRoadOpenPath {
  const known = paths.get(exterior);
  if (known) return known;
  const path = pathAround(exterior);
  paths.set(exterior, path);
  return path;
}
function pathAround({
  sideRoadCenterX,
  roadCenterZ,
  rearRoadCenterZ,
  roadWidth,
}: OfficeExteriorLayout): OfficeRoadOpenPath {
  const radius = max(0.4, min(roadWidth, max(0.4, abs(roadCenterZ - rearRoadCenterZ) / 2 - 0.2)));
  const tangentX = sideRoadCenterX - radius;
  const leftEndX = -sideRoadCenterX - size.OFFICE_ROAD_OPEN_END_EXTENSION;
  const horizontalLength = max(0.2, tangentX - leftEndX);
  const verticalLength = max(0.2, roadCenterZ - rearRoadCenterZ - 2 * radius);
  const curveLength = (PI * radius) / 2;
  return {
    rightX: sideRoadCenterX,
    frontZ: roadCenterZ,
    rearZ: rearRoadCenterZ,
    frontEndZ: roadCenterZ,
    rearEndZ: rearRoadCenterZ,
    radius,
    tangentX,
    leftEndX,
    rearHorizontalLength: horizontalLength,
    frontHorizontalLength: horizontalLength,
    horizontalLength,
    verticalLength,
    horizontalSurfaceLength: horizontalLength,
    verticalSurfaceLength: verticalLength,
    curveLength,
    totalLength: 2 * horizontalLength + verticalLength + 2 * curveLength,
  };
}

/** A place on the route, `distance` metres from where it begins behind the office, and which way the route goes there. */
function placeOnRoute(path: OfficeRoadOpenPath, distance: number) {
  const { leftEndX, tangentX, rightX, rearZ, frontZ, radius, horizontalLength, verticalLength, curveLength } = path;
  const [firstCorner, side] = [horizontalLength, horizontalLength + curveLength];
  const [secondCorner, front] = [side + verticalLength, side + verticalLength + curveLength];
  const corner = (angle: number, middleZ: number) => ({
    x: tangentX + radius * cos(angle),
    z: middleZ + radius * sin(angle),
    tangent: [-sin(angle), cos(angle)] as const,
  });
  if (distance <= firstCorner) return { x: leftEndX + distance, z: rearZ, tangent: [1, 0] as const };
  if (distance <= side) return corner(-PI / 2 + (distance - firstCorner) / radius, rearZ + radius);
  if (distance <= secondCorner) return { x: rightX, z: rearZ + radius + (distance - side), tangent: [0, 1] as const };
  if (distance <= front) return corner((distance - secondCorner) / radius, frontZ - radius);
  return { x: tangentX - (distance - front), z: frontZ, tangent: [-1, 0] as const };
}

/** Where a car is, and which way it looks, after driving for a while. Both directions share the route, each on its own side. */
export function officeRoadLoopFrame(
  exterior: OfficeExteriorLayout,
  phase: number,
  elapsedSeconds: number,
  speed: number,
  direction: number,
  laneOffset = 0,
): { x: number; z: number; rotationY: number; progress: number } {
  const path = officeRoadOpenPathLayout(exterior);
  const travelled = phase + (max(0, elapsedSeconds) * max(0, speed)) / path.totalLength;
  // A tiny negative number plus one is one.
  const progress = (travelled - floor(travelled)) % 1;
  const way = direction > 0 ? 1 : -1;
  const { x, z, tangent } = placeOnRoute(
    path,
    ((way > 0 ? progress : 1 - progress) * path.totalLength) % path.totalLength,
  );
  const aside = -way * laneOffset;
  return {
    x: x - aside * tangent[1],
    z: z + aside * tangent[0],
    rotationY: headingOf(tangent[0] * way, tangent[1] * way),
    progress,
  };
}

/** The straight model is 6 m long and 6 m wide. */
const tileScale = (length: number, width: number): Triple => [length / 6, 1, width / 6];

export function officeExteriorRoadTiles(roadLength: number, roadWidth: number, roadCenterZ: number): OfficeRoadTile[] {
  const tiled = max(roadWidth, roadLength);
  const count = max(1, ceil(tiled / roadWidth));
  const length = tiled / count;
  return Array.from({ length: count }, (_, index) => ({
    id: `road-${roadCenterZ}-${index}`,
    position: [-tiled / 2 + length / 2 + index * length, size.OFFICE_ROAD_SURFACE_Y, roadCenterZ],
    rotationY: 0,
    scale: tileScale(length, roadWidth),
  }));
}

const straightMiddle = ({ leftEndX, tangentX }: OfficeRoadOpenPath) => (leftEndX + tangentX) / 2;

export function officeExteriorRoadNetworkTiles(exterior: OfficeExteriorLayout): OfficeRoadTile[] {
  const path = officeRoadOpenPathLayout(exterior);
  const width = exterior.roadWidth;
  const middle = straightMiddle(path);
  const along = (name: string, length: number, z: number) =>
    officeExteriorRoadTiles(length, width, z).map((tile): OfficeRoadTile => {
      const [x, y, own] = tile.position;
      return { ...tile, id: `horizontal-${name}-${tile.id}`, position: [x + middle, y, own] };
    });
  const count = max(1, ceil(path.verticalLength / width));
  const length = path.verticalLength / count;
  const first = (path.rearZ + path.frontZ) / 2 - path.verticalLength / 2 + length / 2;
  return [
    ...along("front", path.frontHorizontalLength, path.frontZ),
    ...along("rear", path.rearHorizontalLength, path.rearZ),
    ...Array.from({ length: count }, (_, index): OfficeRoadTile => ({
      id: `vertical-east-${index}`,
      position: [path.rightX, size.OFFICE_ROAD_SURFACE_Y, first + index * length],
      rotationY: PI / 2,
      scale: tileScale(length, width),
    })),
  ];
}

export function officeExteriorRoadCorners(exterior: OfficeExteriorLayout): OfficeRoadCorner[] {
  const { tangentX, rearZ, frontZ, radius } = officeRoadOpenPathLayout(exterior);
  const radii = {
    centerRadius: radius,
    innerRadius: max(0.2, radius - exterior.roadWidth / 2),
    outerRadius: radius + exterior.roadWidth / 2,
  };
  const y = size.OFFICE_ROAD_SURFACE_Y;
  return [
    {
      id: "road-corner-rear-east",
      position: [tangentX, y, rearZ + radius],
      rotationY: PI / 2,
      thetaStart: -PI / 2,
      ...radii,
    },
    { id: "road-corner-front-east", position: [tangentX, y, frontZ - radius], rotationY: 0, thetaStart: 0, ...radii },
  ];
}

export function officeExteriorStreetLightPlacements(exterior: OfficeExteriorLayout): OfficeStreetLightPlacement[] {
  const path = officeRoadOpenPathLayout(exterior);
  const left = -exterior.roadLength / 2 + 2.8;
  const span = max(1, path.tangentX - 2.2 - left);
  const besideRoad = path.rightX - exterior.roadWidth / 2 - exterior.sidewalkDepth / 2;
  const lamp = (id: string, x: number, z: number, rotationY: number): OfficeStreetLightPlacement => ({
    id,
    position: [x, z],
    rotationY,
  });
  return [
    ...[0.28, 0.72].map((share, index) =>
      lamp(`front-${index}`, left + share * span, exterior.sidewalkCenterZ, PI / 2),
    ),
    ...[-0.27, 0.27].map((share, index) =>
      lamp(`east-${index}`, besideRoad, (path.rearZ + path.frontZ) / 2 + share * path.verticalLength, PI),
    ),
    ...[-0.26, 0.26].map((share, index) =>
      lamp(
        `rear-${index}`,
        straightMiddle(path) + share * path.rearHorizontalLength,
        exterior.rearFarSidewalkCenterZ,
        -PI / 2,
      ),
    ),
  ];
}
