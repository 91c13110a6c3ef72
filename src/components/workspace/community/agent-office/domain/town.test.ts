import { expect, test } from "vitest";
import {
  agentOfficeCatalogThumbnailPath,
  resolveOfficeFurnitureModelKey,
  TOWN_FURNITURE_CATALOG,
  registerTownOfficeModules,
} from "../modules/registry.ts";
import { instantiateTownOfficeObjectItem, TOWN_OFFICE_CATALOG_ITEMS } from "../modules/catalog-items.ts";
import { BILLIARDS_TABLE_OFFICE_MODULE } from "../modules/indoor-modules.ts";
import { createTownFurnitureCatalog } from "../modules/furniture.ts";
import { OFFICE_WALL_HEIGHT } from "./dimensions.ts";
import {
  townLocalPositionToWorld,
  townWorldAreasOverlap,
  townWorldPositionToLocal,
  type TownWorldArea,
} from "./geometry.ts";
import {
  officeCameraFitZoom,
  officeExteriorLayout,
  officeMeetingCenterZs,
  officeMeetingSeatPosition,
  officeRoomLayout,
} from "./room-layout.ts";
import { officeRoadLoopFrame, officeRoadOpenPathLayout } from "./street.ts";
import { officeRugSurfaceStyle, townImmutableRoad, townImmutableRoadAreas } from "./surfaces.ts";
import { officeEnvelopeWallSegments, officeWallLocalSegments, type OfficeWallOpening } from "./walls.ts";

const rounded = (value: number) => Math.round(value * 100) / 100;

test("rooms have the sizes that their desks ask for", () => {
  const rows = (count: number) => officeRoomLayout(count * 3);
  expect([1, 2].map((count) => [rows(count).roomWidth, rows(count).roomDepth])).toEqual([
    [25.6, 15],
    [25.6, 15.4],
  ]);
  const centres = [49, 100].map((stations) => officeMeetingCenterZs(officeRoomLayout(stations)).map(rounded));
  expect(centres).toEqual([
    [-5.7, 0, 5.7],
    [-10.5, -3.5, 3.5, 10.5],
  ]);
  expect(officeMeetingSeatPosition(20, officeRoomLayout(16)).map(rounded)).toEqual([9.85, 0.02, 1.85]);
  expect(rounded(officeCameraFitZoom(officeRoomLayout(6), 1600, 900))).toBe(36.74);
});

test("places keep their sense when they turn, shrink or are mirrored", () => {
  const at = (rotationY: number, scale?: { x?: number; y?: number; z?: number }) => ({
    position: { x: 3, y: 1, z: -2 },
    rotationY,
    scale,
  });
  const turned = townLocalPositionToWorld({ x: 1, y: 0, z: 0 }, at(Math.PI / 2));
  expect([turned.x, turned.z].map(rounded)).toEqual([3, -3]);
  for (const transform of [at(0.7), at(-2.1, { x: -2, z: 0.5 }), at(1, { y: Number.NaN })]) {
    const there = townWorldPositionToLocal(townLocalPositionToWorld({ x: 0.4, y: 2, z: -1.3 }, transform), transform);
    expect([there.x, there.y, there.z].map(rounded)).toEqual([0.4, 2, -1.3]);
  }
  const square = (x: number, rotationY = 0, width = 2, depth = 2): TownWorldArea => ({
    centerX: x,
    centerZ: 0,
    width,
    depth,
    rotationY,
  });
  expect(
    [square(2), square(1.9), square(1.4, Math.PI / 2, 3, 1), square(1.6, Math.PI / 2, 3, 1)].map((other) =>
      townWorldAreasOverlap(square(0), other),
    ),
  ).toEqual([false, true, true, false]);
});

test("a wall's pieces and its openings together are the wall, whatever the openings do", () => {
  const opening = (centerAlong: number, centerY: number, width: number, height: number): OfficeWallOpening => ({
    id: `${centerAlong}`,
    centerAlong,
    centerY,
    width,
    height,
  });
  const cases = [
    [],
    [opening(0, 1.6, 2, 1)],
    // Touching, overlapping, one above the other, over the end, and outside.
    [opening(-1, 1, 2, 2), opening(1, 1, 2, 2)],
    [opening(-1, 1, 2.4, 2), opening(0.4, 1.5, 2.4, 2)],
    [opening(0, 0.5, 2, 1), opening(0.5, 2.5, 2, 0.8)],
    [opening(5, 1, 3, 2), opening(-9, 1, 2, 2)],
  ];
  for (const openings of cases) {
    const pieces = officeWallLocalSegments("back", 10, openings);
    // Every point of a fine raster lies in exactly one piece, or in an opening.
    const wrong = Array.from(
      { length: 200 * 64 },
      (_, index) => [(index % 200) * 0.05 - 4.975, Math.floor(index / 200) * 0.05 + 0.025] as const,
    ).filter(([x, y]) => {
      const isInside = (centre: number, size: number, value: number) => Math.abs(value - centre) < size / 2;
      const solid = pieces.filter(
        (piece) => isInside(piece.centerAlong, piece.length, x) && isInside(piece.centerY, piece.height, y),
      ).length;
      const isOpen = openings.some(
        (one) => isInside(one.centerAlong, one.width, x) && isInside(one.centerY, one.height, y),
      );
      return y < OFFICE_WALL_HEIGHT && solid !== (isOpen ? 0 : 1);
    });
    expect(wrong).toEqual([]);
  }
  expect(
    officeEnvelopeWallSegments(officeRoomLayout(6)).every(({ size }) => size.every((length) => length > 0.001)),
  ).toBe(true);
});

test.each([6, 120])(
  "a car drives smoothly along the whole street beside an office of %i, on the asphalt",
  (stations) => {
    const room = officeRoomLayout(stations);
    const exterior = officeExteriorLayout(room);
    const { totalLength, radius } = officeRoadOpenPathLayout(exterior);
    const road = townImmutableRoadAreas(townImmutableRoad(room));
    for (const [direction, lane] of [
      [1, 0],
      [-1, 0],
      [1, -1.5],
      [-1, -1.5],
    ] as const) {
      const steps = Math.floor(totalLength / 0.1) - 1;
      const frames = Array.from({ length: steps }, (_, step) =>
        officeRoadLoopFrame(exterior, 0, 0.001 + step * 0.1, 1, direction, lane),
      );
      const jumps = frames.slice(1).filter((frame, index) => {
        const before = frames[index]!;
        const turned = Math.abs(
          Math.atan2(Math.sin(frame.rotationY - before.rotationY), Math.cos(frame.rotationY - before.rotationY)),
        );
        return (
          Math.hypot(frame.x - before.x, frame.z - before.z) > 0.1 * (1 + Math.abs(lane) / radius) + 1e-6 ||
          turned > 0.1 / radius + 1e-6
        );
      });
      const off = frames.filter(
        ({ x, z }) =>
          !road.some((band) =>
            townWorldAreasOverlap(band, { centerX: x, centerZ: z, width: 0.02, depth: 0.02, rotationY: 0 }),
          ),
      );
      expect([jumps.length, off.length]).toEqual([0, 0]);
    }
  },
);

test("each piece of the catalogue can be placed, and has a picture and something to draw", () => {
  const wrong = TOWN_OFFICE_CATALOG_ITEMS.filter((item) => {
    if (!agentOfficeCatalogThumbnailPath(item.id)) return true;
    if (item.kind === "rug") return false;
    const placed = instantiateTownOfficeObjectItem(item, { x: 1, y: 0, z: 2 }, Math.PI / 2);
    const definitions = placed.map(({ definitionId }) => TOWN_FURNITURE_CATALOG.get(definitionId));
    return (
      placed.filter(({ groupRoot }) => groupRoot).length !== 1 ||
      definitions.some((one) => !one || !(resolveOfficeFurnitureModelKey(one.visual) ?? one.visual?.legacyKind))
    );
  });
  expect(wrong.map(({ id }) => id)).toEqual([]);
  // As their pictures are painted.
  const rugs = ["rug-warm", "rug-green", "rug-blue", "rug-neutral"];
  expect(rugs.map((id) => officeRugSurfaceStyle(id, false).color)).toEqual([
    "#DFA48E",
    "#5C7F5F",
    "#418696",
    "#DBD0BC",
  ]);
});

test("built-in data that is wrong stops the office from loading", () => {
  const [table] = BILLIARDS_TABLE_OFFICE_MODULE.furnitureDefinitions;
  expect(() => createTownFurnitureCatalog([table!, table!])).toThrow("duplicate definition id");
  expect(() =>
    createTownFurnitureCatalog([{ ...table!, physicalFootprint: { width: 0, depth: 1, offsetX: 0, offsetZ: 0 } }]),
  ).toThrow("physicalFootprint.width must be finite and greater than zero");
  const stranger = { id: "x", definitionId: "catalog:sink", position: { x: 0, y: 0, z: 0 }, rotationY: 0 };
  const registry = registerTownOfficeModules([
    { ...BILLIARDS_TABLE_OFFICE_MODULE, defaultLayoutObjects: () => [stranger] },
  ]);
  expect(() =>
    registry.defaultLayoutObjects({ bounds: { minX: 0, maxX: 1, minZ: 0, maxZ: 1 }, stationCount: 6 }),
  ).toThrow(
    'Office module "morvane.office.billiards-table.v1" default object "x" references unowned definition "catalog:sink"',
  );
});
