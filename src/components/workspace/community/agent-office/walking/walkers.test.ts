import { expect, test } from "vitest";
import { randomFrom } from "#shared/random.ts";
import type { TownMovementIntent } from "../activities/movement.ts";
import type { TownInteractionSlot } from "../application/projection.ts";
import { apart, type Stance } from "./legs.ts";
import { STRAIGHT_WAYS, Walkers, type WalkersWays } from "./walkers.ts";

/** Chairs in a row, four metres apart. One comes to them from behind, and looks away from there. */
const slot = (number: number): TownInteractionSlot => ({
  id: `chair-${number}:seat`,
  capability: "seat.meeting",
  slot: number,
  destination: { x: 4 * number, y: 0.02, z: 0 },
  approach: { x: 4 * number, y: 0.02, z: 0.8 },
  rotationY: Math.PI,
  surface: "sit",
  reservationGroup: `chair-${number}`,
});
let revision = 0;
const to = ({ id, destination, approach, rotationY, surface }: TownInteractionSlot, activity = "meeting") =>
  ({
    sourceAgentId: "a",
    activity,
    destination,
    revision: ++revision,
    phase: "approaching",
    interactionSlotId: id,
    arrivalRotationY: rotationY,
    surfaceArrival: { approach, rotationY, style: surface },
  }) satisfies TownMovementIntent;

class Room {
  now = 0;
  readonly walkers: Walkers;
  readonly told: string[] = [];
  /** The farthest anybody got in a twentieth of a second. */
  farthest = 0;
  constructor(ways: WalkersWays = STRAIGHT_WAYS) {
    this.walkers = new Walkers(ways);
  }
  get stance(): Stance {
    return this.walkers.stanceOf("a", this.now)!;
  }
  wish(plan: TownMovementIntent): void {
    this.walkers.follow(new Map([["a", plan]]), this.now);
  }
  pass(ms: number): void {
    for (const ends = this.now + ms; this.now < ends;) {
      const before = this.stance;
      this.now += 50;
      this.farthest = Math.max(this.farthest, apart(before, this.stance));
      for (const { plan, isLost } of this.walkers.arrivals(this.now))
        this.told.push(`${isLost ? "no way to" : "at"} ${plan.interactionSlotId}`);
    }
  }
  sitOn(number: number): void {
    this.wish(to(slot(number)));
    this.pass(20_000);
    this.told.length = 0;
  }
}

test("a wish that comes while somebody gets up replaces the one before, and doesn't begin the getting up anew", () => {
  const [once, twice] = [new Room(), new Room()];
  for (const room of [once, twice]) {
    room.sitOn(0);
    expect(room.stance).toMatchObject({ x: 0, z: 0, turn: Math.PI, activity: "meeting", settled: 1 });
    room.wish(to(slot(2)));
    room.pass(400);
  }
  expect(once.stance.settled).toBeLessThan(1);
  twice.wish(to(slot(1)));
  expect(twice.stance).toEqual(once.stance);
  for (const room of [once, twice]) room.pass(500);
  expect(twice.stance).toEqual(once.stance);
  for (const room of [once, twice]) room.pass(20_000);
  expect([once.told, twice.told]).toEqual([["at chair-2:seat"], ["at chair-1:seat"]]);
});

test("whatever is wished at whatever moment, nobody jumps, and the last wish is reached", () => {
  const below = randomFrom(7);
  const room = new Room();
  room.sitOn(0);
  for (let wishes = 0; wishes < 400; wishes++) {
    room.wish(to(slot(below(4))));
    room.pass(50 * below(80));
  }
  const last = slot(3);
  room.wish(to(last));
  room.pass(30_000);
  expect(room.stance).toMatchObject({ x: last.destination.x, z: last.destination.z, settled: 1 });
  expect(room.farthest).toBeLessThan(0.13);
});

test("something else on the same seat is no reason to get up", () => {
  const room = new Room();
  room.sitOn(1);
  room.wish(to(slot(1), "gaming"));
  room.pass(100);
  expect([room.stance.activity, room.stance.settled, room.told]).toEqual(["gaming", 1, ["at chair-1:seat"]]);
});

test("who finds no way stays on the seat and tells so once", () => {
  const isShut = { current: false };
  const room = new Room({ ...STRAIGHT_WAYS, findWay: (_from, target) => (isShut.current ? undefined : [target]) });
  room.sitOn(0);
  isShut.current = true;
  room.wish(to(slot(1)));
  room.pass(10_000);
  expect([room.stance.x, room.stance.settled, room.told]).toEqual([0, 1, ["no way to chair-1:seat"]]);
});

test("when the office changes, one keeps the seat that is still there, and stands up where it is gone", () => {
  const room = new Room();
  room.sitOn(0);
  const moved = { ...slot(0), destination: { x: 9, y: 0.02, z: 9 }, approach: { x: 9, y: 0.02, z: 9.8 } };
  room.walkers.setWays(STRAIGHT_WAYS, [moved], room.now);
  expect(room.stance).toMatchObject({ x: 9, z: 9, settled: 1 });
  // A plan that was made before the office changed.
  room.wish(to(slot(0)));
  room.pass(100);
  expect(room.stance).toMatchObject({ x: 9, z: 9, settled: 1 });
  room.told.length = 0;
  room.wish(to(slot(2)));
  room.pass(1500);
  const before = room.stance;
  room.walkers.setWays(STRAIGHT_WAYS, [slot(2)], room.now);
  expect(apart(before, room.stance)).toBeLessThan(0.1);
  room.pass(20_000);
  expect([room.stance.x, room.told]).toEqual([8, ["at chair-2:seat"]]);
  room.walkers.setWays(STRAIGHT_WAYS, [], room.now);
  room.pass(100);
  expect(room.stance).toMatchObject({ isWalking: false, settled: 0, activity: undefined });
  // Whoever plans hasn't heard of it yet: nobody sits down where a seat has been.
  for (const phase of ["performing", "approaching"] as const) {
    room.wish({ ...to(slot(2)), phase });
    room.pass(5000);
    expect(room.stance).toMatchObject({ isWalking: false, settled: 0, activity: undefined });
  }
});

test("with less motion, and before anybody knows the ways, everybody is where they belong at once", () => {
  const [calm, early] = [new Room(), new Room()];
  for (const room of [calm, early]) room.sitOn(0);
  calm.walkers.isInstant = true;
  early.walkers.setWays(null, [slot(0)], early.now);
  for (const room of [calm, early]) {
    room.wish(to(slot(3)));
    room.pass(50);
    expect([room.stance.x, room.stance.settled, room.told]).toEqual([12, 1, ["at chair-3:seat"]]);
  }
});

test("who is sent for is there at once, and only then", () => {
  const room = new Room();
  room.sitOn(0);
  expect(room.walkers.hurry("a", room.now)).toBeUndefined();
  room.wish(to(slot(3)));
  room.pass(2000);
  const before = room.stance;
  expect(room.walkers.hurry("a", room.now)).toEqual(before);
  expect(room.stance).toMatchObject({ x: 12, settled: 1 });
  room.pass(50);
  expect(room.told).toEqual(["at chair-3:seat"]);
});

test("a whole team that comes in at once doesn't stand in itself", () => {
  const walkers = new Walkers();
  walkers.entrance = { x: 0, y: 0.02, z: 9 };
  const ids = Array.from({ length: 25 }, (_, index) => `a${index}`);
  walkers.follow(new Map(ids.map((id) => [id, { ...to(slot(2)), sourceAgentId: id }])), 0);
  const places = ids.map((id) => walkers.stanceOf(id, 0)!);
  const nearest = places.map((one) => Math.min(...places.map((other) => (other === one ? 9 : apart(one, other)))));
  expect(Math.min(...nearest)).toBeGreaterThan(0.5);
});
