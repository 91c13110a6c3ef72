import {
  filledText,
  isRecord,
  list,
  mapped,
  or,
  openRecord,
  optional,
  type Reader,
  record,
  text,
} from "#shared/readers.ts";
import {
  isAppOwnedJob,
  isSystemManagedJob,
  type OrvellJob,
  orvellJob,
  type RepeatBudget,
} from "#src/utils/schedule/job.ts";
import { type CronRunOutput, cronRunOutputs } from "#src/utils/schedule/runs/run-records.ts";
import type { LocalServerClient } from "../client.ts";
import { call, type CallLimits, domain, path, withQuery } from "../device-call.ts";
import { LocalServerError } from "../errors.ts";
import { keyed } from "./keyed.ts";

/** The runtime of the agents reports its failures in answers that succeeded. */
const unwrapOrvell =
  <T>(answer: Reader<T>): Reader<T> =>
  (value) => {
    const error = isRecord(value) ? value["error"] : undefined;
    if (!error) return answer(value);
    const { code = 500, message = "" } = isRecord(error) ? error : { message: error };
    throw new LocalServerError(
      typeof code === "number" || typeof code === "string" ? code : 500,
      typeof message === "string" ? message : "",
    );
  };

const answer = { reads: unwrapOrvell(record({ job: orvellJob })), unreadable: "unexpected scheduled task" };
const jobs = { reads: unwrapOrvell(record({ jobs: or(list(orvellJob), []) })) };

const started = unwrapOrvell(
  mapped(
    openRecord({ job: orvellJob, run_status: optional(text(64)), running_since: optional(filledText(256)) }),
    ({ job, run_status, running_since }): CronRunNowResult =>
      run_status === "already_running"
        ? { job, runStatus: "already_running", runningSince: running_since ?? null }
        : { job, runStatus: "started", runningSince: null },
  ),
);
/** `runningSince` is known of a task that runs already. */
export type CronRunNowResult = {
  job: OrvellJob;
  runStatus: "started" | "already_running";
  runningSince: string | null;
};

export type JobChange = {
  name?: string;
  schedule?: string;
  prompt?: string;
  deliver?: string;
  repeat?: RepeatBudget;
  model?: string;
  timezone?: string;
};
export type NewJob = Omit<JobChange, "repeat"> & {
  /** How often it runs in all; without end when absent. */
  repeat?: number;
  origin: { platform: string; chat_id: string; chat_name: string };
};

const cronOf = (agentId: string) => path`/api/v1/agent/agents/${agentId}/cron`;
const jobsOf = (agentId: string) => `${cronOf(agentId)}/jobs`;
const jobOf = (agentId: string, id: string) => jobsOf(agentId) + path`/${id}`;
const withDisabled = (address: string, wanted: boolean) =>
  withQuery(address, { include_disabled: wanted || undefined });

const calls = domain({
  listAll: (includeDisabled: boolean, limits: CallLimits = {}) =>
    call("GET", withDisabled("/api/v1/agent/cron/jobs", includeDisabled), { ...limits, ...jobs }),
  list: (agentId: string, includeDisabled: boolean, limits: CallLimits = {}) =>
    call("GET", withDisabled(jobsOf(agentId), includeDisabled), { ...limits, ...jobs }),
  get: (agentId: string, id: string) => call("GET", jobOf(agentId, id), answer),
  // Browsers send a request again by themselves when its connection breaks.
  create: (agentId: string, body: NewJob) => call("POST", jobsOf(agentId), { ...answer, ...keyed(), body }),
  update: (agentId: string, id: string, body: JobChange) => call("PATCH", jobOf(agentId, id), { ...answer, body }),
  remove: (agentId: string, id: string) =>
    call("DELETE", jobOf(agentId, id), { reads: unwrapOrvell((value: unknown) => value ?? null) }),
  change: (agentId: string, id: string, how: "pause" | "resume" | "enable_staged") =>
    call("POST", `${jobOf(agentId, id)}/${how}`, answer),
  run: (agentId: string, id: string, retryOf?: string) =>
    call("POST", `${jobOf(agentId, id)}/run${retryOf ? `?retry_of=${encodeURIComponent(retryOf)}` : ""}`, {
      ...keyed(),
      reads: started,
      unreadable: "unexpected answer to a run",
    }),
  runs: (agentId: string, id: string, limit: number) =>
    call("GET", withQuery(`${cronOf(agentId)}/runs`, { job_id: id, limit }), {
      reads: unwrapOrvell(record({ outputs: or(cronRunOutputs(agentId), []) })),
      maxBytes: RUN_DOCUMENTS,
    }),
});

/** Whole documents come with the runs. */
const RUN_DOCUMENTS = 64 * 1024 * 1024;

const runLimit = (limit: number) => (Number.isFinite(limit) ? Math.min(Math.max(Math.trunc(limit), 1), 100) : 20);

/** The scheduled tasks of one agent. */
export function createCronJobsClient(client: LocalServerClient, agentId: string) {
  const device = calls(client);
  // What an agent's own address answers belongs to it, whether the device says so or not.
  const own = (job: OrvellJob): OrvellJob => ({ ...job, agent_id: agentId });
  const runNow = async (id: string, { retryOf }: { retryOf?: string } = {}): Promise<CronRunNowResult> => {
    const result = await device.run(agentId, id, retryOf);
    return { ...result, job: own(result.job) };
  };
  return {
    list: async (includeDisabled = false, options?: CallLimits): Promise<OrvellJob[]> =>
      (await device.list(agentId, includeDisabled, options)).jobs.filter((job) => !isSystemManagedJob(job)).map(own),
    get: async (id: string): Promise<OrvellJob> => own((await device.get(agentId, id)).job),
    create: async (request: NewJob): Promise<OrvellJob> => own((await device.create(agentId, request)).job),
    update: async (id: string, change: JobChange): Promise<OrvellJob> =>
      own((await device.update(agentId, id, change)).job),
    remove: async (id: string): Promise<void> => {
      await device.remove(agentId, id);
    },
    pause: async (id: string): Promise<OrvellJob> => own((await device.change(agentId, id, "pause")).job),
    resume: async (id: string): Promise<OrvellJob> => own((await device.change(agentId, id, "resume")).job),
    enableStaged: async (id: string): Promise<OrvellJob> =>
      own((await device.change(agentId, id, "enable_staged")).job),
    /** `retryOf` is the document of the failed run that is to be made up for. */
    runNow,
    run: async (id: string, options?: { retryOf?: string }): Promise<OrvellJob> => (await runNow(id, options)).job,
    listRuns: async (id: string, limit = 20): Promise<CronRunOutput[]> =>
      (await device.runs(agentId, id, runLimit(limit))).outputs,
  };
}

/** The tasks of all agents; those of apps stand with their apps. */
export const listAllCronJobs = async (
  client: LocalServerClient,
  includeDisabled = false,
  options?: CallLimits,
): Promise<OrvellJob[]> =>
  (await calls(client).listAll(includeDisabled, options)).jobs.filter(
    (job) => !isSystemManagedJob(job) && !isAppOwnedJob(job),
  );

/** Plans tasks by the clock of another zone, one after the other. */
export async function alignJobsTimezone(
  client: LocalServerClient,
  tasks: readonly { agent_id: string; id: string }[],
  newTz: string,
): Promise<{ changed: number; failed: number }> {
  let [changed, failed] = [0, 0];
  for (const { agent_id, id } of tasks) {
    try {
      await createCronJobsClient(client, agent_id).update(id, { timezone: newTz });
      changed += 1;
    } catch (error) {
      failed += 1;
      console.warn("[cron] alignJobsTimezone failed", agent_id, id, error);
    }
  }
  return { changed, failed };
}

/** Where the results of a task go, as an agent proposes it. */
export type CronDeliver =
  | { mode: "origin" | "new_session"; chatName?: string }
  | { mode: "specified"; sendTo: { channel: string; chatName: string; chatType: string } };

export const serializeCronDeliver = (deliver: CronDeliver): string =>
  deliver.mode === "specified" ? `${deliver.sendTo.channel}:${deliver.sendTo.chatName}` : deliver.mode;
