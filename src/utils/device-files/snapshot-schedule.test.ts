import { expect, test } from "vitest";
import { parseSchedulePayload, serializeSchedulePayload, toggledWeekday } from "./snapshot-schedule.ts";

const EVERY_DAY = [0, 1, 2, 3, 4, 5, 6];
const plain = { mode: "daily", interval: "once", time: "00:00", weekdays: EVERY_DAY, monthlyDay: 1 };

test.each([
  ["weekly", { weekdays: [3, 1, 3, 9, "2"] }, { weekdays: [1, 3] }],
  ["weekly", { weekdays: [], startTime: "07:30" }, { time: "07:30" }],
  ["monthly", { day: 32, time: "25:00" }, {}],
  ["monthly", { day: "15", time: "08:05" }, { monthlyDay: 15, time: "08:05" }],
  ["daily", { interval: "once", startTime: "09:00" }, {}],
  ["daily", { interval: "6h", time: "09:00" }, { interval: "6h" }],
  ["daily", { interval: "3 days" }, {}],
  ["daily", null, {}],
  ["daily", [1], {}],
])("a %s schedule of %j can always be shown", (mode, payload, expected) => {
  expect(parseSchedulePayload(mode, JSON.stringify(payload))).toEqual({ ...plain, mode, ...expected });
  expect(parseSchedulePayload(mode, "{")).toEqual({ ...plain, mode });
});

test("what was read is saved as it was, and one day always stays", () => {
  for (const [mode, payload] of [
    ["monthly", { day: 31, time: "23:59" }],
    ["weekly", { weekdays: [1, 5], interval: "4h", time: "06:00" }],
    ["daily", { interval: "once", time: "06:00" }],
    ["daily", { interval: "12h", startTime: "06:00" }],
  ] as const)
    expect(serializeSchedulePayload(parseSchedulePayload(mode, JSON.stringify(payload)))).toEqual(payload);
  expect([toggledWeekday([1, 5], 3), toggledWeekday([1, 5], 1), toggledWeekday([5], 5)]).toEqual([[1, 3, 5], [5], [5]]);
});
