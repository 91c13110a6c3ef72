import { afterEach, beforeEach, expect, test } from "vitest";
import { type OrvellJob, orvellJob } from "./job.ts";
import { describeExpiryOccurrences, futureOccurrences, parseLocalDate } from "./occurrences.ts";
import { buildSchedule, jobToTaskDraft, type TaskDraft, taskDraftToUpdate } from "./task-draft.ts";
import { learnDeviceTimezone } from "./zones.ts";

const ZONE = "Europe/Berlin";
const NOW = new Date("2026-04-15T10:00:00Z"); // a Wednesday, noon in Berlin
beforeEach(() => learnDeviceTimezone(ZONE));
afterEach(() => learnDeviceTimezone(undefined));

const job = (expr: string, more: object = {}): OrvellJob =>
  orvellJob({ id: "j", name: "Water", prompt: "Go", schedule: { kind: "cron", expr, display: expr }, ...more })!;
const draftOf = (of: OrvellJob): TaskDraft => jobToTaskDraft(of, NOW)!;
const changed = (of: OrvellJob, change: Partial<TaskDraft>) =>
  taskDraftToUpdate({ ...draftOf(of), ...change }, draftOf(of), of, NOW);
const once = (run_at: string, more: object = {}) =>
  job("", { schedule: { kind: "once", run_at, display: run_at }, repeat: { times: 1, completed: 0 }, ...more });

test.each([
  ["0 9 * * 1-5", { scheduleKind: "weekly", time: "09:00", weekdays: ["1", "2", "3", "4", "5"] }],
  ["5 18 1,15 * *", { scheduleKind: "monthly", time: "18:05", monthDays: ["1", "15"] }],
  ["0 9 * * *", { scheduleKind: "daily", hasExpiryDate: false, expiryDate: "2026-04-22" }],
  ...["0 9 * * */2", "0 9,18 * * *", "*/30 * * * *", "0 9 * 1 *", "0 9 1 * 1", "0 9 * * 7", "0 9 * * MON", "x"].map(
    (expr): [string, null] => [expr, null],
  ),
])("%j in the form: %j", (expr, shown) => {
  const draft = jobToTaskDraft(job(expr), NOW);
  if (shown) expect(draft).toMatchObject(shown);
  else expect(draft).toBeNull();
});

test("dates that no calendar has are none", () => {
  const dates = ["2025-02-29", "2025-13-01", "2024-02-29", "2024-2-9"];
  expect(dates.map((date) => parseLocalDate(date) !== null)).toEqual([false, false, true, false]);
});

test("runs come by the clock of their zone, on days that there are", () => {
  const first = (kind: "daily" | "monthly", hour: number, monthDays: string[] = []) =>
    futureOccurrences({ scheduleKind: kind, weekdays: [], monthDays }, { hour, minute: 0 }, NOW, ZONE)
      .next()
      .value?.toISOString();
  expect([first("daily", 9), first("daily", 13), first("monthly", 9, ["31"])]).toEqual([
    "2026-04-16T07:00:00.000Z",
    "2026-04-15T11:00:00.000Z",
    "2026-05-31T07:00:00.000Z",
  ]);
  const until = (date: string) =>
    describeExpiryOccurrences(draftOf(job("0 9 * * *")), { hour: 9, minute: 0 }, date, NOW, ZONE);
  expect(["2026-04-14", "2026-04-15", "2026-04-18", "2030-01-01", "soon"].map(until)).toEqual([
    { kind: "past" },
    { kind: "beforeFirstRun" },
    { kind: "ok", count: 3 },
    { kind: "tooMany" },
    { kind: "invalidDate" },
  ]);
});

const limited = job("0 9 * * *", { repeat: { times: 10, completed: 3 } });
const endless = job("0 9 * * *", { repeat: { times: 1_000_000_000, completed: 3 } });
const ended = job("0 9 * * *", { repeat: { times: 3, completed: 3 } });
const done = once("2026-04-01T08:00:00Z", { repeat: { times: 1, completed: 1 } });

test("remaining runs are a last day, where they can be counted", () => {
  expect([limited, endless, ended].map((one) => draftOf(one).hasExpiryDate)).toEqual([true, false, false]);
  expect(draftOf(limited).expiryDate).toBe("2026-04-22");
});

test.each<[string, OrvellJob, Partial<TaskDraft>, object]>([
  ["nothing", limited, {}, {}],
  ["blanks around the name", limited, { name: " Water " }, {}],
  ["the text", limited, { prompt: "Stop" }, { prompt: "Stop" }],
  ["the time", limited, { time: "14:00" }, { schedule: "0 14 * * *", repeat: { times: 11, completed: 3 } }],
  ["the last day", limited, { expiryDate: "2026-04-17" }, { repeat: { times: 5, completed: 3 } }],
  ["the end", limited, { hasExpiryDate: false }, { repeat: { times: null, completed: 3 } }],
  ["the time of one with a billion runs", endless, { time: "10:00" }, { schedule: "0 10 * * *" }],
  ["the text of one that has ended", ended, { prompt: "Stop" }, { prompt: "Stop" }],
  [
    "the time of one that has ended",
    ended,
    { time: "10:00" },
    { schedule: "0 10 * * *", repeat: { times: 6, completed: 3 } },
  ],
  ["the end of one that has ended", ended, { isEndless: true }, { repeat: { times: null, completed: 3 } }],
  [
    "once into daily",
    done,
    { scheduleKind: "daily", time: "10:00" },
    { schedule: "0 10 * * *", repeat: { times: null, completed: 1 } },
  ],
  ["the name of what happened once", done, { name: "Tea" }, { name: "Tea" }],
])("changing %s sends that alone", (_, of, change, patch) => {
  expect(changed(of, change)).toEqual(patch);
});

test("what happened once happens again on its new day, and never in the past", () => {
  const next = { onceDate: "2026-04-20", time: "10:00" };
  const at = new Date(2026, 3, 20, 10).toISOString();
  expect(changed(done, next)).toEqual({ schedule: at, repeat: { times: 2, completed: 1 } });
  expect(() => changed(done, { time: "07:00" })).toThrow("SCHEDULE_IN_PAST");
  expect(() => changed(limited, { name: " " })).toThrow("INVALID_TASK_DRAFT");
  expect(() => buildSchedule({ ...draftOf(limited), scheduleKind: "weekly", weekdays: [] })).toThrow();
});
