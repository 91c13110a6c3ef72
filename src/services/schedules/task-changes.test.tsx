import { expect, onTestFinished, test } from "vitest";
import { t } from "#src/i18n/index.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { orvellJob } from "#src/utils/schedule/job.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { until } from "#test/support/until.ts";
import type { LocalServerClient } from "../local-server/index.ts";
import { createCronJobsClient, type NewJob } from "../local-server/domains/cron-jobs.ts";
import {
  changeTask,
  createTask,
  editTask,
  isAsWanted,
  isUnclear,
  removeTask,
  retryRun,
  startTask,
  turnTask,
} from "./task-changes.ts";

const CHAT = "morvane:u1:main:plans";
const water: NewJob = {
  name: "Water",
  prompt: "Water the plants",
  schedule: "0 9 * * *",
  deliver: "origin",
  origin: { platform: "morvane_agent", chat_id: CHAT, chat_name: "" },
};
type Device = Awaited<ReturnType<typeof clientForTest>>["device"];

/** What the user does, again when it fails, and what the device must then have. */
const flow =
  (
    work: (client: LocalServerClient, isAgain: boolean) => Promise<unknown>,
    state: (device: Device) => unknown,
    wanted: unknown,
  ) =>
  async () => {
    const { client, device, world } = await clientForTest();
    await createCronJobsClient(client, "main").create({
      ...water,
      name: "Tea",
      origin: { ...water.origin, chat_id: "x" },
    });
    return {
      world,
      play: () => work(client, false).catch(() => work(client, true)),
      wrong: () => {
        const held = JSON.stringify(state(device));
        return held === JSON.stringify(wanted) ? undefined : held;
      },
    };
  };

const tea = async (client: LocalServerClient) => (await createCronJobsClient(client, "main").list(true))[0]!;

test("whatever answer is lost, the device has each task once, and each start is one run", async () => {
  const isMade = (job: { origin?: { chat_id?: string } }) => job.origin?.chat_id === CHAT;
  const creates = flow(
    (client, mayExist) => createTask(client, "main", water, { isMade, mayExist }),
    ({ schedules }) => schedules.jobs.map(({ name }) => name),
    ["Tea", "Water"],
  );
  const changes = flow(
    async (client) => changeTask(client, "main", (await tea(client)).id, { schedule: "0 10 * * *" }),
    ({ schedules }) => schedules.jobs.map(({ schedule }) => schedule.display),
    ["0 10 * * *"],
  );
  const starts = flow(
    async (client, isAgain) => {
      const job = await tea(client);
      return isAgain && job.last_run_at ? undefined : startTask(client, "main", job);
    },
    // One that is still under way is a run, too.
    ({ schedules }) => schedules.runs.length + schedules.jobs.filter((job) => schedules.since(job)).length,
    1,
  );
  const pauses = flow(
    async (client) => turnTask(client, "main", (await tea(client)).id, "pause"),
    ({ schedules }) => schedules.jobs.map(({ enabled }) => enabled),
    [false],
  );
  const removes = flow(
    async (client) => {
      const job = await tea(client);
      return job && removeTask(client, "main", job.id);
    },
    ({ schedules }) => schedules.jobs.length,
    0,
  );
  for (const begin of [creates, changes, starts, pauses, removes]) expect(await eachCut(begin)).toEqual([]);
});

test("a lost answer that the device can tell of is no failure", async () => {
  const { client, device } = await clientForTest();
  const path = "POST /api/v1/agent/agents/main/cron/jobs";
  device.fail(path, "lost-answer");
  const isMade = () => true;
  const job = await createTask(client, "main", water, { isMade });
  device.fail(`${path}/:id/run`, "lost-answer");
  expect((await startTask(client, "main", job)).runStatus).toBe("started");
  // What was filled in otherwise since then is what the device holds in the end.
  await createTask(client, "main", { ...water, name: "Rain", repeat: 3 }, { isMade, mayExist: true });
  expect(device.schedules.jobs.map(({ name, repeat }) => [name, repeat.times])).toEqual([["Rain", 3]]);
});

test("nobody says of a run that it hasn't begun while the task tells only of those that have ended", async () => {
  const { client, device } = await clientForTest();
  const job = await createCronJobsClient(client, "main").create(water);
  const path = "/api/v1/agent/agents/main/cron/jobs/:id";
  device.fail(`POST ${path}/run`, "gave-up");
  device.fail(`GET ${path}`, { status: 200, json: { code: 200, data: { job } } });
  expect(await startTask(client, "main", job).catch(isUnclear)).toBe(true);
});

test("runs that a task has had while its form was open aren't taken from it", async () => {
  const { client, device } = await clientForTest();
  const began = await createCronJobsClient(client, "main").create({ ...water, repeat: 5 });
  const [held = expect.fail()] = device.schedules.jobs;
  held.repeat.completed = 2;
  await editTask(client, "main", began, { repeat: { times: 5, completed: 0 } });
  expect(device.schedules.jobs[0]?.repeat).toMatchObject({ times: 7, completed: 2 });
});

test("of two who change a task's text from the same form the words of both stay, and the second one hears of it", async () => {
  const { client, device } = await clientForTest();
  const began = await createCronJobsClient(client, "main").create({ ...water, prompt: "Water the plants\nAsk Eve" });
  const told: string[] = [];
  const tell = (text: string) => told.push(text);
  onTestFinished(showNoticesWith({ info: tell, warning: tell, error: tell }));
  await editTask(client, "main", began, { prompt: "Water the plants\nAsk Eve\nFeed the cat" });
  await editTask(client, "main", began, { prompt: "Water the roses\nAsk Eve" });
  const both = "Water the roses\nAsk Eve\nFeed the cat";
  expect([device.schedules.jobs[0]?.prompt, told]).toEqual([both, []]);
  await editTask(client, "main", began, { prompt: "Water the trees\nAsk Eve" });
  expect([device.schedules.jobs[0]?.prompt, told]).toEqual([`Water the trees\n${both}`, [t("common:bothTexts")]]);
});

test("a task with new runs that stays switched off isn't told as saved", async () => {
  const { client, device } = await clientForTest();
  const began = await createCronJobsClient(client, "main").create({ ...water, repeat: 1 });
  const ended = { enabled: false, state: "completed", repeat: { times: 1, completed: 1 } };
  const job = Object.assign(device.schedules.jobs[0] ?? expect.fail(), ended);
  const path = "/api/v1/agent/agents/main/cron/jobs/:id";
  device.fail(`PATCH ${path}`, { status: 200, json: { code: 200, data: { job } } });
  device.fail(`POST ${path}/resume`, { status: 409, json: { code: 409, msg: "it has ended" } });
  await expect(editTask(client, "main", began, { repeat: { times: 3, completed: 1 } })).rejects.toThrow("switched off");
});

test("a failed run that another window has repeated isn't repeated again", async () => {
  const { client, device } = await clientForTest();
  const { schedules } = device;
  const job = await createCronJobsClient(client, "main").create(water);
  const ended = (count: number) =>
    until(() => schedules.runs.length === count && !schedules.since(schedules.jobs[0] ?? expect.fail()));
  await startTask(client, "main", job);
  await ended(1);
  const [{ output_file: failed } = expect.fail()] = schedules.runs;
  await retryRun(client, "main", job.id, failed);
  await ended(2);
  expect(await retryRun(client, "main", job.id, failed)).toMatchObject({ runStatus: "retried_already" });
  expect(schedules.runs).toHaveLength(2);
});

test.each([
  ["0 9 * * *", "0 9 * * 1", false],
  ["0 9 * * 5", "0 9 5 * *", false],
  ["*/5 * * * *", "5 * * * *", false],
  ["0 9 * * *", "0 9 * * *", true],
  ["once at 2026-05-26T10:30:00Z", "2026-05-26T12:30:00+02:00", true],
])("a task that runs by %j is as one by %j: %s", (display, schedule, isSame) => {
  expect(isAsWanted(orvellJob({ id: "j", schedule: { display } })!, { schedule })).toBe(isSame);
});
