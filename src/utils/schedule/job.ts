import {
  count,
  filledText,
  finite,
  flag,
  list,
  nullable,
  openRecord,
  optional,
  or,
  record,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import { normalizeDeliverTargets } from "./deliver-targets.ts";

/** When a task runs, as the device has understood it. `display` is the text from which it was read. */
const cronSchedule = openRecord({
  kind: optional(text(64)),
  display: or(text(), ""),
  minutes: optional(finite),
  run_at: optional(filledText(256)),
  expr: optional(filledText(1024)),
});
export type CronSchedule = {
  readonly kind?: string;
  readonly display: string;
  readonly minutes?: number;
  readonly run_at?: string;
  readonly expr?: string;
};

/** How often a task runs (null: without end), and how often it has run. */
const repeatBudget = record({ times: nullable(count), completed: or(count, 0) });
export type RepeatBudget = ReadBy<typeof repeatBudget>;

export const orvellJob = openRecord({
  id: filledText(512),
  name: or(text(), ""),
  prompt: or(text(), ""),
  schedule: optional(cronSchedule),
  schedule_display: optional(filledText()),
  timezone: optional(filledText(256)),
  enabled: or(flag, true),
  state: optional(text(64)),
  created_at: optional(filledText(256)),
  next_run_at: optional(filledText(256)),
  last_run_at: optional(filledText(256)),
  last_error: optional(filledText()),
  last_delivery_error: optional(filledText()),
  repeat: optional(repeatBudget),
  deliver: optional(text(4096)),
  deliver_targets: optional((value: unknown) => (Array.isArray(value) ? normalizeDeliverTargets(value) : undefined)),
  origin: optional(
    openRecord({ platform: optional(text(128)), chat_id: optional(text(512)), chat_name: optional(text(1024)) }),
  ),
  model: optional(filledText(256)),
  agent_id: optional(filledText(512)),
  skills: optional(list(text(512), 100)),
  managed_by: optional(text(64)),
});
/** A task that an agent does by itself at its time. */
export type OrvellJob = ReadBy<typeof orvellJob>;

export const orvellJobAgentId = ({ agent_id, skills }: Pick<OrvellJob, "agent_id" | "skills">): string | undefined =>
  agent_id || skills?.[0] || undefined;

/** Ids of jobs are unique within one agent only. */
export const taskKey = (agentId: string, jobId: string): string => JSON.stringify([agentId, jobId]);
export const orvellJobScopedKey = (job: OrvellJob): string => taskKey(orvellJobAgentId(job) ?? "main", job.id);

/** The device's own; nobody sees them. */
export const isSystemManagedJob = ({ managed_by }: OrvellJob): boolean => managed_by === "system";
/** Apps show theirs themselves. */
export const isAppOwnedJob = ({ managed_by }: OrvellJob): boolean => managed_by === "app";

export const isJobActive = ({ enabled, state }: OrvellJob): boolean => enabled && state === "scheduled";

/** Whether it runs by itself, whatever came of its last run. */
export const isJobOn = ({ enabled, state = "" }: OrvellJob): boolean =>
  enabled && !["staged", "paused", "completed"].includes(state);

/** What its switch does, and is called. */
export const switchOf = (job: OrvellJob): "enable" | "pause" | "resume" =>
  job.state === "staged" ? "enable" : isJobOn(job) ? "pause" : "resume";

export const isUsedUp = ({ repeat }: Pick<OrvellJob, "repeat">): boolean =>
  repeat != null && repeat.times !== null && repeat.completed >= repeat.times;

export type TaskStatus = "scheduled" | "paused" | "staged" | "done" | "error";

export function deriveStatus(job: OrvellJob): TaskStatus {
  if (job.state === "staged") return "staged";
  if (isUsedUp(job) || job.state === "completed") return "done";
  if (!job.enabled || job.state === "paused") return "paused";
  return job.state === "error" || job.last_error ? "error" : "scheduled";
}

/** What came of the last run, as far as the job tells. */
export function resolveJobLastRunResult(job: OrvellJob): "success" | "failed" | "delivery_failed" | undefined {
  if (!job.last_run_at) return undefined;
  if (job.last_error) return "failed";
  return job.last_delivery_error ? "delivery_failed" : "success";
}

/** Those that will run first, the newest of each before the others. */
export function computeOrder(jobs: readonly OrvellJob[]): string[] {
  const made = ({ created_at = "" }: OrvellJob) => created_at;
  return jobs
    .toSorted(
      (one, other) =>
        Number(isJobActive(other)) - Number(isJobActive(one)) ||
        (made(one) < made(other) ? 1 : made(one) > made(other) ? -1 : 0),
    )
    .map(orvellJobScopedKey);
}

/** The conversation that a task reports to, if it is one of that agent. */
export function taskOriginSessionId({ origin }: Pick<OrvellJob, "origin">, agentId: string): string | undefined {
  const id = origin?.chat_id ?? "";
  const parts = id.split(":");
  return parts.length === 4 && parts.every(Boolean) && parts[0] === "morvane" && parts[2] === agentId ? id : undefined;
}

export type ConversationAvailability =
  | "unknown"
  | "notDelivered"
  | "unavailable"
  | "available"
  | "deleted"
  | "pendingFirstRun";

export function taskConversationAvailability(
  job: OrvellJob | undefined,
  agentId: string,
  check?: "exists" | "missing",
): ConversationAvailability {
  if (!job) return "unknown";
  if (job.deliver_targets && !job.deliver_targets.includes("origin")) return "notDelivered";
  if (!taskOriginSessionId(job, agentId)) return "unavailable";
  if (check === "exists") return "available";
  if (check === "missing") return job.last_run_at ? "deleted" : "pendingFirstRun";
  return "unknown";
}
