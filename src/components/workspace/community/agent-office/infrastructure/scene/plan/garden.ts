import type { Triple } from "../../../domain/geometry.ts";
import {
  officeExteriorRearNeighbourhoodLayout,
  officeExteriorSideGardens,
  officeExteriorTreePlanterPlacements,
} from "../../../domain/parcels.ts";
import { officeExteriorLayout, type OfficeRoomLayout } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import {
  EXTERIOR_BUILDING_DEFAULT_PLACEMENT_ID_BY_ASSET,
  GARDEN_DEFAULT_STATIC_PLACEMENT_IDS,
} from "../../../modules/outdoor-modules.ts";
import type { Solid, SolidBuilder } from "./solids.ts";

// The seat in the green: paving, a round table with its chairs, and an umbrella over all of them.

const wood = "#D9AE74";
const slate = "#4B5960";
const seam = 0.026;
const PANELS = 8;
const [UMBRELLA_RADIUS, UMBRELLA_EDGE_Y, UMBRELLA_HUB_Y] = [1.5, -0.16, 0.3];
const { cos, PI, sin } = Math;

const box = (at: Triple, size: Triple, colour: string): Solid => ({ at, size, colour });
const rod = (at: Triple, size: Triple, colour: string): Solid => ({ at, size, colour, round: "y" });
const table: readonly Solid[] = [
  rod([0, 0.72, 0], [1.15, 0.05, 1.15], wood),
  rod([0, 0.36, 0], [0.09, 0.7, 0.09], slate),
  rod([0, 0.03, 0], [0.6, 0.06, 0.6], slate),
  rod([0, 1.5, 0], [0.05, 1.6, 0.05], "#F1EFE8"),
];
/** It looks along −z, where the table is. */
const chair: readonly Solid[] = [
  box([0, 0.44, 0], [0.44, 0.05, 0.44], "#8FAE9E"),
  box([0, 0.72, 0.2], [0.44, 0.3, 0.04], "#8FAE9E"),
  ...[-1, 1].flatMap((x) => [-1, 1].map((z) => box([x * 0.18, 0.21, z * 0.18], [0.04, 0.42, 0.04], slate))),
];

function umbrella(builder: SolidBuilder, [x, y, z]: Triple): void {
  const at = (radius: number, up: number, panel: number): Triple => {
    const angle = (panel / PANELS) * 2 * PI;
    return [x + sin(angle) * radius, y + up, z + cos(angle) * radius];
  };
  for (let panel = 0; panel < PANELS; panel++) {
    const colour = panel % 2 ? "#F4F2EA" : "#418696";
    const angle = ((panel + 0.5) / PANELS) * 2 * PI;
    const normal = (up: number): Triple => [sin(angle) * (1 - up), up, cos(angle) * (1 - up)];
    const rings = [
      [0.001, UMBRELLA_HUB_Y],
      [0.62, 0.12],
      [UMBRELLA_RADIUS, UMBRELLA_EDGE_Y],
      [UMBRELLA_RADIUS - 0.01, UMBRELLA_EDGE_Y - 0.12],
    ] as const;
    for (const [index, [radius, up]] of rings.slice(1).entries()) {
      const [inner, high] = rings[index]!;
      const corners = [
        at(inner, high, panel),
        at(radius, up, panel),
        at(radius, up, panel + 1),
        at(inner, high, panel + 1),
      ];
      builder.face(corners, normal(index === 2 ? 0.2 : 0.85), colour);
    }
  }
}

const furnished: readonly string[] = Object.values(EXTERIOR_BUILDING_DEFAULT_PLACEMENT_ID_BY_ASSET);
/** What grows and stands there without being anybody's furniture. */
export function scenery(room: OfficeRoomLayout): OfficeSpatialObject[] {
  const exterior = officeExteriorLayout(room);
  const rocks = officeExteriorSideGardens(exterior, room.meetingCenterZ)
    .flatMap(({ vegetation }) => vegetation)
    .filter(({ id }) => GARDEN_DEFAULT_STATIC_PLACEMENT_IDS.includes(id));
  const houses = officeExteriorRearNeighbourhoodLayout(exterior).houses.filter(({ id }) => !furnished.includes(id));
  const trees = officeExteriorTreePlanterPlacements(exterior).map(({ position, rotationY }, index) => ({
    id: `planter-tree-${index}`,
    asset: "nature-maple" as const,
    position,
    rotationY,
    scale: 0.7,
  }));
  return [...rocks, ...houses, ...trees].map(({ id, asset, position, rotationY, scale }) => ({
    id,
    kind: asset,
    model: asset,
    zone: "exterior",
    footprint: null,
    position,
    rotationY,
    scale: [scale, scale, scale] as const,
  }));
}

/** A low kerb with soil in it, around each young tree. */
const planter: readonly Solid[] = [
  { ...rod([0, 0.025, 0], [2, 0.16, 2], "#C7A894"), taper: 0.92 },
  rod([0, 0.101, 0], [1.56, 0.025, 1.56], "#625445"),
];

export function planGarden(ground: SolidBuilder, drawn: SolidBuilder, room: OfficeRoomLayout): void {
  for (const { position, rotationY } of officeExteriorTreePlanterPlacements(officeExteriorLayout(room)))
    drawn.add(planter, { x: position[0], y: position[1], z: position[2] }, rotationY);
  for (const { patio, diningSet } of officeExteriorSideGardens(officeExteriorLayout(room), room.meetingCenterZ)) {
    if (patio) {
      const { position, size, columns, rows } = patio;
      const [wide, deep] = [size[0] / columns, size[1] / rows];
      const slab = (centerX: number, centerZ: number, width: number, depth: number) => ({
        centerX,
        centerZ,
        width,
        depth,
        rotationY: 0,
      });
      ground.flat(slab(position[0], position[2], ...size), -0.024, "#BDB9AB");
      for (let cell = 0; cell < columns * rows; cell++) {
        const [column, row] = [cell % columns, Math.floor(cell / columns)];
        const [x, z] = [
          position[0] - size[0] / 2 + wide * (column + 0.5),
          position[2] - size[1] / 2 + deep * (row + 0.5),
        ];
        ground.flat(slab(x, z, wide - seam, deep - seam), -0.018, "#D8D3C4", 1 + ((cell * 7) % 5) * 0.012 - 0.024);
      }
    }
    if (!diningSet) continue;
    const [x, , z] = diningSet.position;
    drawn.add(table, { x, y: -0.02, z });
    for (const angle of diningSet.chairAngles)
      drawn.add(chair, { x: x + sin(angle) * 0.95, y: -0.02, z: z + cos(angle) * 0.95 }, angle);
    umbrella(drawn, [x, 2.2, z]);
  }
}
