import { init, exportNavMesh } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import { beforeAll, expect, test } from "vitest";
import type { TownSpatialProjection } from "../application/projection.ts";
import { live } from "../dev/fast-motion.ts";
import { navigationCells, townWalkableTriangles } from "../navigation/walkable.ts";
import { waysOf } from "./ways.ts";

beforeAll(async () => {
  await init();
});
const findWays = ({ room, spatialObjects, noTargetZones }: TownSpatialProjection) => {
  const { positions, indices } = townWalkableTriangles(room, spatialObjects);
  const { navMesh } = generateSoloNavMesh(positions, indices, navigationCells());
  const ways = waysOf(exportNavMesh(navMesh!), noTargetZones);
  navMesh!.destroy();
  return ways;
};

test("for half an hour 100 agents walk through nothing, jump nowhere, wait for nothing and share no seat", () => {
  const { faults, lost } = live({ agents: 100, days: 0.02, seed: 5, isRough: false, findWays });
  expect(faults).toEqual([]);
  expect(lost).toBe(0);
}, 120_000);
