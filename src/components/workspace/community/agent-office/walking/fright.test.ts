import { expect, test } from "vitest";
import type { TownMovementIntent } from "../activities/movement.ts";
import { OFFICE_ZOMBIE_EVENT, officeZombieEventFrame } from "../domain/zombie.ts";
import { Fright } from "./fright.ts";
import { Walkers } from "./walkers.ts";

test("who smokes outside runs in when the night's visitor passes, and comes back afterwards; who works or is inside stays", () => {
  const sitting = (sourceAgentId: string, x: number, z: number): TownMovementIntent => ({
    sourceAgentId,
    activity: "smoke",
    phase: "performing",
    revision: 1,
    destination: { x, y: 0, z },
    interactionSlotId: `${sourceAgentId}:seat`,
    surfaceArrival: { approach: { x, y: 0, z: z - 0.6 }, rotationY: 0, style: "sit" },
  });
  const plans = new Map([
    ["outside", sitting("outside", 0, 11)],
    ["at work", sitting("at work", 1, 11)],
    ["inside", sitting("inside", 0, 4)],
  ]);
  const [walkers, fright] = [new Walkers(), new Fright()];
  walkers.follow(plans, -20_000);
  const shelters = [{ x: 0, y: 0, z: 5 }];
  const seen: string[] = [];
  let least = Infinity;
  for (let seconds = 0; seconds < 200; seconds += 0.25) {
    const now = seconds * 1000;
    const placeOf = (id: string) => walkers.stanceOf(id, now);
    const visitor = officeZombieEventFrame(OFFICE_ZOMBIE_EVENT, 50, seconds, 0, 18);
    const isFree = (id: string) => id !== "at work";
    if (fright.update({ seconds, visitor, shelters, placeOf, isFree }, plans)) {
      walkers.follow(fright.over(plans), now);
      seen.push([...plans.keys()].filter((id) => fright.isFleeing(id)).join() || "nobody");
    }
    const said = fright.emotes.map(({ label }) => label).join();
    if (said && seen.at(-1) !== said) seen.push(said);
    least = Math.min(least, walkers.stanceOf("outside", now)!.z);
    expect(walkers.stanceOf("inside", now)).toMatchObject({ z: 4, settled: 1 });
  }
  expect(seen).toEqual(["outside", "😨", "😥", "nobody"]);
  expect(least).toBeCloseTo(5);
  expect(walkers.stanceOf("outside", 200_000)).toMatchObject({ x: 0, z: 11, activity: "smoke", settled: 1 });
});
