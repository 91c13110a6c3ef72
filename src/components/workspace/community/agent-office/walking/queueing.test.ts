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

test("whoever is spoken to stays there, also when it is wanted elsewhere, and goes on afterwards", () => {
  const walkers = new Walkers(STRAIGHT_WAYS);
  const queueing = new Queueing(walkers);
  let now = 0;
  const follow = (revision: number, x: number) => {
    const plans = new Map([["a", plan("a", at(x, 9), revision)]]);
    walkers.follow(plans, now);
    return plans;
  };
  const pass = (plans: ReturnType<typeof follow>, ms: number) => {
    for (const ends = now + ms; now < ends;) queueing.update(plans, (now += 50));
    return walkers.stanceOf("a", now)!;
  };
  follow(1, 0);
  walkers.arrivals(1);
  const way = follow(2, 9);
  const { x } = pass(way, 2000);
  walkers.listener = "a";
  const waiting = pass(follow(3, -9), 20_000);
  expect([Math.abs(waiting.x - x) < 0.15, waiting.isWalking]).toEqual([true, false]);
  walkers.listener = undefined;
  expect(pass(follow(4, -9), 60_000).x).toBe(-9);
});
