import { expect, test } from "vitest";
import type { TownMovementIntent } from "../../../activities/movement.ts";
import { SHOT_SECONDS, waitingPlayers } from "./turns.ts";

test("at each billiards table one plays at a time, and turns go round", () => {
  const plan = (interactionSlotId: string, phase = "performing", activity = "billiards") =>
    ({ interactionSlotId, phase, activity }) as TownMovementIntent;
  const plans = new Map([
    ["anna", plan("table:1:front-left")],
    ["ben", plan("table:1:back-left")],
    ["cleo", plan("table:1:front-right", "approaching")],
    ["dan", plan("table:2:front-left")],
    ["eva", plan("desk:1:work", "performing", "desk")],
  ]);
  const waiting = [0, 1, 2].map((shot) => [...waitingPlayers(plans, shot * SHOT_SECONDS + 1)]);
  expect(waiting).toEqual([["ben"], ["anna"], ["ben"]]);
});
