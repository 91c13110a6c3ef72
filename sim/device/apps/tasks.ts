import { Cron } from "croner";
import { Listeners } from "#shared/listeners.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import { type Device, keptFor } from "../device.ts";
import { rememberedFor } from "../remembered.ts";
import { type Job, schedulesOf } from "../schedules/store.ts";
import type { StreamEvent } from "../streamed.ts";
import type { SimulatedApp } from "./apps.ts";
import { appAgentOf } from "./beside.ts";

type Run = { at: string; status: "ok" | "failed" | "skipped"; error: string; attempts: number };
type Task = {
  spec_id: string;
  name: string;
  executor: "app" | "agent";
  trigger: string;
  schedule: string;
  timezone: string;
  next_run_at: string;
  event: string;
  event_path: string;
  last_run_at: string;
  last_result: string;
  last_error: string;
  recent_runs: Run[];
  active_run?: { started_at: string; triggered_at: string; phase: "queued" | "running" };
};
type Board = { tasks: Task[]; jobs: Map<Task, Job | undefined>; watchers: Listeners };

const HOUR = 3_600_000;

const plain = { executor: "app", trigger: "schedule", schedule: "", timezone: "", event: "", event_path: "" } as const;

function seeds(device: Device, app: SimulatedApp): Task[] {
  const ago = (hours: number) => new Date(device.world.now() - hours * HOUR).toISOString();
  const withRuns = (task: Partial<Task>, ...recent_runs: Run[]): Task => {
    const [last] = recent_runs;
    return {
      ...plain,
      spec_id: "",
      name: "",
      next_run_at: "",
      last_run_at: last?.at ?? "",
      last_result: last?.status ?? "",
      last_error: last?.error ?? "",
      ...task,
      recent_runs,
    };
  };
  const ok = (hours: number): Run => ({ at: ago(hours), status: "ok", error: "", attempts: 1 });
  /** When such a schedule is next due, and when it was before, the last time first. */
  const turnsOf = (schedule: string, timezone: string) => {
    const cron = new Cron(schedule, { timezone, paused: true });
    const now = new Date(device.world.now());
    const before = cron.previousRuns(3, now).map((date) => date.toISOString());
    return { task: { schedule, timezone, next_run_at: cron.nextRun(now)?.toISOString() ?? "" }, before };
  };
  if (app.name === "household-budget") {
    const daily = turnsOf("0 7 * * *", "Europe/Berlin");
    const monthly = turnsOf("0 18 1 * *", "Europe/Berlin");
    const [today = "", yesterday = "", earlier = ""] = daily.before;
    const done = (at: string): Run => ({ at, status: "ok", error: "", attempts: 1 });
    return [
      withRuns(
        { spec_id: "read_bills", name: "Read new bills", ...daily.task },
        done(today),
        { at: yesterday, status: "failed", error: "The bank didn't answer", attempts: 3 },
        done(earlier),
      ),
      withRuns({
        spec_id: "bill_scanned",
        name: "bill_scanned",
        trigger: "event",
        event: "file_added",
        event_path: "/Documents/Bills",
      }),
      withRuns(
        {
          spec_id: "month_review",
          name: "Look back at the month",
          executor: "agent",
          ...monthly.task,
        },
        done(monthly.before[0] ?? ""),
      ),
      withRuns({ spec_id: "clean_up", name: "clean_up", trigger: "manual" }, ok(200)),
    ];
  }
  if (app.name === "weather-log")
    return [
      withRuns({ spec_id: "gold_tick", name: "gold_tick", schedule: "30m", next_run_at: ago(-0.4) }, ok(0.1), ok(0.6)),
    ];
  return [];
}

const kept = keptFor(() => new Map<string, Board>());

function boardOf(device: Device, app: SimulatedApp): Board {
  const key = `${app.name} ${app.created_at}`;
  const known = kept(device).get(key);
  if (known) return known;
  const tasks = inLanguageOf(device, seeds(device, app));
  const board = { tasks, jobs: jobsOf(device, app, tasks), watchers: new Listeners() };
  kept(device).set(key, board);
  return board;
}

/** The ids of the agents' tasks behind those of apps: one that was changed or deleted isn't made anew. */
const madeJobs = rememberedFor("tasks of apps", () => new Map<string, string>());

/** What an agent does for the app is a scheduled task of that agent. */
function jobsOf(device: Device, app: SimulatedApp, tasks: readonly Task[]): Map<Task, Job | undefined> {
  const jobs = new Map<Task, Job | undefined>();
  for (const task of tasks) {
    if (task.executor !== "agent") continue;
    const { name, schedule, timezone } = task;
    const schedules = schedulesOf(device);
    const agent = appAgentOf(device, app);
    const place = `${app.name} ${app.created_at} ${task.spec_id}`;
    const made = madeJobs(device).get(place);
    if (made !== undefined) {
      jobs.set(task, schedules.find(agent, made));
      continue;
    }
    const known = schedules.jobs.find((job) => job.agent_id === agent && job.prompt === name);
    const job = known ?? schedules.create(agent, { name, schedule, timezone, prompt: name });
    if (typeof job === "string") continue;
    jobs.set(task, Object.assign(job, { managed_by: "app" as const, timezone }));
    madeJobs(device).set(place, job.id);
  }
  return jobs;
}

export function taskBoard(device: Device, app: SimulatedApp): { tasks: Task[] } {
  const { tasks, jobs } = boardOf(device, app);
  return {
    tasks: tasks.flatMap((task) => {
      if (!jobs.has(task)) return task;
      const job = jobs.get(task);
      if (!job || !schedulesOf(device).jobs.includes(job)) return [];
      const { name, schedule_display: schedule, enabled, next_run_at, last_run_at } = job;
      const times = { next_run_at: (enabled && next_run_at) || "", last_run_at: last_run_at ?? task.last_run_at };
      return { ...task, name, schedule, ...times };
    }),
  };
}

/** Whoever follows the tasks of an app looks again. */
export function tellTasks(device: Device, app: SimulatedApp): void {
  boardOf(device, app).watchers.tell();
}

/** The board as it is, and again after each change, for as long as the app is there. */
export async function* taskEvents(device: Device, app: SimulatedApp): AsyncGenerator<StreamEvent> {
  const all = [boardOf(device, app).watchers, schedulesOf(device).watchers];
  while (app.state !== "recycled") {
    const { promise, resolve } = Promise.withResolvers<void>();
    const ends = all.map((watchers) => watchers.add(resolve));
    yield { event: "tasks", data: taskBoard(device, app) };
    await promise;
    for (const end of ends) end();
  }
}

/** Begins a run of a task, or ends the one that is under way. */
export function turnTask(device: Device, app: SimulatedApp, id: string, error = ""): void {
  const { tasks, watchers } = boardOf(device, app);
  const task = tasks.find(({ spec_id }) => spec_id === id);
  if (!task) throw new Error(`${app.name} has no task ${id}`);
  const at = new Date(device.world.now()).toISOString();
  if (task.active_run) {
    const run: Run = { at: task.active_run.started_at, status: error ? "failed" : "ok", error, attempts: 1 };
    delete task.active_run;
    task.recent_runs.unshift(run);
    Object.assign(task, { last_run_at: run.at, last_result: run.status, last_error: error });
  } else task.active_run = { started_at: at, triggered_at: at, phase: "running" };
  watchers.tell();
}
