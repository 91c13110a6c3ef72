import { expect, test } from "vitest";
import { fixtureAwareRealtimeLightIds, realtimeStreetLightPlacements, townZoneLightPlan } from "./zone-lights.ts";

const zones = ["work", "work-1", "meeting", "meeting-1", "lounge", "gym", "restroom"];
const lamps = (count: number) => Array.from({ length: count }, (_, index) => `fixture-lamp-${index}`);

test("lamps get the few lights there are in the order of the hour", () => {
  const [first, second] = lamps(2) as [string, string];
  const table: [ids: string[], budget: number, byDay: string[], atNight: string[]][] = [
    [zones, 4, ["work", "lounge", "gym", "meeting"], ["work", "work-1", "meeting", "lounge"]],
    [[...zones, first, second], 4, [first, "work", "lounge", "gym"], [first, "work", "work-1", "meeting"]],
    [["lounge", "gym", ...lamps(3)], 3, [first, "lounge", "gym"], [first, "lounge", "gym"]],
    [["lounge", ...lamps(3)], 3, [first, "lounge", second], [first, "lounge", second]],
    [[...zones, first], 1, [first], [first]],
    [zones.slice(0, 2), 9, ["work", "work-1"], ["work", "work-1"]],
    [zones, Number.NaN, [], []],
  ];
  for (const [ids, budget, byDay, atNight] of table)
    expect([false, true].map((isDark) => fixtureAwareRealtimeLightIds(ids, budget, isDark))).toEqual([byDay, atNight]);
  // All that the largest office can have.
  const all = [...zones, ...lamps(24)].map((id) => ({ id }));
  expect([townZoneLightPlan(all, 4, true), townZoneLightPlan(all, 4, false).fallbackDrawCalls]).toEqual([
    { realtimeIds: [first, "work", "work-1", "meeting"], fallbackGlowCount: 27, fallbackDrawCalls: 1 },
    0,
  ]);
});

test("of the street's lamps first one on each side shines on what is near, and before them those that somebody has put up", () => {
  const lamps = ["rear-1", "front-1", "own", "east-1", "rear-0", "front-0", "east-0"].map((id) => ({
    id: id === "own" ? id : `street-light-${id}`,
  }));
  const chosen = (budget: number) =>
    realtimeStreetLightPlacements(lamps, budget).map(({ id }) => id.replace("street-light-", ""));
  expect([chosen(3), chosen(5).slice(3), chosen(0), chosen(99).length]).toEqual([
    ["own", "front-0", "east-0"],
    ["rear-0", "front-1"],
    [],
    7,
  ]);
});
