import { expect, test } from "vitest";
import { i18n } from "#src/i18n/schedule.ts";
import { formatScheduleFrequency } from "./schedule-frequency.ts";

test.for([
  ["EVERY 2 H", "Every 2 hours"],
  ["every 60m", "Every hour"],
  ["every 30m", "Every 30 minutes"],
  ["every 0m", ""],
  ["0 9 * * *", "Every day"],
  ["0 9 * * 0-7", "Every day"],
  ["0 9 * * 1-5", "On weekdays"],
  ["0 9 * * 6,7", "At weekends"],
  ["30 18 * * 5", "Every Friday"],
  ["30 18 * * 3,1", "Every Monday and Wednesday"],
  ["0 9 1 * *", ""],
  ["*/15 9 * * *", ""],
  ["0 9 * * MON", ""],
  ["once at 2026-05-26T10:30", ""],
  ["", ""],
])("%j happens: %s", ([schedule, frequency]) => {
  expect(formatScheduleFrequency(schedule!, i18n.getFixedT("en", "schedule"), "en")).toBe(frequency);
});
