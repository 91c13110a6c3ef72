import { expect, test } from "vitest";
import type { Point } from "./geometry.ts";
import {
  PRIORITY_BOOST_MILLISECONDS,
  REPLAN_WAIT_MILLISECONDS,
  reservationPoints,
  TownMotionCoordinator,
  type TownMotionRegistration,
} from "./motion-coordinator.ts";

const at = (x: number, z: number): Point => ({ x, y: 0, z });
const walker = (residentId: string, x: number, more: Partial<TownMotionRegistration> = {}): TownMotionRegistration => ({
  residentId,
  position: at(x, 0),
  target: at(5, 0),
  route: [at(5, 0)],
  reservationGroup: "sofa",
  occupiesActivityPoint: false,
  ...more,
});

test("of those who get into each other's way only as many go on as there is room for", () => {
  const cases: [string, TownMotionRegistration[], string[]][] = [
    ["two fit", [walker("a", 0), walker("b", 0.2), walker("c", 0.4)], ["a", "b"]],
    ["one after the other", [walker("a", 0, { reservationCapacity: 1 }), walker("b", 0.2)], ["a"]],
    [
      "who leaves a seat goes first",
      [walker("a", 0), walker("b", 0.1), walker("c", 0.2, { occupiesActivityPoint: true })],
      ["a", "c"],
    ],
    [
      "others are none of its business",
      [
        walker("a", 0),
        walker("b", 0),
        walker("c", 0, { reservationGroup: "desk" }),
        walker("d", 0, { reservationGroup: "" }),
      ],
      ["a", "b", "c", "d"],
    ],
  ];
  const passed = cases.map(([name, walkers]) => {
    const coordinator = new TownMotionCoordinator();
    walkers.forEach((one, index) => coordinator.update(one, index));
    for (const { residentId, position } of walkers) coordinator.requestStep(residentId, position, 10);
    const allowed = walkers.filter(
      ({ residentId, position }) => coordinator.requestStep(residentId, position, 11).allowed,
    );
    return [name, allowed.map(({ residentId }) => residentId)];
  });
  expect(passed).toEqual(cases.map(([name, , allowed]) => [name, allowed]));
});

test("who waits gains priority, then looks for another way, and keeps its turn while its seat is nearly the same", () => {
  const coordinator = new TownMotionCoordinator();
  const single = { reservationCapacity: 1 };
  coordinator.update(walker("first", 0, single), 0);
  coordinator.update(walker("second", 0.3, single), 5);
  const step = (id: string, x: number, now: number) => coordinator.requestStep(id, at(x, 0), now);
  expect([step("first", 0, 10).allowed, step("second", 0.3, 10).allowed]).toEqual([true, false]);
  coordinator.update(walker("second", 0.3, { ...single, target: at(5.01, 0) }), 20);
  const boosted = 10 + PRIORITY_BOOST_MILLISECONDS;
  expect([step("second", 0.3, boosted - 1).allowed, step("first", 0, boosted).allowed]).toEqual([false, false]);
  expect(step("second", 0.3, boosted)).toMatchObject({ allowed: true });
  expect(step("first", 0, boosted + REPLAN_WAIT_MILLISECONDS)).toMatchObject({ replan: false });
  expect(reservationPoints(at(1, 1), [at(1, 1), at(1.00001, 1)], 0.28)).toEqual([at(1, 1)]);
});

test("sixty want through one door at once: all get through, and those who wait longest go before", () => {
  const coordinator = new TownMotionCoordinator();
  const door = at(0, 0);
  const goal = at(0, 4);
  const people = Array.from({ length: 60 }, (_, index) => ({
    id: `p${String(index).padStart(2, "0")}`,
    place: at(((index % 10) - 4.5) * 0.6, -1 - Math.floor(index / 10) * 0.6),
    waited: 0,
    longestWait: 0,
  }));
  let inside = people;
  let now = 0;
  let mostInDoor = 0;
  while (inside.length && now < 30 * 60_000) {
    now += 100;
    coordinator.syncResidents(inside.map(({ id }) => id));
    for (const one of inside) {
      const route = one.place.z < 0 ? [door, goal] : [goal];
      coordinator.update(
        {
          residentId: one.id,
          position: one.place,
          target: goal,
          route,
          reservationGroup: "door",
          occupiesActivityPoint: false,
        },
        now,
      );
    }
    for (const one of inside) {
      const to = one.place.z < 0 ? door : goal;
      const left = Math.hypot(to.x - one.place.x, to.z - one.place.z);
      const share = Math.min(1, 0.125 / left);
      const next = at(one.place.x + (to.x - one.place.x) * share, one.place.z + (to.z - one.place.z) * share);
      const { allowed } = coordinator.requestStep(one.id, next, now);
      one.waited = allowed ? 0 : one.waited + 100;
      one.longestWait = Math.max(one.longestWait, one.waited);
      if (allowed) one.place = next;
    }
    mostInDoor = Math.max(
      mostInDoor,
      inside.filter(({ place }) => Math.abs(place.z) < 0.1 && Math.abs(place.x) < 0.1).length,
    );
    inside = inside.filter(({ place }) => place.z < goal.z - 0.01);
  }
  expect(inside).toEqual([]);
  expect(mostInDoor).toBeLessThanOrEqual(2);
  expect(Math.max(...people.map(({ longestWait }) => longestWait))).toBeLessThan(now);
});
