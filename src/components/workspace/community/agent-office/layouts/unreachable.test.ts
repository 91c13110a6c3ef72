import { NavMeshQuery, importNavMesh, init } from "@recast-navigation/core";
import { expect, test } from "vitest";
import { projectTownActivityResources } from "../activities/resources.ts";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { projectTownLayout } from "../application/projection.ts";
import type { TownLayout, TownLayoutObject } from "../domain/layout-record.ts";
import { randomFrom } from "#shared/random.ts";
import { resizedOffice, townOfficeSizeLimits, townRoomOf } from "../editing/resize.ts";
import { townWalkableAreas } from "../navigation/walkable.ts";
import { builtMesh } from "../walking/mesh.ts";
import { waysOf } from "../walking/ways.ts";
import { newlyUnreachable, safeOriginsOf } from "./unreachable.ts";

const catalog = OFFICE_FURNITURE_CATALOG;
const layout = townDefaultLayoutV1(6);
const { minX, maxX } = layout.bounds;
const wallAt = (x: number, z: number): TownLayoutObject => ({
  id: `wall-${x}`,
  definitionId: "catalog:partition-wall-white",
  position: { x, y: 0, z },
  rotationY: 0,
});
const withWall = (z: number, gap = 0): TownLayout => {
  const walls: TownLayoutObject[] = [];
  for (let x = minX + 0.7; x < maxX + 0.7; x += 1.44) if (Math.abs(x) > gap / 2) walls.push(wallAt(x, z));
  return { ...layout, objects: [...layout.objects, ...walls] };
};

test("a wall across the room is refused with what it shuts off; with a gap in it, it is a wall", async () => {
  const [issue, ...others] = await newlyUnreachable(withWall(0.9), layout, 6, catalog);
  expect([issue?.code, others]).toEqual(["unreachable", []]);
  expect([issue!.objectId, ...(issue!.otherObjectIds ?? [])]).toEqual(
    expect.arrayContaining(["station-desk-0", "station-desk-1"]),
  );
  expect(await newlyUnreachable(withWall(0.9, 4), layout, 6, catalog)).toEqual([]);
});

test("desks on floor that only the larger office has can be reached", async () => {
  const limits = townOfficeSizeLimits(layout);
  const { width, depth } = { width: maxX - minX + 5.76, depth: layout.bounds.maxZ - layout.bounds.minZ + 5.76 };
  const larger = resizedOffice(layout, { width, depth }, { limits, stationCount: 6, catalog });
  expect(larger.bounds.maxX).toBeGreaterThan(maxX);
  const desk = larger.objects.find(({ id }) => id === "station-desk-0")!;
  const moved = { ...desk, id: "out-there", position: { x: larger.bounds.maxX - 3, y: 0, z: layout.bounds.maxZ + 1 } };
  expect(await newlyUnreachable({ ...larger, objects: [...larger.objects, moved] }, layout, 6, catalog)).toEqual([]);
});

test("what can be reached is what a plain search on the same floor finds", async () => {
  await init();
  const walled = withWall(0.9);
  const world = projectTownLayout({ layout: walled, catalog, room: townRoomOf(walled, 6) });
  const mesh = (await builtMesh(townWalkableAreas(world.room, world.spatialObjects)))!;
  const ways = waysOf(mesh, []);
  const query = new NavMeshQuery(importNavMesh(mesh).navMesh);
  const near = ({ x, z }: { x: number; z: number }) => query.findClosestPoint({ x, y: 0, z }).point;
  const apart = (one: { x: number; z: number }, other: { x: number; z: number }) =>
    Math.hypot(one.x - other.x, one.z - other.z);
  const plain = (from: { x: number; z: number }, to: { x: number; z: number }) => {
    const end = query.computePath(near(from), near(to)).path.at(-1);
    return apart(near(to), to) <= 0.72 && end !== undefined && apart(end, near(to)) <= 0.42;
  };
  const [origin] = safeOriginsOf(world.room);
  const below = randomFrom(4);
  const { minZ, maxZ } = layout.bounds;
  const random = () => ({
    x: minX + below(1000) * ((maxX - minX) / 1000),
    y: 0,
    z: minZ + below(1000) * ((maxZ - minZ) / 1000),
  });
  const seats = projectTownActivityResources({ layout: walled, catalog }).map(({ approach }) => approach);
  const places = [...seats, ...Array.from({ length: 300 }, random)];
  const answers = places.map((place) => ways.isReachable([origin!], place));
  expect(answers).toEqual(places.map((place) => plain(origin!, place)));
  expect(new Set(answers).size).toBe(2);
  expect(places.map((place) => ways.findWay(origin!, place) !== undefined)).toEqual(answers);
  const free = ways.resolveReachablePoint({ origins: [origin!], candidates: places.slice(seats.length) })!;
  expect(plain(origin!, free)).toBe(true);
  ways.dispose();
});
