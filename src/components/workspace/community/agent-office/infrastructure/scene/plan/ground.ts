import {
  OFFICE_RESTROOM_CROSSWALK_DEPTH,
  OFFICE_RESTROOM_DEPTH,
  OFFICE_RESTROOM_ENTRY_X_OFFSET,
} from "../../../domain/dimensions.ts";
import { turnedOffset, type Triple, type TownWorldArea } from "../../../domain/geometry.ts";
import {
  officeExteriorForecourtLayout,
  officeExteriorFrontCommercialLot,
  officeExteriorTerrainLayout,
} from "../../../domain/parcels.ts";
import { officeExteriorLayout, type OfficeRoomLayout } from "../../../domain/room-layout.ts";
import { stableUnit } from "../../../domain/stable-unit.ts";
import {
  officeFloorZoneOfRug,
  officeRugSurfaceStyle,
  townImmutableRoad,
  townImmutableRoadAreas,
  type TownImmutableRoad,
} from "../../../domain/surfaces.ts";
import type { TownSpatialProjection } from "../../../application/projection.ts";
import type { SolidBuilder } from "./solids.ts";

// What one walks and drives on, from the town's lawn up to the office's rugs, as one mesh of coloured pieces.

const colours = {
  lawn: "#9CB084",
  pavement: "#BFBCB0",
  seam: "#A5A296",
  road: "#94A0A2",
  line: "#F4F2EA",
  floor: "#E1C9A0",
  lot: "#B5B3A8",
};
const area = (centerX: number, centerZ: number, width: number, depth: number, rotationY = 0): TownWorldArea => ({
  centerX,
  centerZ,
  width,
  depth,
  rotationY,
});

/** Strips and boards differ a little, as real ones do. */
function boards(
  builder: SolidBuilder,
  whole: TownWorldArea,
  y: number,
  colour: string,
  board: readonly [number, number],
  by: number,
): void {
  const [long, wide] = board;
  const rows = Math.ceil(whole.depth / wide);
  for (let row = 0; row < rows; row++) {
    const top = -whole.depth / 2 + row * wide;
    const bottom = Math.min(whole.depth / 2, top + wide);
    // Joints never meet in two neighbouring rows.
    let left = -whole.width / 2 - (((row * 7) % 5) / 5) * long;
    for (let index = 0; left < whole.width / 2; index++, left += long) {
      const from = Math.max(-whole.width / 2, left);
      const to = Math.min(whole.width / 2, left + long);
      if (to <= from) continue;
      const shade = 1 + (stableUnit(`${row}:${index}`) - 0.5) * by;
      const middle = turnedOffset((from + to) / 2, (top + bottom) / 2, whole.rotationY);
      builder.flat(
        area(whole.centerX + middle.x, whole.centerZ + middle.z, to - from, bottom - top, whole.rotationY),
        y,
        colour,
        shade,
      );
    }
  }
}

/** Tiles that are laid a quarter turn to their neighbours, so that the light catches every other one. */
function carpet(builder: SolidBuilder, whole: TownWorldArea, y: number, colour: string): void {
  const [across, along] = [whole.width, whole.depth].map((length) => Math.max(1, Math.round(length / CARPET_TILE)));
  const [wide, deep] = [whole.width / across!, whole.depth / along!];
  for (let tile = 0; tile < across! * along!; tile++) {
    const [column, row] = [tile % across!, Math.floor(tile / across!)];
    const { x, z } = turnedOffset(
      (column + 0.5) * wide - whole.width / 2,
      (row + 0.5) * deep - whole.depth / 2,
      whole.rotationY,
    );
    const shade = (column + row) % 2 ? 0.94 : 0.985;
    builder.flat(area(whole.centerX + x, whole.centerZ + z, wide, deep, whole.rotationY), y, colour, shade);
  }
}
const CARPET_TILE = 0.75;

export function planRug(builder: SolidBuilder, rug: TownSpatialProjection["rugs"][number], y = 0.018): void {
  const { styleId, position, rotationY, width, depth } = rug;
  const { color } = officeRugSurfaceStyle(styleId, false);
  const zone = officeFloorZoneOfRug(styleId);
  const place = area(position.x, position.z, width, depth, rotationY);
  if (zone === "gym" || zone === "restroom") boards(builder, place, y, color, [0.9, 0.9], 0.05);
  else carpet(builder, place, y, color);
}

/** The straight pieces, and between them bends without gaps. */
function street(builder: SolidBuilder, road: TownImmutableRoad, y: number, colour: string): void {
  for (const piece of townImmutableRoadAreas(road).slice(0, 3)) builder.flat(piece, y, colour);
  const { tangentX, rearZ, frontZ, radius, width } = road;
  const [inner, outer, parts] = [Math.max(0, radius - width / 2), radius + width / 2, 24];
  for (const [middle, start] of [
    [rearZ + radius, -Math.PI / 2],
    [frontZ - radius, 0],
  ] as const)
    for (let part = 0; part < parts; part++) {
      const at = (far: number, index: number): Triple => {
        const angle = start + ((part + index) / parts) * (Math.PI / 2);
        return [tangentX + far * Math.cos(angle), y, middle + far * Math.sin(angle)];
      };
      builder.face([at(inner, 0), at(inner, 1), at(outer, 1), at(outer, 0)], [0, 1, 0], colour);
    }
}

/** So far lawn and streets go on behind the town: nobody ever sees their end, however narrow and high the window. */
const BEYOND = 600;

/** Mown in stripes, under the whole town. */
export function planLawn(builder: SolidBuilder, room: OfficeRoomLayout): void {
  const terrain = officeExteriorTerrainLayout(officeExteriorLayout(room));
  const [width, depth] = terrain.size.map((length) => length + 2 * BEYOND) as [number, number];
  boards(
    builder,
    area(terrain.position[0], terrain.position[1], width, depth),
    -0.05,
    colours.lawn,
    [width, 2.4],
    0.07,
  );
}

/** Boards around the middle of the town. */
export function planFloor(builder: SolidBuilder, width: number, depth: number): void {
  // Nothing shines through between two boards.
  builder.flat(area(0, 0, width, depth), 0.004, colours.floor);
  boards(builder, area(0, 0, width, depth), 0.012, colours.floor, [2.1, 0.3], 0.06);
}

export function planGround(builder: SolidBuilder, room: OfficeRoomLayout): void {
  const exterior = officeExteriorLayout(room);
  const road = townImmutableRoad(room);
  const pavement = { ...road, leftEndX: road.leftEndX - BEYOND, width: road.width + 2 * exterior.sidewalkDepth };
  street(builder, pavement, -0.02, colours.pavement);
  const seams = Math.floor((road.tangentX - road.leftEndX) / 2);
  for (const z of [road.frontZ, road.rearZ])
    for (let index = 0; index < seams; index++)
      builder.flat(
        area(road.tangentX - 2 * index, z, 0.04, road.width + 2 * exterior.sidewalkDepth),
        -0.016,
        colours.seam,
      );
  // Below the pieces that have kerbs and lines, and beyond them.
  street(builder, { ...road, leftEndX: road.leftEndX - BEYOND }, -0.0155, colours.road);

  const { promenade } = officeExteriorForecourtLayout(exterior);
  boards(
    builder,
    area(promenade.position[0], promenade.position[2], 2.6, promenade.size[1]),
    0,
    colours.pavement,
    [1.3, 1.3],
    0.05,
  );
  const lot = officeExteriorFrontCommercialLot(exterior);
  builder.flat(area(lot.position[0], lot.position[2], ...lot.size), -0.03, colours.lot);
  // From the side door across the street to the door of the restroom.
  const from = room.roomWidth / 2;
  const [kerb, door] = [
    exterior.sideRoadCenterX + exterior.roadWidth / 2,
    room.restroomCenterX + OFFICE_RESTROOM_ENTRY_X_OFFSET,
  ];
  const way = exterior.sideDoorCenterZ;
  builder.flat(
    area(
      (from + exterior.sideRoadCenterX - exterior.roadWidth / 2) / 2,
      way,
      exterior.sideRoadCenterX - exterior.roadWidth / 2 - from,
      1.6,
    ),
    -0.012,
    colours.pavement,
  );
  builder.flat(area((kerb + door + 0.6) / 2, way, door + 0.6 - kerb, 1.6), -0.012, colours.pavement);
  const [front, edge] = [room.restroomCenterZ + OFFICE_RESTROOM_DEPTH / 2, way - 0.8];
  builder.flat(area(door, (front + edge) / 2, 1.2, edge - front), -0.012, colours.pavement);
  for (let index = 0; index < 7; index++)
    builder.flat(
      area(
        exterior.sideRoadCenterX - exterior.roadWidth / 2 + 0.5 + (index * (exterior.roadWidth - 1)) / 6,
        way,
        0.42,
        OFFICE_RESTROOM_CROSSWALK_DEPTH,
      ),
      0.006,
      colours.line,
    );

  planFloor(builder, room.roomWidth, room.roomDepth);
  builder.flat(area(room.restroomCenterX, room.restroomCenterZ, 5.2, 5), 0.008, "#DCE6E5");
}
