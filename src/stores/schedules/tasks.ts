import { create } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { listAllCronJobs } from "#src/services/local-server/domains/cron-jobs.ts";
import { captureDeviceSessionScope, type LocalServerClient } from "#src/services/local-server/index.ts";
import { isAppOwnedJob, type OrvellJob, orvellJobScopedKey } from "#src/utils/schedule/job.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import { noticeGoneTasks } from "./gone-tasks.ts";

type Tasks = {
  /** The device whose tasks these are. */
  deviceSn: string | undefined;
  jobs: readonly OrvellJob[];
  loading: boolean;
  loaded: boolean;
  error: unknown;
};

const nothing: Tasks = { deviceSn: undefined, jobs: [], loading: false, loaded: false, error: undefined };

/** The scheduled tasks of all agents, as the device last told them. */
export const useTaskStore = create<Tasks>(() => nothing);

export const tasksOf = (tasks: Tasks, deviceSn: string | undefined): Tasks =>
  deviceSn !== undefined && snMatches(tasks.deviceSn, deviceSn) ? tasks : nothing;

/** Counts what was changed here. A list that was asked for before a change doesn't know it. */
let changes = 0;
const reads = newestQuestion();

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** Tasks that are as before stay the same records, so that only rows that have changed are drawn. */
function withKnown(jobs: readonly OrvellJob[], known: readonly OrvellJob[]): readonly OrvellJob[] {
  const before = new Map(known.map((job) => [orvellJobScopedKey(job), job]));
  const merged = jobs.map((job) => {
    const old = before.get(orvellJobScopedKey(job));
    return old && isSame(old, job) ? old : job;
  });
  return merged.length === known.length && merged.every((job, at) => job === known[at]) ? known : merged;
}

/** Asks the device. Settles when the tasks, or why there are none, are in the store. */
export async function refreshTasks(client: LocalServerClient): Promise<void> {
  const { deviceSn } = client;
  const session = captureDeviceSessionScope();
  if (!session) return;
  await reads.ask(async (isNewest) => {
    const seen = changes;
    if (!snMatches(useTaskStore.getState().deviceSn, deviceSn)) useTaskStore.setState({ ...nothing, deviceSn }, true);
    if (!useTaskStore.getState().loaded) useTaskStore.setState({ loading: true });
    let answer: Partial<Tasks>;
    try {
      const jobs = await listAllCronJobs(client, true);
      if (changes !== seen && isNewest() && session.isCurrent()) return refreshTasks(client);
      answer = { jobs: withKnown(jobs, useTaskStore.getState().jobs), loaded: true, error: undefined };
    } catch (error) {
      answer = { error };
    }
    if (isNewest()) session.commit(() => useTaskStore.setState({ ...answer, loading: false }));
    if (answer.jobs) void noticeGoneTasks(client, answer.jobs, () => !session.isCurrent());
    return undefined;
  });
}

/**
 * Takes a task as the device has just told it; a new one comes to the others. Whoever shows a task shows this one, also
 * where the list was never asked for.
 */
export function putTask(deviceSn: string, job: OrvellJob): void {
  changes += 1;
  // Apps show theirs themselves.
  if (isAppOwnedJob(job)) return;
  const key = orvellJobScopedKey(job);
  if (!snMatches(useTaskStore.getState().deviceSn, deviceSn)) useTaskStore.setState({ ...nothing, deviceSn }, true);
  useTaskStore.setState(({ jobs }) => {
    const at = jobs.findIndex((known) => orvellJobScopedKey(known) === key);
    if (at < 0) return { jobs: [...jobs, job] };
    return isSame(jobs[at], job) ? {} : { jobs: jobs.with(at, job) };
  });
}

export function dropTask(key: string): void {
  changes += 1;
  useTaskStore.setState(({ jobs }) => ({ jobs: jobs.filter((job) => orvellJobScopedKey(job) !== key) }));
}
