import { Cron } from "croner";
import { expect, test } from "vitest";
import { orvellJob } from "./job.ts";
import { scheduleToHuman } from "./schedule-text.ts";
import { jobToTaskDraft } from "./task-draft.ts";
import { formatInstantInZone } from "./zones.ts";

const clocks = ["0 9", "30 1", "45 23", "0 0", "15 12"];
const days = [
  "* * *",
  "* * 1",
  "* * 1-5",
  "* * 0,6",
  "* * 7",
  "* * 0-7",
  "* * 3,1",
  "* * MON",
  "1 * *",
  "1,15 * *",
  "31 * *",
  "* 1 *",
  "1 * 1",
  "*/2 * *",
];
const others = [
  "* * * * *",
  "*/15 * * * *",
  "*/7 * * * *",
  "0 * * * *",
  "5 */2 * * *",
  "0 9,18 * * *",
  "0 9-17 * * 1-5",
  "30 8-18/2 * * *",
  "@daily",
  "0 0 9 * * *",
  "99 9 * * *",
];
const schedules = [...clocks.flatMap((clock) => days.map((rest) => `${clock} ${rest}`)), ...others];
const zones = ["UTC", "Europe/Berlin", "Asia/Shanghai", "Asia/Kolkata", "America/St_Johns", "Pacific/Auckland"];
const now = Date.UTC(2026, 5, 3, 10);

const dayOf = (name: string) =>
  ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"].indexOf(name);
/** The weekdays that a sentence names; undefined where it names none. */
function daysIn(text: string): number[] | undefined {
  if (text.startsWith("On weekdays")) return [1, 2, 3, 4, 5];
  if (text.startsWith("At weekends")) return [0, 6];
  const named = text
    .match(/\w+day\b/g)
    ?.map(dayOf)
    .filter((day) => day >= 0);
  return named?.length ? named : undefined;
}

test("every schedule names the moments at which it runs, in the list and in the form, or stands as it was written", () => {
  const wrong: string[] = [];
  let told = 0;
  for (const expr of schedules)
    for (const timezone of zones)
      for (const shown of zones) {
        const next = runsOf(expr, timezone);
        const job = orvellJob({
          id: "j",
          schedule: { kind: "cron", expr, display: expr },
          schedule_display: `as written: ${expr}`,
          timezone,
          ...(next[0] && { next_run_at: next[0].toISOString() }),
        })!;
        const text = scheduleToHuman(job, shown);
        const clocks = text.match(/\d\d:\d\d/g);
        if (text.includes("Invalid") || text.includes("NaN")) wrong.push(`${expr} ${timezone}: ${text}`);
        // A sentence that names a zone speaks of the clocks there.
        const named = /\(([^()]+)\)$/.exec(text)?.[1]?.replaceAll(" ", "_");
        const seen = next.map((run) => formatInstantInZone(run.getTime(), named ?? shown));
        if (clocks && !text.startsWith("as written")) {
          told++;
          const weekdays = daysIn(text);
          const isRight = seen.every(
            (run) =>
              clocks.includes(run.slice(11)) && (weekdays?.includes(new Date(run.slice(0, 10)).getUTCDay()) ?? true),
          );
          if (!isRight) wrong.push(`${expr} of ${timezone} in ${shown}: ${text}, but ${seen[0]}`);
        }
        const draft = jobToTaskDraft(job, new Date(now));
        const own = next.map((run) => formatInstantInZone(run.getTime(), timezone));
        if (draft && !own.every((run) => run.endsWith(draft.time)))
          wrong.push(`${expr} in the form: ${draft.time}, but ${own[0]}`);
      }
  expect(wrong).toEqual([]);
  expect(told).toBeGreaterThan(1000);
});

/** The next week's runs, between two changes of the clock. */
function runsOf(expr: string, timezone: string): Date[] {
  try {
    return new Cron(expr, { timezone, paused: true }).nextRuns(7, new Date(now));
  } catch {
    return [];
  }
}
