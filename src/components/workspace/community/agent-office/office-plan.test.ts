import { createHash } from "node:crypto";
import { init, NavMeshQuery } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import { beforeAll, expect, test } from "vitest";
import {
  OFFICE_FURNITURE_CATALOG,
  townDefaultLayoutV1,
  townDefaultLayoutV2,
  townDefaultLayoutV2Room,
} from "./application/default-layouts.ts";
import { projectTownLayout } from "./application/projection.ts";
import { obstructedObjects } from "./application/reachability.ts";
import { OFFICE_ENTRY_X } from "./domain/dimensions.ts";
import type { TownWorldArea } from "./domain/geometry.ts";
import type { TownLayout } from "./domain/layout-record.ts";
import { officeRoomLayout, officeRoomLayoutWithDimensions, type OfficeRoomLayout } from "./domain/room-layout.ts";
import { townLayoutFromOfficeRoomLayout } from "./application/default-layouts.ts";
import { corridorArea, townNavigationCorridors, townNavigationObstacles } from "./navigation/obstacles.ts";
import { navigationCells, walkableGrounds, walkableTriangles } from "./navigation/walkable.ts";

beforeAll(async () => {
  await init();
});

interface Plan {
  room: OfficeRoomLayout;
  layout: TownLayout;
}
const sizes = [6, 7, 9, 10, 12, 16, 25, 30, 36, 49, 64, 81, 100, 120];
const few = [6, 10, 30, 120];
const first = (stations: number): Plan => ({ room: officeRoomLayout(stations), layout: townDefaultLayoutV1(stations) });
const second = (stations: number): Plan => ({
  room: townDefaultLayoutV2Room(stations),
  layout: townDefaultLayoutV2(stations),
});
/** Ten steps larger than it has to be, which is the most. */
const largest = (stations: number): Plan => {
  const authored = officeRoomLayout(stations);
  const room = officeRoomLayoutWithDimensions(authored, {
    width: authored.roomWidth + 14.4,
    depth: authored.roomDepth + 14.4,
  });
  return { room, layout: townLayoutFromOfficeRoomLayout(room, stations) };
};

/** Seats that nobody can walk to from the entrance. */
function unreachable({ room, layout }: Plan, grounds: readonly TownWorldArea[] = walkableGrounds(room)): string[] {
  const { spatialObjects, interactionSlots } = projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room });
  const { positions, indices } = walkableTriangles(grounds, townNavigationObstacles(room, spatialObjects));
  const { success, navMesh } = generateSoloNavMesh(positions, indices, navigationCells());
  if (!success) return ["no mesh"];
  const query = new NavMeshQuery(navMesh);
  const near = (x: number, z: number) => query.findClosestPoint({ x, y: 0, z }, { halfExtents: { x: 1, y: 1, z: 1 } });
  const entrance = near(OFFICE_ENTRY_X, room.roomDepth / 2 - 1.2).point;
  const missed = interactionSlots.filter(({ approach }) => {
    const target = near(approach.x, approach.z);
    const end = query.computePath(entrance, target.point).path.at(-1);
    const isNear = Math.hypot(target.point.x - approach.x, target.point.z - approach.z) <= 0.72;
    return !target.success || !isNear || !end || Math.hypot(end.x - target.point.x, end.z - target.point.z) > 0.42;
  });
  query.destroy();
  navMesh.destroy();
  return missed.map(({ id }) => id);
}

test.each([
  ["first", first, sizes],
  ["second", second, few],
  ["largest", largest, few],
] as const)("in the %s layout nothing stands in anything else, and every seat can be reached", (_name, plan, all) => {
  const wrong = all.flatMap((stations) => {
    const made = plan(stations);
    // Both walls of the room meet in its corner.
    const obstructed = obstructedObjects(made.layout, OFFICE_FURNITURE_CATALOG).filter(
      (pair) => !pair.every((id) => id.startsWith("office-envelope-wall")),
    );
    const problems = [...obstructed.map((pair) => pair.join(" in ")), ...unreachable(made)];
    return problems.length ? [{ stations, problems: problems.slice(0, 8) }] : [];
  });
  expect(wrong).toEqual([]);
});

test("the check fails when ways are half a metre wide, or a plant stands before a desk", () => {
  const plan = first(9);
  const narrow = walkableGrounds(plan.room).filter(
    (area) =>
      !townNavigationCorridors(plan.room).some((way) => JSON.stringify(corridorArea(way)) === JSON.stringify(area)),
  );
  const half = townNavigationCorridors(plan.room).map((way) => corridorArea({ ...way, width: 0.5 }));
  expect(unreachable(plan, [...narrow, ...half])).not.toEqual([]);
  const desk = plan.layout.objects.find(({ id }) => id === "station-desk-4")!;
  const plant = {
    id: "in-the-way",
    definitionId: "catalog:plant-broadleaf",
    position: { ...desk.position, z: desk.position.z + 1.6 },
    rotationY: 0,
  };
  expect(obstructedObjects({ objects: [...plan.layout.objects, plant] }, OFFICE_FURNITURE_CATALOG)).toContainEqual([
    "in-the-way",
    "station-desk-4",
  ]);
});

test("the town is the same on every computer, down to its grass", () => {
  const digest = (value: unknown) =>
    createHash("sha256")
      .update(JSON.stringify(value, (_key, one: unknown) => (typeof one === "number" ? Number(one.toFixed(6)) : one)))
      .digest("hex")
      .slice(0, 16);
  expect(
    [first(6), first(120), second(6)].map(({ room, layout }) =>
      digest(projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room }).spatialObjects),
    ),
  ).toMatchInlineSnapshot(`
    [
      "3f0dfb40852f240f",
      "ba7e23cc5f1d3428",
      "59b828131ac94a55",
    ]
  `);
});
