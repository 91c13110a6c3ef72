import { expect, test } from "vitest";
import { randomFrom } from "#shared/random.ts";
import type { Job } from "#sim/device/schedules/store.ts";
import {
  buildTaskEditPatch,
  createScheduledTaskManualDraft,
} from "#src/components/workspace/schedule/form/manual-draft.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import { editTask, turnTask } from "#src/services/schedules/task-changes.ts";
import type { CronTask } from "#src/utils/chat-text/cron-proposals.ts";
import { describeExpiryOccurrences } from "#src/utils/schedule/occurrences.ts";
import { type OrvellJob, switchOf } from "#src/utils/schedule/job.ts";
import { dateIn, jobToTaskDraft, type TaskDraft } from "#src/utils/schedule/task-draft.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { findCronActionDone } from "./card.ts";

/** `npm run mixes -- schedules` plays many more, or one alone. */
const seeds = process.env["SCHEDULES_MIX"]?.split(",").map(Number) ?? [1, 2, 3];
const STEPS = 30;
const SESSION = "morvane:u1:main:s1";
const JOBS = "/api/v1/agent/agents/main/cron/jobs";

/** What was agreed to last. */
type Agreed = { name: string; prompt: string; schedule: string; left: number | null };
type Form = { job: OrvellJob; baseline: TaskDraft };

const leftOf = ({ repeat }: Pick<Job, "repeat">) =>
  repeat.times === null ? null : Math.max(repeat.times - repeat.completed, 0);
const heldOf = (job: Job): Agreed => ({
  name: job.name,
  prompt: job.prompt,
  schedule: job.schedule.display,
  left: leftOf(job),
});

test.each(seeds)("the device has what was agreed to last, seed %i", async (seed) => {
  const random = randomFrom(seed);
  const pick = <T,>(from: readonly T[]): T => from[random(from.length)] as T;
  const { device, client } = await chatForTest({
    sessions: [{ agent: "main", id: SESSION, title: "Tasks", turns: [] }],
  });
  const { schedules } = device;
  schedules.jobs = [];
  const jobs = createCronJobsClient(client, "main");
  const agreed = new Map<string, Agreed>();
  const windows: (Form | undefined)[] = [undefined, undefined];
  const log: string[] = [];
  const loseAnswer = (request: string) => random(4) === 0 && device.fail(request, "lost-answer");
  const clock = () => `${random(60)} ${random(24)} * * *`;

  /** Puts a card into the chat; both windows show it. */
  const propose = (nth: number): Message => {
    const createdAt = new Date().toISOString();
    const message: Message = { id: `m${nth}`, role: "agent", content: "", createdAt, agentStatus: "done" };
    useChatStore.setState({ messagesByConv: { [SESSION]: [message] } });
    return message;
  };
  const answer = (message: Message, task: CronTask, choice: string) =>
    useChatStore.getState().respondCronAction(SESSION, message.id, task, choice);

  for (let step = 0; step < STEPS; step++) {
    const job = schedules.jobs.length ? pick(schedules.jobs) : undefined;
    const before = job && agreed.get(job.id)!;
    const move = job ? pick(["create", "edit", "edit", "run", "run", "run", "open", "save", "save", "turn"]) : "create";
    log.push(`${step} ${move} ${job?.name ?? ""}`);
    if (move === "create") {
      const times = pick([null, 1, 3, 5]);
      const plan = { name: `Task ${step % 5}`, prompt: "Look", schedule: pick(["0 9 * * *", clock()]) };
      const { schedule: cronExpr, ...texts } = plan;
      const task: CronTask = { mode: "create", ...texts, cronExpr, deliver: { mode: "origin" }, status: "pending" };
      if (times !== null || random(2)) task.repeat = { times, completed: 0 };
      const message = propose(step);
      // Within a minute nobody can tell the clocks of device and computer apart: an equal task is this one.
      const isThere = schedules.jobs.some(
        (one) =>
          JSON.stringify({ ...heldOf(one), left: one.repeat.times }) === JSON.stringify({ ...plan, left: times }),
      );
      const done = await findCronActionDone(client, SESSION, task, message.createdAt);
      expect(done !== undefined && !isThere, log.join("\n")).toBe(false);
      if (random(4) === 0) await answer(message, task, "cancel");
      else {
        loseAnswer(`POST ${JOBS}`);
        const known = new Set(schedules.jobs);
        await answer(message, task, "confirm");
        // A second window still shows the question.
        await answer(message, task, pick(["confirm", "cancel"]));
        const made = schedules.jobs.filter((one) => !known.has(one));
        expect(made.length, log.join("\n")).toBe(isThere ? 0 : 1);
        for (const one of made) agreed.set(one.id, { ...plan, left: times });
      }
    } else if (job && before && move === "edit") {
      const name = pick([undefined, `Renamed ${step}`]);
      const schedule = pick([undefined, clock()]);
      // An agent that doesn't know how often it has run says how often it shall run from now on.
      const more = pick([undefined, null, 2, 4]);
      const times = more && job.repeat.completed >= more ? more : more && more + job.repeat.completed;
      const task: CronTask = {
        mode: "edit",
        jobId: job.id,
        name: name ?? job.name,
        deliver: { mode: "origin" },
        ...(schedule && { cronExpr: schedule }),
        ...(times !== undefined && { repeat: { times, completed: 0 } }),
      };
      const wanted: Agreed = {
        ...before,
        ...(name && { name }),
        ...(schedule && { schedule }),
        ...(more !== undefined && { left: more }),
      };
      const message = propose(step);
      const isDone = (await findCronActionDone(client, SESSION, task, message.createdAt)) !== undefined;
      expect(isDone, log.join("\n")).toBe(JSON.stringify(wanted) === JSON.stringify(before));
      if (random(4) === 0) await answer(message, task, "cancel");
      else {
        loseAnswer(`PATCH ${JOBS}/${job.id}`);
        await answer(message, task, "confirm");
        await answer(message, task, "confirm");
        agreed.set(job.id, wanted);
      }
    } else if (job && before && move === "run") {
      if (!job.enabled) continue;
      await schedules.run(job, { isPlanned: true });
      schedules.planAll();
      if (before.left !== null) agreed.set(job.id, { ...before, left: Math.max(before.left - 1, 0) });
    } else if (job && before && move === "turn") {
      if (before.left === 0) continue;
      const now = await jobs.get(job.id);
      loseAnswer(`POST ${JOBS}/${job.id}/${switchOf(now)}`);
      await turnTask(client, "main", job.id, switchOf(now));
    } else if (job && move === "open") {
      const now = await jobs.get(job.id);
      const baseline = jobToTaskDraft(now);
      windows[random(2)] = baseline ? { job: now, baseline } : undefined;
    } else if (move === "save") {
      const at = random(2);
      const form = windows[at];
      const held = form && agreed.get(form.job.id);
      if (!held) continue;
      windows[at] = undefined;
      const { baseline } = form;
      const time = pick([baseline.time, "06:30", "21:15"]);
      const until = pick<Partial<TaskDraft>>([
        {},
        {},
        { hasExpiryDate: true, expiryDate: dateIn(1 + random(9), new Date()) },
        { hasExpiryDate: false, isEndless: !baseline.hasExpiryDate },
      ]);
      const draft = { ...baseline, name: pick([baseline.name, `Form ${step}`]), time, ...until };
      const [hour = 0, minute = 0] = time.split(":").map(Number);
      const runs = describeExpiryOccurrences(draft, { hour, minute }, draft.expiryDate, new Date());
      // The form says so at its field.
      if (draft.hasExpiryDate && runs.kind !== "ok") continue;
      const patch = buildTaskEditPatch({ ...createScheduledTaskManualDraft(), job: form.job, draft, baseline });
      log.push(`  ${JSON.stringify(patch)}`);
      if (!Object.keys(patch).length) continue;
      loseAnswer(`PATCH ${JOBS}/${form.job.id}`);
      await editTask(client, "main", form.job, patch);
      const isMoved = time !== baseline.time;
      const isUntilChanged = Object.entries(until).some(
        ([field, value]) => (baseline[field as keyof TaskDraft] ?? false) !== value,
      );
      const { times = null } = form.job.repeat ?? {};
      const isEnded = times !== null && form.job.repeat!.completed >= times;
      const left = draft.hasExpiryDate
        ? isMoved || isUntilChanged
          ? (runs as { count: number }).count
          : held.left
        : isUntilChanged
          ? null
          : isMoved && isEnded
            ? times
            : held.left;
      const name = draft.name === baseline.name ? held.name : draft.name;
      agreed.set(form.job.id, { ...held, name, left, ...(isMoved && { schedule: `${minute} ${hour} * * *` }) });
    }
    const held = Object.fromEntries(schedules.jobs.map((one) => [one.id, heldOf(one)]));
    expect(held, log.join("\n")).toEqual(Object.fromEntries(agreed));
  }
});
