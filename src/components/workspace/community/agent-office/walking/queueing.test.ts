import { expect, test } from "vitest";
import type { TownMovementIntent } from "../activities/movement.ts";
import { Queueing } from "./queueing.ts";
import { STRAIGHT_WAYS, Walkers } from "./walkers.ts";

const at = (x: number, z: number) => ({ x, y: 0, z });
const plan = (id: string, destination: { x: number; y: number; z: number }, revision: number): TownMovementIntent => ({
  sourceAgentId: id,
  activity: "event",
  destination,
  revision,
  phase: "approaching",
  reservationGroup: "cake",
});

test("of three who come to one place at once the last one waits, stands still meanwhile, and gets there all the same", () => {
  const walkers = new Walkers(STRAIGHT_WAYS);
  const queueing = new Queueing(walkers);
  const ids = ["a", "b", "c"];
  const follow = (places: readonly ReturnType<typeof at>[], revision: number, now: number) => {
    const plans = new Map(ids.map((id, index) => [id, plan(id, places[index]!, revision)]));
    walkers.follow(plans, now);
    return plans;
  };
  follow([at(0, 0), at(0.2, 0), at(0.4, 0)], 1, 0);
  walkers.arrivals(10);
  const plans = follow([at(0, 9), at(0.2, 9), at(0.4, 9)], 2, 10);
  const [arrived, waited] = [new Map<string, number>(), new Map<string, number>()];
  const before = new Map(ids.map((id) => [id, walkers.stanceOf(id, 10)!]));
  for (let now = 60; now < 40_000 && arrived.size < 3; now += 50) {
    queueing.update(plans, now);
    for (const id of ids) {
      const stance = walkers.stanceOf(id, now)!;
      const far = Math.hypot(stance.x - before.get(id)!.x, stance.z - before.get(id)!.z);
      expect(far).toBeLessThan(0.15);
      if (!stance.isWalking && !arrived.has(id)) waited.set(id, (waited.get(id) ?? 0) + 50);
      before.set(id, stance);
    }
    for (const { agentId } of walkers.arrivals(now)) arrived.set(agentId, now);
  }
  expect([...arrived.keys()].toSorted()).toEqual(ids);
  expect([...waited].flatMap(([id, ms]) => (ms > 100 ? id : []))).toEqual(["c"]);
  expect(arrived.get("c")! - arrived.get("a")!).toBeGreaterThanOrEqual(waited.get("c")! - 100);
});
