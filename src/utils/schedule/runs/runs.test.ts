import { expect, test } from "vitest";
import { classifyRunFailure, runFailureText } from "./run-failure.ts";
import { cronRunVerdict, extractCronResponseSnippet, taskRunResultBody } from "./run-document.ts";
import { formatShortRunTime, taskRunPresentation } from "./run-presentation.ts";
import { type CronRun, findRunOutputForLocator, readCronRunsPage } from "./run-records.ts";
import {
  buildCronRunFilterOptions,
  groupCronRunsByDay,
  loadCronRunWindow,
  type RunTarget,
  runDateTime,
  sortCronRuns,
} from "./run-window.ts";

const document = (response: string | null, { title = "", header = "", after = "" } = {}) =>
  `# Cron Job: Water${title}\n\n**Run Time:** 2026-01-01 07:00:00\n${header}\n${response === null ? "" : `\n## Response\n\n${response}\n`}${after}`;
const ERROR = "\n## Error\n\n```\nboom\n```\n";
const UNSENT = "\n## Delivery Error\n\n```\nno way\n```\n";

const replies = [
  "Done.",
  "## Summary\n\nAll wet.",
  "# Report\n\n## Error handling\n\nNothing was wrong.",
  "The log says:\n\n```\n## Error\n**Status:** failed: no\n```\n\nThat was yesterday.",
  "**Status:** silent is what the pump says.\n\n### Error\nnone",
  "A list:\n\n- **Status:** failed: the old pump\n- all others fine",
  "x".repeat(5_000_000),
];

// What a reader would say, whatever the reply is about: 7 replies, each with 13 ends.
test.each(replies.map((reply) => [reply.slice(0, 30), reply]))("a run that answers %j", (_, reply) => {
  const verdict = (end: string, more = {}) => cronRunVerdict(document(reply + end, more));
  const failed = (error?: string) => ({ verdict: "failed", error });
  expect([
    verdict("").verdict,
    verdict("\n\n**Status:** ok").verdict,
    verdict("\n\nStatus: OK").verdict,
    verdict("\n\n**Status:** failed: no water"),
    verdict("\n\n**Status:** failed"),
    verdict("\n\n**Status:** ok\nAnd more.").verdict,
    verdict("", { header: "**Status:** completed" }).verdict,
    verdict("", { header: "**Status:** silent" }).verdict,
    verdict("\n\n**Status:** ok", { header: "**Status:** silent" }).verdict,
    verdict("", { title: " (FAILED)", after: ERROR }),
    verdict("", { after: ERROR }),
    verdict("\n\n**Status:** ok", { after: UNSENT }),
    verdict("", { header: "**Status:** script failed\n\nexit 3" }),
  ]).toEqual([
    "executed",
    "success",
    "success",
    failed("no water"),
    failed(""),
    "executed",
    "success",
    "skipped",
    "skipped",
    failed("boom"),
    failed("boom"),
    { verdict: "delivery_failed", error: "no way" },
    failed("exit 3"),
  ]);
});

test.each([
  ["no reply", document(null), "executed", null],
  ["nothing at all", "", "executed", null],
  ["a failure without a reply", document(null, { title: " (FAILED)", after: ERROR }), "failed", null],
  ["a task whose name speaks of failures", document("Fine.", { title: " (FAILED) mails" }), "executed", "Fine."],
  ["an empty reply", document("(empty)"), "executed", ""],
  ["silence", document("[SILENT]\n\n**Status:** ok"), "success", ""],
  [
    "a heading of its own behind its status",
    document("Ok.\n**Status:** ok\n\n## Notes\n\nDry."),
    "success",
    "Ok.\n**Status:** ok\n\n## Notes\n\nDry.",
  ],
  [
    "a last section about errors",
    document("Fine.\n\n## Error\n\nnone\n\n**Status:** ok"),
    "success",
    "Fine.\n\n## Error\n\nnone",
  ],
])("%s", (_, content, verdict, body) => {
  expect([cronRunVerdict(content).verdict, taskRunResultBody(content)]).toEqual([verdict, body]);
});

test("a snippet is cut, and says when there is nothing", () => {
  expect(extractCronResponseSnippet(document("a".repeat(601)))).toBe(`${"a".repeat(600)}...`);
  expect(extractCronResponseSnippet(document("**Status:** ok"))).toBe("(empty)");
});

test("a result that arrived in one place and not in the other still counts as done", () => {
  const card = { status: "delivery_failed" as const, delivery: [{ target: "origin", status: "failed" as const }] };
  const shown = (content: string, more: object = {}) =>
    taskRunPresentation({ content, card: { ...card, ...more } } as never);
  expect(shown(document("Wet.\n\n**Status:** ok", { after: UNSENT }))).toEqual({
    status: "success",
    deliveryFailed: true,
    body: "Wet.",
  });
  expect(shown(document("Wet.", { after: UNSENT })).status).toBe("executed");
  expect(shown(document("Wet."), { status: "success", delivery: [] })).toMatchObject({
    status: "success",
    deliveryFailed: false,
  });
  expect(shown(document("Dry.\n\n**Status:** failed: no water"))).toMatchObject({
    error: "no water",
    errorFromAgent: true,
  });
});

test.each([
  ["", "generic"],
  ["agent produced no output", "emptyResponse"],
  ["BLOCKED by policy", "blocked"],
  ["platform slack is not configured", "channelUnavailable"],
  ["not enabled: channel slack", "channelUnavailable"],
  [`channel ${"x".repeat(90)} not configured`, undefined],
  ["channel a; not configured", undefined],
  ["model not configured", "modelNotConfigured"],
  ["api key missing", "generic"],
  ["no delivery target", "noTarget"],
  ["delivery failed: HTTP 429", "deliveryFailed"],
  ["HTTP 402", "insufficientCredits"],
  ["user_credits_insufficient: no", "insufficientCredits"],
  ["error 14029", undefined],
  ["credit balance is too low", "insufficientCredits"],
  ["credit balance unknown, timeout", "generic"],
  ["EOF", "network"],
  ["unexpected EOF", undefined],
  ["http: unexpected EOF", "network"],
  ["rate_limit", "rateLimited"],
  ["503 after timeout", "upstream"],
  ["idle for 600 s", "timeout"],
  ["retries exhausted", "generic"],
  ["the moon is full", undefined],
] as const)("%j is a failure of the kind %s", (reason, key) => {
  expect(classifyRunFailure(reason)?.key).toBe(key);
});

test("words of the device stay hidden, those of the agent are read", () => {
  expect([
    runFailureText("Script exited with code -9", false),
    runFailureText("KeyError: 'a'", false),
    runFailureText("Task failed: the pump is dry", false),
    runFailureText("the pump is dry", true),
    runFailureText(undefined, true),
  ]).toEqual([
    "A script in the task ended with error -9.",
    "It didn’t work.",
    "the pump is dry",
    "the pump is dry",
    "It didn’t work.",
  ]);
});

test("a task whose name ends like the runtime's mark has failed only with the mark behind it", () => {
  const verdict = (title: string) => cronRunVerdict(document("Done.", { title }), "Water (FAILED)").verdict;
  expect([verdict(" (FAILED)"), verdict(" (FAILED) (FAILED)")]).toEqual(["executed", "failed"]);
});

test("times of runs are short", () => {
  const now = Date.parse("2026-01-09T12:00:00Z");
  const short = (created_at: string) =>
    formatShortRunTime({ filename: "2026-01-01_07-00-00.md", created_at }, "UTC", now);
  expect(
    ["2026-01-09T07:05:00Z", "2026-01-08T23:30:00Z", "2026-01-05T07:05:00Z", "2026-01-01T07:05:00Z", "?"].map(short),
  ).toEqual(["7:05", "Yesterday 23:30", "Mon 7:05", "1/1 7:05", "2026-01-01 07:00:00"]);
  const inTokyo = runDateTime(Date.parse("2026-01-09T20:05:07Z"), "Asia/Tokyo");
  expect([runDateTime(0), runDateTime(-5), inTokyo]).toEqual(["--", "--", "2026-01-10 05:05:07"]);
});

const run = (job: string, at: number, id = `${job}-${at}`): CronRun =>
  readCronRunsPage({ runs: [{ run_id: id, job_id: job, agent_id: "main", finished_at: at * 1e12 }] }).runs[0]!;

test("records of a device are taken as far as they can be read", () => {
  const page = readCronRunsPage({
    runs: [{ run_id: "r", job_id: "j", agent_id: "a", session_id: "morvane:u:b:x", delivery: 5 }, { run_id: "s" }, 7],
    facets: [{ agent_id: "a", job_id: "j", count: -3 }, {}],
    next_cursor: "",
  });
  expect([page.runs[0]?.session_id, page.runs.length, page.facets, page.nextCursor]).toEqual([
    "",
    1,
    [{ agent_id: "a", job_id: "j", name: "", count: 0 }],
    null,
  ]);
  const output = (minutes: number) => ({
    filename: `${minutes}`,
    content: "",
    created_at: new Date(1e12 + minutes * 60_000).toISOString(),
  });
  const near = (...minutes: number[]) => findRunOutputForLocator(minutes.map(output), { finishedAt: 1e12 })?.filename;
  expect([near(11, -11), near(-3, 3), near(3, -3), near(10)]).toEqual([undefined, "-3", "3", "10"]);
});

/** A device with the runs of some tasks, which counts what it is asked. */
function deviceWith(runs: CronRun[], { pageSize = 5, repeats = false } = {}) {
  const asked: string[] = [];
  const load = ({ key, filter }: RunTarget, cursor: string | null) => {
    asked.push(key);
    const own = sortCronRuns(runs.filter(({ job_id }) => !filter.jobId || job_id === filter.jobId));
    const start = cursor ? own.findIndex(({ run_id }) => run_id === cursor) + 1 : 0;
    const page = own.slice(start, start + pageSize);
    const more = start + page.length < own.length ? page.at(-1)!.run_id : null;
    return Promise.resolve({ runs: page, facets: [], skipped: [], nextCursor: repeats && cursor ? cursor : more });
  };
  return { asked, load };
}
const target = (jobId: string): RunTarget => ({ key: jobId, filter: { agentId: "main", jobId } });

test("a busy task never pushes a quiet one's newer run out of place, and a quiet one isn't asked for nothing", async () => {
  for (let seed = 1; seed <= 60; seed++) {
    const random = (most: number) => (seed = (seed * 48_271) % 2_147_483_647) % most;
    const start = seed;
    const runs = ["a", "b", "c"].flatMap((job) =>
      Array.from({ length: random(30) }, (_, at) => run(job, 1 + random(40) / 100, `${job}${at}`)),
    );
    const { load } = deviceWith(runs);
    const targets = ["a", "b", "c"].map(target);
    const all = sortCronRuns(runs).map(({ run_id }) => run_id);
    let shown = await loadCronRunWindow(targets, 7, load);
    // New runs come while one reads on.
    for (let count = 7; count < 100; count += 9) {
      expect(shown.runs.slice(0, shown.visibleCount).map(({ run_id }) => run_id)).toEqual(all.slice(0, count));
      shown = await loadCronRunWindow(targets, count + 9, load, shown);
    }
    seed = start;
  }
  const busy = Array.from({ length: 50 }, (_, at) => run("busy", 2 - at / 100));
  const { asked, load } = deviceWith([...busy, run("quiet", 1.1), run("quiet", 1.05), run("quiet", 1)]);
  await loadCronRunWindow([target("busy"), target("quiet")], 20, load);
  expect(asked.filter((key) => key === "quiet")).toHaveLength(1);
});

test("a device that repeats a page ends the list", async () => {
  const runs = Array.from({ length: 30 }, (_, at) => run("a", 2 - at / 100));
  const { asked, load } = deviceWith(runs, { repeats: true });
  const shown = await loadCronRunWindow([target("a")], 25, load);
  expect([shown.runs.length, asked.length, shown.nextCursors]).toEqual([10, 2, { a: null }]);
  expect((await loadCronRunWindow([], 20, load)).visibleCount).toBe(0);
});

test("days and tasks stand in one order", () => {
  const days = groupCronRunsByDay([run("a", 0), run("b", 1), run("a", 1), run("c", 1.5)]);
  expect(days.map(({ runs }) => runs.map(({ run_id }) => run_id))).toEqual([["c-1.5"], ["a-1", "b-1"], ["a-0"]]);
  const facet = (name: string, count: number, last_finished_at?: number) => ({
    agent_id: "a",
    job_id: name,
    name,
    count,
    ...(last_finished_at && { last_finished_at }),
  });
  const names = buildCronRunFilterOptions([facet("x", 9), facet("b", 1, 5), facet("a", 1, 5), facet("c", 2, 5)]);
  expect(names.map(({ name }) => name)).toEqual(["c", "a", "b", "x"]);
});
