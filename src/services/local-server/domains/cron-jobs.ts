import {
  count,
  filledText,
  finite,
  flag,
  nullable,
  openRecord,
  optional,
  or,
  record,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import type { LocalServerClient } from "../client.ts";
import { call, domain, path } from "../device-call.ts";

const repeat = record({ times: nullable(count), completed: or(count, 0) });

const schedule = openRecord({ display: or(text(), ""), expr: optional(text()), minutes: optional(finite) });

const job = openRecord({
  id: filledText(512),
  name: or(text(), ""),
  prompt: or(text(), ""),
  schedule: optional(schedule),
  schedule_display: optional(filledText()),
  timezone: optional(filledText()),
  next_run_at: optional(filledText()),
  last_run_at: optional(filledText()),
  last_error: optional(filledText()),
  enabled: or(flag, true),
  repeat: optional(repeat),
  origin: optional(openRecord({ chat_id: optional(text(512)) })),
});
/** A task that an agent does by itself at its time. */
export type CronJob = ReadBy<typeof job>;

const answer = { reads: openRecord({ job }), unreadable: "unexpected scheduled task" };

type JobChange = { name?: string; schedule?: string; prompt?: string; deliver?: string; repeat?: unknown };
type NewJob = JobChange & { origin: { platform: string; chat_id: string; chat_name: string } };

const jobsOf = (agentId: string) => path`/api/v1/agent/agents/${agentId}/cron/jobs`;

const calls = domain({
  get: (agentId: string, id: string) => call("GET", jobsOf(agentId) + path`/${id}`, answer),
  create: (agentId: string, body: NewJob) => call("POST", jobsOf(agentId), { ...answer, body }),
  update: (agentId: string, id: string, body: JobChange) =>
    call("PATCH", jobsOf(agentId) + path`/${id}`, { ...answer, body }),
  remove: (agentId: string, id: string) => call("DELETE", jobsOf(agentId) + path`/${id}`),
});

/** The scheduled tasks of one agent. */
export function createCronJobsClient(client: LocalServerClient, agentId: string) {
  const jobs = calls(client);
  return {
    get: async (id: string): Promise<CronJob> => (await jobs.get(agentId, id)).job,
    create: async (request: NewJob): Promise<CronJob> => (await jobs.create(agentId, request)).job,
    update: async (id: string, change: JobChange): Promise<CronJob> => (await jobs.update(agentId, id, change)).job,
    remove: (id: string) => jobs.remove(agentId, id),
  };
}

/** Where the results of a task go. */
export type CronDeliver =
  | { mode: "origin" | "new_session"; chatName?: string }
  | { mode: "specified"; sendTo: { channel: string; chatName: string; chatType: string } };

export const serializeCronDeliver = (deliver: CronDeliver): string =>
  deliver.mode === "specified" ? `${deliver.sendTo.channel}:${deliver.sendTo.chatName}` : deliver.mode;
