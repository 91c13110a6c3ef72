import { expect, test } from "vitest";
import type { TownMovementIntent } from "../../../activities/movement.ts";
import { meetingSpeakers } from "./meetings.ts";

test("in each meeting one speaks at a time, everybody in turn, and rooms don't change together", () => {
  const seat = (z: number, phase = "performing", activity = "meeting") =>
    ({ activity, phase, destination: { x: 0, y: 0, z } }) as TownMovementIntent;
  const plans = new Map([
    ["ben", seat(1)],
    ["anna", seat(2)],
    ["cleo", seat(1)],
    ["dan", seat(11)],
    ["eva", seat(12)],
    ["finn", seat(21)],
    ["gus", seat(11, "approaching")],
    ["hal", seat(1, "performing", "desk")],
  ]);
  const speakers = new Map<number, Set<string>>();
  let before = "";
  for (let seconds = 0; seconds < 120; seconds += 0.1) {
    const now = meetingSpeakers(plans, (z) => Math.floor(z / 10), seconds);
    expect(now.map(({ room }) => room)).toEqual([0, 1]);
    for (const { room, agentId } of now) speakers.set(room, (speakers.get(room) ?? new Set()).add(agentId));
    const who = now.map(({ agentId }) => agentId);
    const changed = who.filter((id, index) => before && before.split(" ")[index] !== id);
    expect(changed.length).toBeLessThan(2);
    before = who.join(" ");
  }
  expect([...speakers.values()].map((ids) => [...ids].toSorted())).toEqual([
    ["anna", "ben", "cleo"],
    ["dan", "eva"],
  ]);
});
