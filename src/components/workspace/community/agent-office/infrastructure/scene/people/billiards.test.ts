import { expect, test } from "vitest";
import { randomFrom } from "#shared/random.ts";
import { BILLIARDS_TABLE_OFFICE_MODULE } from "../../../modules/indoor-modules.ts";
import {
  BilliardsTables,
  officeBilliardsBallTravel,
  officeBilliardsTableStances,
  officeBilliardsTableTurnNext,
  type BilliardsPlayer,
  type OfficeBilliardsTableTurn,
} from "./billiards.ts";

const turn = (more: Partial<OfficeBilliardsTableTurn>): OfficeBilliardsTableTurn => ({
  shooterId: "b",
  turnStartedAtSeconds: 10,
  shotStartedAtSeconds: null,
  stanceIndex: 4,
  playerIds: ["a", "b", "c"],
  ...more,
});
test.each([
  { what: "who leaves hands on to the next", players: "ac", next: ["c", 5] },
  { what: "not to somebody new", playerIds: "ab", players: "ad", next: ["a", 5] },
  { what: "all others are new", playerIds: "ab", players: "de", next: ["d", 5] },
  { what: "one waits for who is on the way", now: 16, next: ["b", 4] },
  { what: "but not for ever", now: 16.1, next: ["c", 5] },
  { what: "a shot is played to its end", since: 10, now: 17.9, next: ["b", 4] },
  { what: "and then it is over", since: 10, now: 18, next: ["c", 5] },
  { what: "alone one plays from the next place", playerIds: "b", players: "b", since: 10, now: 18, next: ["b", 5] },
  { what: "an empty table", players: "", next: [null, 4] },
])("billiards: $what", ({ playerIds = "abc", players = playerIds, since, now = 11, next }) => {
  const ids = (letters: string) => letters.split("");
  const previous = turn({ playerIds: ids(playerIds), shotStartedAtSeconds: since ?? null });
  const input = { playerIds: ids(players), nowSeconds: now, turnSeconds: 8, shooterSettled: false };
  const { shooterId, stanceIndex } = officeBilliardsTableTurnNext(previous, input);
  expect([shooterId, stanceIndex]).toEqual(next);
});

test("a ball lies still until the cue meets it, and rests after its way", () => {
  const travel = [3, 3.38, 5, 20].map((seconds) => officeBilliardsBallTravel(seconds, 6, false));
  expect(travel).toEqual([0, 0, 0.62, 0.62]);
  expect(officeBilliardsBallTravel(20, 6, true)).toBeLessThan(0.2);
});

const slots = BILLIARDS_TABLE_OFFICE_MODULE.furnitureDefinitions[0]!.activitySlots!.map(
  ({ id, capability, localDestination: destination, localRotationY: rotationY }) => ({
    id: `table:${id}`,
    capability,
    destination,
    rotationY,
  }),
);

test("three to five share a table for an hour, come and go, one never arrives, and nobody waits for ever", () => {
  expect(officeBilliardsTableStances(slots)).toHaveLength(4);
  const tables = new BilliardsTables();
  tables.setSlots(slots);
  const below = randomFrom(5);
  const here = new Map<string, BilliardsPlayer>();
  const names = ["anna", "ben", "cleo", "dan", "eva"];
  const come = (id: string) => {
    const slot = slots[names.indexOf(id) % slots.length]!;
    here.set(id, { id, slotId: slot.id, ...slot.destination, isWalking: false });
  };
  names.forEach(come);
  const shots = new Map<string, number>();
  let [lastShotAt, longestPause, wasShooting] = [0, 0, ""];
  for (let now = 0; now < 3600; now += 0.1) {
    if (below(600) === 0) {
      const id = names[1 + below(4)]!;
      if (!here.has(id)) come(id);
      else if (here.size > 3) here.delete(id);
    }
    const assigned = tables.update([...here.values()], now, 6);
    const shooting = [...assigned].filter(([, { shotSeconds }]) => shotSeconds !== undefined).map(([id]) => id);
    expect(shooting.length).toBeLessThan(2);
    for (const [id, { place }] of assigned) {
      const player = here.get(id)!;
      const [dx, dz] = [place.position.x - player.x, place.position.z - player.z];
      const far = Math.hypot(dx, dz);
      player.isWalking = far > 0.01;
      // Something holds her up, always.
      if (id === "anna" || !player.isWalking) continue;
      const step = Math.min(1, 0.125 / far);
      player.x += dx * step;
      player.z += dz * step;
    }
    const [shooter = ""] = shooting;
    if (shooter && shooter !== wasShooting) {
      shots.set(shooter, (shots.get(shooter) ?? 0) + 1);
      longestPause = Math.max(longestPause, now - lastShotAt);
    }
    if (shooter) lastShotAt = now;
    wasShooting = shooter;
  }
  expect([...shots.keys()].sort()).toEqual(["ben", "cleo", "dan", "eva"]);
  expect(Math.min(...shots.values())).toBeGreaterThan(50);
  expect(longestPause).toBeLessThan(12);
});
