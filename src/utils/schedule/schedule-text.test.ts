import { afterEach, expect, test } from "vitest";
import { ensureLocaleLoaded, i18n } from "#src/i18n/schedule.ts";
import { shiftCronExprToZone } from "./cron-fields.ts";
import {
  formatCronDayWindow,
  formatNextRun,
  formatRepeatLabel,
  formatScheduleFrequency,
  formatScheduleString,
  parseScheduleString,
} from "./schedule-text.ts";
import { formatInstantInZone, learnDeviceTimezone, offsetMismatches, tzOffsetMinutesAt } from "./zones.ts";

afterEach(() => learnDeviceTimezone(undefined));
const DUBAI = "Asia/Dubai";
const SHANGHAI = "Asia/Shanghai";

test.for([
  ["every 30m", { kind: "interval", minutes: 30 }],
  ["EVERY 2 H", { kind: "interval", minutes: 120 }],
  ["every 0m", null],
  ["every 30 min", null],
  ["once at 2026-05-26T10:30:00+08:00", { kind: "once", run_at: "2026-05-26T10:30:00+08:00" }],
  ["2026-05-26T10:30", { kind: "once", run_at: "2026-05-26T10:30" }],
  ["once in 10m", { kind: "once" }],
  ["2m", { kind: "once" }],
  ["a b c d e", { kind: "cron", expr: "a b c d e" }],
  ["0 9 * *", null],
  ["  ", null],
] as const)("%j is read as %j", ([text, schedule]) => {
  expect(parseScheduleString(text)).toEqual(schedule && { ...schedule, display: text });
});

test.for([
  ["0 9 * * *", SHANGHAI, DUBAI, "0 5 * * *"],
  ["30 1 * * 1", SHANGHAI, "UTC", "30 17 * * 0"],
  ["0 23 * * 5,6", "UTC", SHANGHAI, "0 7 * * 0,6"],
  ["0 9 1 * *", SHANGHAI, DUBAI, null],
  ["*/15 9 * * *", SHANGHAI, SHANGHAI, null],
  [" 0  9 * * MON", SHANGHAI, "Asia/Taipei", " 0  9 * * MON"],
  ["0 9 * * MON", SHANGHAI, DUBAI, null],
  ["0 9 * * *", "Mars/Olympus", DUBAI, null],
] as const)("%j of %s is on the clocks of %s: %j", ([expr, from, to, shifted]) => {
  expect(shiftCronExprToZone(expr, from, to, Date.UTC(2026, 0, 1))).toBe(shifted);
});

test.for([
  ["0 9 * * *", {}, "Every day at 09:00"],
  ["0 9 * * *", { timezone: SHANGHAI, displayTimezone: DUBAI }, "Every day at 05:00"],
  ["0 9 * * *", { timezone: "Mars/Olympus", displayTimezone: DUBAI }, "Every day at 09:00 (Mars/Olympus)"],
  ["0 9 * * *", { nextRunAt: "2026-01-01T01:00:00Z", displayTimezone: DUBAI }, "Every day at 05:00"],
  // On March 29, Berlin has no 02:30.
  ["30 2 * * *", { nextRunAt: "2026-03-29T01:00:00Z", displayTimezone: "Europe/Berlin" }, "Every day at 02:30"],
  ["30 2 * * 0", { nextRunAt: "2026-03-29T01:30:00Z", displayTimezone: "Europe/Berlin" }, "Every Sunday at 02:30"],
  ["30 2 * * *", { nextRunAt: "2026-03-28T02:00:00Z", displayTimezone: "Europe/Berlin" }, "Every day at 03:00"],
  ["30 18 * * 3,1", {}, "Every Monday and Wednesday at 18:30"],
  ["30 18 * * 1,3,5", {}, "Every Monday, Wednesday and Friday at 18:30"],
  ["0 9 * * 1-5", {}, "On weekdays at 09:00"],
  ["0 9 1,15 * *", {}, "Each month on day 1 and 15 at 09:00"],
  ["0 9 1 * *", { timezone: SHANGHAI, displayTimezone: DUBAI }, "Each month on day 1 at 09:00 (Asia/Shanghai)"],
  ["0 9 1 1,7 *", {}, "Each year on January 1 and July 1 at 09:00"],
  [
    "0 9 1 1,7 *",
    { timezone: "America/New_York", displayTimezone: DUBAI, displayOverride: "Twice a year" },
    "Twice a year (America/New York)",
  ],
  ["* * * * *", {}, "Every minute"],
  ["0 */2 * * *", {}, "Every 2 hours"],
  ["*/7 * * * *", {}, "*/7 * * * *"],
  ["0 9 * 1 *", {}, "0 9 * 1 *"],
  ["0 8-18/5,20 * * *", {}, "Every day at 08:00, 13:00, 18:00, and 20:00"],
  ["30 */12 * * 1-5", {}, "On weekdays at 00:30 and 12:30"],
  ["0 8/2 * * *", {}, "0 8/2 * * *"],
  ["0 9,21 * * *", { timezone: SHANGHAI, displayTimezone: "America/Lima" }, "Every day at 08:00 and 20:00"],
  ["0 2,9 * * 1", { timezone: SHANGHAI, displayTimezone: DUBAI }, "Every Monday at 02:00 and 09:00 (Asia/Shanghai)"],
  ["0 */2 * * *", { timezone: SHANGHAI, displayTimezone: "Asia/Kolkata" }, "Every 2 hours"],
  ["0 9,18 L * *", {}, "On the last day of each month at 09:00 and 18:00"],
  ["every 90m", {}, "Every 90 minutes"],
  ["once at 2026-99-01T10:00", {}, "once at 2026-99-01T10:00"],
  ["once in 10m", {}, "once in 10m"],
  ["when it rains", { displayOverride: "when it rains" }, "when it rains"],
  ["", { displayOverride: " now " }, "now"],
] as const)("%j (%j) reads %j", ([text, options, words]) => {
  expect(formatScheduleString(text, options)).toBe(words);
});

test.each([
  ["de", "Jedes Jahr am 1. Januar, 1. April, 1. Juli und 1. Oktober um 09:00"],
  ["fr", "Chaque année le 1er janvier, 1er avril, 1er juillet et 1er octobre à 09:00"],
] as const)("rules for some months are told in %s, where devices write English", async (language, text) => {
  await ensureLocaleLoaded(language);
  await i18n.changeLanguage(language);
  const displayOverride = "On the first day of each quarter at 09:00";
  const texts = ["0 9 1 1,4,7,10 *", "0 9 1 1-6 *"].map((rule) => formatScheduleString(rule, { displayOverride }));
  await i18n.changeLanguage("en");
  expect(texts).toEqual([text, displayOverride]);
});

test("what happens once says whose clock it means, where the device has another one", () => {
  const once = (displayTimezone?: string) => formatScheduleString("once at 2026-05-26T10:30:00Z", { displayTimezone });
  expect(once()).not.toContain("UTC");
  learnDeviceTimezone("Pacific/Auckland");
  expect(once()).toMatch(/^Once, May 26, 2026, .*\(UTC[+-]\d+(:\d+)?\)$/);
  // Where tasks are read by the device's clocks, this one is, too.
  expect(once("Pacific/Auckland")).toMatch(/^Once, May 26, 2026, 22:30 \(UTC\+12\)$/);
  // Whoever names no zone means the task's, or the device's.
  const plain = (timezone?: string) =>
    formatScheduleString("once at 2026-05-26T10:30", { timezone, displayTimezone: "Pacific/Auckland" });
  expect([plain(), plain(SHANGHAI)]).toEqual([
    "Once, May 26, 2026, 10:30 (UTC+12)",
    "Once, May 26, 2026, 14:30 (UTC+12)",
  ]);
});

test.for([
  ["every 60m", "Every hour"],
  ["0 9 * * 0-7", "Every day"],
  ["0 9 * * 6,7", "At weekends"],
  ["30 18 * * 3,1", "Every Monday and Wednesday"],
  ["0 9 1 * *", ""],
  ["*/15 9 * * *", ""],
  ["0 9 * * MON", ""],
  ["once at 2026-05-26T10:30", ""],
])("%j happens: %s", ([schedule, frequency]) => {
  expect(formatScheduleFrequency(schedule!)).toBe(frequency);
});

test("days, budgets and times in words", () => {
  expect(["*", "0-7", "6,0", "1-5", "5,1", "MON", "1,,2", "8"].map((days) => formatCronDayWindow(days, "x"))).toEqual([
    "Every day x",
    "Every day x",
    "At weekends x",
    "On weekdays x",
    "Every Monday and Friday x",
    null,
    null,
    null,
  ]);
  const budget = (times: number | null, completed: number) => formatRepeatLabel({ times, completed });
  expect([budget(null, 3), budget(1, 0), budget(5, 3), budget(5, 5)]).toEqual([
    "No end date",
    "Once",
    "3 of 5 runs done",
    "5 of 5 runs done, ended",
  ]);
  const now = Date.parse("2026-12-30T23:30:00Z");
  const next = (instant: string) => formatNextRun(instant, "Europe/Berlin", now);
  expect(
    ["2026-12-31T06:00:00Z", "2026-12-31T23:00:00Z", "2026-12-29T23:30:00Z", "2027-01-03T08:00:00Z"].map(next),
  ).toEqual(["Today, 07:00", "Tomorrow, 00:00", "Yesterday, 00:30", "Sun, 09:00"]);
  expect([next("2027-03-01T08:00:00Z"), next("soon"), formatNextRun(undefined, "UTC")]).toEqual([
    "Mar 1, 09:00",
    "",
    "",
  ]);
});

test("zones: offsets, their disagreement within a year, and instants on their clocks", () => {
  const winter = Date.UTC(2026, 0, 1);
  expect([SHANGHAI, "America/St_Johns", "Mars/Olympus", ""].map((zone) => tzOffsetMinutesAt(zone, winter))).toEqual([
    480,
    -210,
    null,
    null,
  ]);
  const differs = (kind: string, zone: string | undefined) => offsetMismatches({ kind }, zone, "Europe/London", winter);
  // London and Lagos share a clock in summer alone.
  expect([differs("cron", "Africa/Lagos"), differs("cron", "Europe/Lisbon"), differs("cron", undefined)]).toEqual([
    true,
    false,
    false,
  ]);
  expect([differs("once", SHANGHAI), differs("cron", "Mars/Olympus")]).toEqual([false, false]);
  expect(formatInstantInZone(winter, SHANGHAI, { seconds: true, withZone: true })).toBe("（UTC+8）2026-01-01 08:00:00");
});
