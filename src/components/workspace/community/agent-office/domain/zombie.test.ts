import { expect, test } from "vitest";
import {
  OFFICE_ZOMBIE_EVENT as spec,
  officeCarZombieReactionFrame,
  officePedestrianZombieReactionFrame,
  officeZombieEventFrame,
  officeZombieTravelDuration,
  officeZombieWalkAnimationTime,
  townPhoneReactionIndex,
  TOWN_PHONE_REACTION_SECONDS,
  updateOfficeZombieEncounterReaction,
  updateOfficeZombieRuntime,
} from "./zombie.ts";

const road = 20;
const travel = officeZombieTravelDuration(spec, road);
const delay = spec.initialDelaySeconds;
const whole = travel + spec.gapSeconds;

test("each night it crosses the street, rests out of sight, and comes back the other way", () => {
  const runtime = { nightStartedAt: null, frame: officeZombieEventFrame(spec, road, 0) };
  const at = (seconds: number, darkMode = true) => {
    const { phase, cycle, direction, worldX } = updateOfficeZombieRuntime(runtime, spec, road, seconds, darkMode, 0, 3);
    return [phase, cycle, direction, Number(worldX.toFixed(1))];
  };
  expect([
    at(0, false),
    at(1),
    at(1.001 + delay),
    at(1.001 + delay + travel),
    at(1.001 + delay + whole),
    at(500, false),
    at(501),
    at(501 + delay / 2),
  ]).toEqual([
    ["waiting", -1, 1, 0],
    ["waiting", -1, 1, -11.4],
    ["crossing", 0, 1, -11.4],
    ["cooldown", 0, 1, 11.4],
    ["crossing", 1, -1, 11.4],
    ["waiting", -1, 1, 0],
    ["waiting", -1, 1, -11.4],
    ["waiting", -1, 1, -11.4],
  ]);
});

test("whoever meets it reacts once in each crossing, and to the end", () => {
  const own = { cycle: -1, completedCycle: -1, startedAtSeconds: null };
  const zombie = (cycle: number) => officeZombieEventFrame(spec, road, delay + cycle * whole + travel / 2);
  const meet = (cycle: number, now: number) => {
    const { active, justStarted } = updateOfficeZombieEncounterReaction(own, zombie(cycle), { x: 0, z: 0 }, 1, now, 5);
    return [active, justStarted];
  };
  expect([meet(0, 10), meet(0, 14.9), meet(0, 15), meet(0, 16), meet(1, 99)]).toEqual([
    [true, true],
    [true, false],
    [false, false],
    [false, false],
    [true, true],
  ]);
  const phase = (frame: { phase: string; fleeDistance: number }) => [
    frame.phase,
    Number(frame.fleeDistance.toFixed(6)),
  ];
  expect([0, 0.72, 1.34, 5.2].map((time) => phase(officeCarZombieReactionFrame(time)))).toEqual([
    ["shock", 0],
    ["turning", 0],
    ["fleeing", 0],
    ["idle", 0],
  ]);
  expect([0, 0.48, 0.82, 4.4].map((time) => phase(officePedestrianZombieReactionFrame(time)))).toEqual([
    ["shock", 0],
    ["turning", 0],
    ["fleeing", 0],
    ["idle", 0],
  ]);
});

test("its feet don't slide", () => {
  expect([officeZombieWalkAnimationTime(0, road, 2), officeZombieWalkAnimationTime(0.5, road, 2)]).toEqual([
    0,
    expect.closeTo(0.8, 9),
  ]);
  expect([-1, 3 * TOWN_PHONE_REACTION_SECONDS, Number.NaN].map((time) => townPhoneReactionIndex(time, 0))).toEqual([
    0, 3, 0,
  ]);
});
