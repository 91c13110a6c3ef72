import { Listeners } from "#shared/listeners.ts";
import { isRecord } from "#shared/readers.ts";
import { agentNotice } from "../chat/live-turn.ts";
import { announce, appendMessage, createSession } from "../chat/state.ts";
import { type Device, keptFor } from "../device.ts";
import { timezoneOf } from "../timezone.ts";
import { documentName, type Outcome, runDocument } from "./document.ts";
import { perform, type Work } from "./perform.ts";
import { nextTime, readSchedule, type Schedule } from "./plan.ts";
import { seededTasks } from "./seeds.ts";

type Budget = { times: number | null; completed: number };

export type Job = {
  id: string;
  agent_id: string;
  name: string;
  prompt: string;
  schedule: Schedule;
  schedule_display: string;
  timezone?: string;
  enabled: boolean;
  state: "scheduled" | "paused" | "staged" | "completed";
  created_at: string;
  next_run_at: string | null;
  last_run_at: string | null;
  last_error: string | null;
  last_delivery_error: string | null;
  repeat: Budget;
  deliver: string;
  deliver_targets: string[];
  origin: { platform: string; chat_id: string; chat_name: string } | null;
  model: string | null;
  managed_by?: "system" | "app";
};

export type Run = {
  run_id: string;
  agent_id: string;
  job_id: string;
  job_name: string;
  finished_at: number;
  output_file: string;
  content: string;
  status: "success" | "failed" | "delivery_failed" | "unknown";
  summary: string;
  /** The message that brought its result into a chat. */
  card?: { session_id: string; anchor_message_id: number };
  attachment_count: number;
  deliver_targets: string[];
  delivery: { target: string; status: "sent" | "failed"; reason?: string }[];
  retry?: { state: "running" | "done" | "stalled"; run?: string; requested_at: string };
  retry_of?: string;
};

/** How this device differs from one of today. */
export type ScheduleTraits = {
  /** It knows one target for each task, no models, and no list of all runs. */
  isOld: boolean;
  /** Texts with one of these words are refused. */
  refusedWords: string[];
  /** Each page of runs answers the cursor that it was asked with. */
  repeatsCursor: boolean;
  /** Messengers that can't be reached. */
  channels: { kind: string; enabled: boolean }[];
};

type Known = { jobs: Job[]; runs: Run[] };
/** Of devices that had been asked for their tasks when they were switched off. */
const remembered = new WeakMap<Device, Known>();

const textOf = (value: unknown, otherwise = "") => (typeof value === "string" ? value : otherwise);
const keyOf = ({ agent_id, id }: Pick<Job, "agent_id" | "id">) => `${agent_id} ${id}`;
const iso = (time: number | undefined) => (time === undefined ? null : new Date(time).toISOString());

/** The tasks that a device does by itself. They run at their time, by the clock of the home. */
export class ScheduleStore {
  readonly #device: Device;
  readonly #timers = new Map<string, () => void>();
  readonly #running = new Map<string, number>();
  #made = 0;
  jobs: Job[] = [];
  runs: Run[] = [];
  readonly traits: ScheduleTraits;

  constructor(device: Device) {
    this.#device = device;
    this.traits = {
      isOld: !device.clientAccess,
      refusedWords: ["forbidden"],
      repeatsCursor: false,
      channels: device.schedules
        ? [
            { kind: "telegram", enabled: true },
            { kind: "slack", enabled: false },
          ]
        : [],
    };
    const known = remembered.get(device) ?? (device.schedules ? seededTasks(device) : { jobs: [], runs: [] });
    this.jobs = known.jobs;
    this.runs = known.runs;
    for (const job of this.jobs) this.#plan(job);
    device.scope.add(() => {
      for (const stop of this.#timers.values()) stop();
    });
  }

  find = (agentId: string, id: string): Job | undefined =>
    this.jobs.find((job) => job.agent_id === agentId && job.id === id);

  /** Those who want to hear of each change. */
  readonly watchers = new Listeners();
  #changed(): void {
    this.#device.onChange();
    this.watchers.tell();
  }

  since = (job: Job): number | undefined => this.#running.get(keyOf(job));

  /** The new task, or the device's words of refusal. */
  create(agentId: string, body: Record<string, unknown>): Job | string {
    const now = this.#device.world.now();
    const schedule = readSchedule(textOf(body["schedule"]), now, timezoneOf(this.#device));
    if (typeof schedule === "string") return schedule;
    const refused = this.#refusal(body);
    if (refused) return refused;
    const repeat = typeof body["repeat"] === "number" ? body["repeat"] : schedule.kind === "once" ? 1 : null;
    const job: Job = {
      id: `job-${now.toString(36)}-${++this.#made}`,
      agent_id: agentId,
      name: textOf(body["name"]),
      prompt: textOf(body["prompt"]),
      schedule,
      schedule_display: schedule.display,
      enabled: true,
      state: "scheduled",
      created_at: new Date(now).toISOString(),
      next_run_at: null,
      last_run_at: null,
      last_error: null,
      last_delivery_error: null,
      repeat: { times: repeat, completed: 0 },
      ...deliverFields(textOf(body["deliver"], "origin")),
      origin: isRecord(body["origin"]) ? (body["origin"] as Job["origin"]) : null,
      model: typeof body["model"] === "string" ? body["model"] : null,
    };
    this.jobs.push(job);
    this.#plan(job);
    this.#changed();
    return job;
  }

  change(job: Job, body: Record<string, unknown>): Job | string {
    const now = this.#device.world.now();
    const schedule =
      "schedule" in body
        ? readSchedule(textOf(body["schedule"]), now, job.timezone ?? timezoneOf(this.#device))
        : job.schedule;
    if (typeof schedule === "string") return schedule;
    const refused = this.#refusal(body);
    if (refused) return refused;
    if (this.traits.isOld && "model" in body) return "unknown field: model";
    for (const field of ["name", "prompt", "model", "timezone"] as const)
      if (typeof body[field] === "string") job[field] = body[field];
    if ("deliver" in body) Object.assign(job, deliverFields(String(body["deliver"])));
    if (isRecord(body["repeat"])) job.repeat = body["repeat"] as Budget;
    if (schedule !== job.schedule) Object.assign(job, { schedule, schedule_display: schedule.display });
    const hasRunsLeft = job.repeat.times === null || job.repeat.completed < job.repeat.times;
    const isPlannedAnew = "schedule" in body || "repeat" in body;
    if (job.state === "completed" && hasRunsLeft && isPlannedAnew)
      Object.assign(job, { state: "scheduled", enabled: true });
    this.#plan(job);
    this.#changed();
    return job;
  }

  turn(job: Job, state: "scheduled" | "paused"): Job {
    Object.assign(job, { state, enabled: state === "scheduled" });
    this.#plan(job);
    this.#changed();
    return job;
  }

  remove(job: Job): void {
    this.#timers.get(keyOf(job))?.();
    this.jobs = this.jobs.filter((one) => one !== job);
    this.#changed();
  }

  /** By the clock of another zone, once the device stands elsewhere. */
  planAll(): void {
    for (const job of this.jobs) this.#plan(job);
  }

  /** Begins a run, unless one is under way. Settles with its end. */
  run(
    job: Job,
    { retryOf, isPlanned = false }: { retryOf?: string; isPlanned?: boolean } = {},
  ): Promise<void> | undefined {
    const key = keyOf(job);
    if (this.#running.has(key)) return undefined;
    const started = this.#device.world.now();
    this.#running.set(key, started);
    job.last_run_at = new Date(started).toISOString();
    if (isPlanned) job.repeat.completed++;
    const failed = this.runs.find((run) => run.job_id === job.id && run.output_file === retryOf);
    if (failed) failed.retry = { state: "running", requested_at: new Date(started).toISOString() };
    return this.#perform(job, failed).finally(() => this.#running.delete(key));
  }

  async #perform(job: Job, failed: Run | undefined): Promise<void> {
    const device = this.#device;
    const work = await perform(device, job.agent_id, job.prompt);
    const now = device.world.now();
    const run = this.#report(job, work, now);
    if (failed) {
      run.retry_of = failed.output_file;
      failed.retry = { ...failed.retry!, state: "done", run: run.output_file };
    }
    job.last_error = work.error ?? null;
    const undelivered = run.delivery.filter(({ status }) => status === "failed");
    job.last_delivery_error = undelivered.map(({ reason }) => reason).join("; ") || null;
    this.runs.push(run);
    this.#changed();
  }

  #report(job: Job, { text, files, error }: Work, now: number): Run {
    const device = this.#device;
    const zone = job.timezone ?? timezoneOf(device);
    const targets = this.traits.isOld ? ["origin"] : job.deliver_targets;
    const delivery = targets.map((target) => this.#deliver(target));
    const failed = delivery.find(({ status }) => status === "failed");
    const outcome: Outcome = {
      response: error ? text : `${text}\n\n**Status:** ok`,
      ...(error && { error }),
      ...(failed?.reason && { deliveryError: failed.reason }),
    };
    const taken = new Set(this.runs.filter(({ job_id }) => job_id === job.id).map(({ output_file }) => output_file));
    let at = now;
    while (taken.has(documentName(at, zone))) at += 1000;
    const card = targets.includes("origin")
      ? this.#tell(job, error ? "It didn’t work this time." : text, files)
      : undefined;
    const items = files.flatMap(({ payload }) =>
      isRecord(payload) && Array.isArray(payload["items"]) ? payload["items"] : [],
    );
    return {
      run_id: `run-${now.toString(36)}-${++this.#made}`,
      agent_id: job.agent_id,
      job_id: job.id,
      job_name: job.name,
      finished_at: now,
      output_file: documentName(at, zone),
      content: runDocument(job.name, job.prompt, now, zone, outcome),
      status: error ? "failed" : failed ? "delivery_failed" : "success",
      summary: (error ?? text).slice(0, 200),
      ...(card && { card }),
      attachment_count: items.length,
      deliver_targets: targets,
      delivery,
    };
  }

  #deliver(target: string): Run["delivery"][number] {
    const kind = /^channel:(.+)$/.exec(target)?.[1];
    const works = !kind || this.traits.channels.some((channel) => channel.kind === kind && channel.enabled);
    return works ? { target, status: "sent" } : { target, status: "failed", reason: `channel ${kind} not enabled` };
  }

  /** The result stands in the conversation of the task, which begins with it when there is none. */
  #tell(job: Job, text: string, files: Work["files"]): Run["card"] {
    const device = this.#device;
    const id = job.origin?.chat_id ?? "";
    if (id.split(":")[2] !== job.agent_id) return undefined;
    const session =
      device.chat.sessions.get(id) ??
      createSession(device.chat, job.agent_id, device.world.now(), { id, title: job.name });
    const task = {
      job_id: job.id,
      name: job.name,
      schedule: job.schedule.display,
      timezone: job.timezone ?? timezoneOf(device),
      next_run_at: iso(this.#next(job)) ?? undefined,
      last_run_result: "done",
    };
    const report = `\`\`\`cron-summary\n${JSON.stringify(task)}\n\`\`\`\n\n${text}`;
    const row = appendMessage(device, session, { role: "assistant", text: report });
    Object.assign(row, { kind: "cron_summary", ...(files.length > 0 && { chat_attachments: files }) });
    session.view.is_read = false;
    announce(device, session, row);
    const notice = agentNotice(device, { agentId: job.agent_id, sessionId: id, sourceId: String(row.id) });
    device.cloud.notifyOwner?.(device.sn, {
      ...notice,
      payload: { ...notice.payload, raw_signal: "cron_summary" },
      severity: "info",
      template_key: "notification.agent.cron",
      template_params: { title: job.name },
    });
    return { session_id: id, anchor_message_id: row.id };
  }

  #refusal({ name, prompt }: Record<string, unknown>): string | undefined {
    const text = `${textOf(name)} ${textOf(prompt)}`.toLowerCase();
    return this.traits.refusedWords.some((word) => text.includes(word)) ? BLOCKED : undefined;
  }

  #next(job: Job): number | undefined {
    const isOver = job.repeat.times !== null && job.repeat.completed >= job.repeat.times;
    if (!job.enabled || job.state !== "scheduled" || isOver) return undefined;
    const zone = job.timezone ?? timezoneOf(this.#device);
    const now = this.#device.world.now();
    const next = nextTime(job.schedule, now, Date.parse(job.created_at), zone);
    // What happens once and was missed doesn't happen.
    return next !== undefined && next < now - 60_000 ? undefined : next;
  }

  #plan(job: Job): void {
    const key = keyOf(job);
    this.#timers.get(key)?.();
    this.#timers.delete(key);
    const next = this.#next(job);
    job.next_run_at = iso(next);
    if (next === undefined) {
      if (job.state === "scheduled") Object.assign(job, { state: "completed", enabled: false });
    } else {
      const due = () => {
        this.#timers.delete(key);
        const ended = this.run(job, { isPlanned: true });
        if (job.schedule.kind === "once") Object.assign(job, { state: "completed", enabled: false });
        this.#plan(job);
        return ended;
      };
      this.#timers.set(key, this.#device.world.at(next, due));
    }
  }

  remember = () => ({ jobs: this.jobs, runs: this.runs });
}

export const BLOCKED = "content blocked";

const deliverFields = (deliver: string) => ({
  deliver,
  deliver_targets: deliver === "local" ? [] : deliver.split(",").map((target) => target.trim()),
});

const asked = new WeakSet<Device>();
/** Made when somebody first asks for it. */
export const schedulesOf = keptFor((device) => {
  asked.add(device);
  return new ScheduleStore(device);
});

export const rememberedSchedules = (device: Device) =>
  asked.has(device) ? { schedules: schedulesOf(device).remember() } : {};

/** What was planned before goes on by itself, once the device is awake. */
export function recallSchedules(device: Device, memory: { jobs: unknown[]; runs: unknown[] }): void {
  remembered.set(device, memory as Known);
  queueMicrotask(() => schedulesOf(device));
}
