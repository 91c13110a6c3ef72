import { init } from "@recast-navigation/core";
import { expect, test } from "vitest";
import { findWaysAtOnce, live } from "../dev/fast-motion.ts";

test.each([
  { agents: 100, days: 0.02, isRough: false },
  { agents: 12, days: 0.5, isRough: true },
])("$agents agents walk through nothing, jump nowhere, wait for nothing and share no seat", async (life) => {
  await init();
  const { faults, lost } = live({ ...life, seed: 5, findWays: findWaysAtOnce });
  expect([faults, lost]).toEqual([[], 0]);
});

test("who finds a seat shut off does something else, and nobody tries it again", async () => {
  await init();
  const wall = Array.from({ length: 30 }, (_, index) => ({
    id: `wall-${index}`,
    definitionId: "catalog:partition-wall-white",
    position: { x: index * 1.44 - 21, y: 0, z: -0.95 },
    rotationY: 0,
  }));
  const { faults, lost, done } = live({
    agents: 6,
    days: 0.5,
    seed: 2,
    isRough: false,
    isBlind: true,
    pieces: wall,
    findWays: findWaysAtOnce,
  });
  // Whoever was behind the wall when it came is let out, once.
  expect(faults.filter((fault) => !fault.includes("jumps"))).toEqual([]);
  expect(new Set(faults.map((fault) => fault.split(" ")[1])).size).toBe(faults.length);
  // Each of the seats behind the wall once.
  expect([lost > 5, lost < 40]).toEqual([true, true]);
  expect([...done.values()].flat().length).toBeGreaterThan(100);
});
