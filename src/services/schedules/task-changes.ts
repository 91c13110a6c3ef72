import { tellOfBothTexts } from "#src/utils/both-texts.ts";
import { mergeTexts } from "#src/utils/merge-texts.ts";
import { sameDeliverTargets } from "#src/utils/schedule/deliver-targets.ts";
import { type OrvellJob, switchOf } from "#src/utils/schedule/job.ts";
import type { CronRunRetry, CronRunsPage } from "#src/utils/schedule/runs/run-records.ts";
import type { TaskPatch } from "#src/utils/schedule/task-draft.ts";
import { plannedInstant } from "#src/utils/schedule/zones.ts";
import { createCronJobsClient, type CronRunNowResult, type NewJob } from "../local-server/domains/cron-jobs.ts";
import { listCronRuns } from "../local-server/domains/cron-runs.ts";
import { httpStatusOf, isMissingRouteError, LocalServerError, type LocalServerClient } from "../local-server/index.ts";
import { isUnclear, removed, settled } from "../local-server/settled.ts";

/*
 * Changes of scheduled tasks whose answer may get lost. What the device then holds tells whether they happened, so that
 * nothing is done twice, and nothing that was done is told as failed.
 */

export { isUnclear };

/** A task, or a conversation, that the device no longer has. */
export const isMissingJob = (error: unknown): boolean =>
  httpStatusOf(error) === 404 || (error instanceof LocalServerError && [20007, 404].includes(Number(error.code)));

/** Old devices know one text alone, and none for the task's own conversation. */
const isToldIn = ({ deliver_targets, deliver }: OrvellJob, wanted: string) =>
  sameDeliverTargets(deliver_targets ?? (deliver || "origin").split(","), wanted.split(","));

const scheduleOf = ({ schedule }: OrvellJob) => [schedule?.display, schedule?.expr, schedule?.run_at];

/** When it happens once. Browsers would read a rule as a date, too, and then daily at nine is the same as on Mondays. */
const instantOf = (text = "", timezone?: string) =>
  plannedInstant(/^\s*(?:once\s+at\s+)?(\d{4}-\d\d-\d\dT\S+)\s*$/i.exec(text)?.[1], timezone);

/** Whether the task is as the change wants it. */
export function isAsWanted(job: OrvellJob, { schedule, repeat, deliver, ...texts }: TaskPatch): boolean {
  const isPlanned =
    schedule === undefined ||
    scheduleOf(job).some(
      (text) => text === schedule || instantOf(text, job.timezone) === instantOf(schedule, job.timezone),
    );
  return (
    isPlanned &&
    (repeat === undefined || (job.repeat?.times ?? null) === repeat.times) &&
    (deliver === undefined || isToldIn(job, deliver)) &&
    Object.entries(texts).every(([name, value]) => job[name] === value)
  );
}

type Creation = {
  /** Finds the task among the agent's, if an earlier try has made it. */
  isMade: (job: OrvellJob) => boolean;
  /** An earlier try has ended without an answer. */
  mayExist?: boolean;
};

/** Makes a task once, however often it is tried. One that an earlier try has made becomes what is wanted now. */
export async function createTask(
  client: LocalServerClient,
  agentId: string,
  request: NewJob,
  { isMade, mayExist = false }: Creation,
): Promise<OrvellJob> {
  const jobs = createCronJobsClient(client, agentId);
  const find = async () => (await jobs.list(true)).find(isMade);
  const known = mayExist ? await find() : undefined;
  if (!known) return settled(() => jobs.create(request), find);
  const { origin: _origin, repeat, ...texts } = request;
  // What happens once has one run, whether anybody says so or not.
  const isCounted = repeat !== undefined || known.schedule?.kind !== "once";
  const budget = { times: repeat ?? null, completed: known.repeat?.completed ?? 0 };
  const change = { ...texts, ...(isCounted && { repeat: budget }) };
  return isAsWanted(known, change) ? known : jobs.update(known.id, change);
}

/** It is as the change wants it, and doesn't run. */
export class StillOffError extends Error {}

export async function changeTask(
  client: LocalServerClient,
  agentId: string,
  id: string,
  change: TaskPatch,
): Promise<OrvellJob> {
  const jobs = createCronJobsClient(client, agentId);
  const job = await settled(
    () => jobs.update(id, change),
    async () => {
      const now = await jobs.get(id);
      return isAsWanted(now, change) ? now : undefined;
    },
  );
  // Some devices leave a task that had ended switched off, though it has runs again.
  const hasRunsAgain = change.repeat !== undefined && !job.enabled && job.state === "completed";
  if (!hasRunsAgain) return job;
  return turnTask(client, agentId, id, "resume").catch((error: unknown) => {
    throw new StillOffError("the task stays switched off", { cause: error });
  });
}

/**
 * Changes a task from a form, which may have been open while others wrote in the task, or it ran: their words stay, and
 * those runs are counted, too. `began` is the task with which the form was opened.
 */
export async function editTask(
  client: LocalServerClient,
  agentId: string,
  began: Pick<OrvellJob, "id" | "prompt">,
  change: TaskPatch,
): Promise<OrvellJob> {
  const { id } = began;
  const { prompt, repeat } = change;
  if (prompt === undefined && !repeat) return changeTask(client, agentId, id, change);
  const now = await createCronJobsClient(client, agentId).get(id);
  const { completed = 0 } = now.repeat ?? {};
  const left = repeat?.times === null ? null : (repeat?.times ?? 0) - (repeat?.completed ?? 0) + completed;
  let haveMet = false;
  const merged =
    prompt !== undefined && mergeTexts(began.prompt.trim(), prompt, now.prompt.trim(), () => (haveMet = true));
  const changed = await changeTask(client, agentId, id, {
    ...change,
    ...(merged !== false && { prompt: merged }),
    ...(repeat && { repeat: { times: left, completed } }),
  });
  if (haveMet) tellOfBothTexts();
  return changed;
}

/** Also done when the device has no such task any more. */
export async function removeTask(client: LocalServerClient, agentId: string, id: string): Promise<void> {
  const jobs = createCronJobsClient(client, agentId);
  await removed({ remove: () => jobs.remove(id), read: () => jobs.get(id), isMissing: isMissingJob });
}

/** Pauses a task, lets it go on, or says yes to one that waits for that. */
export async function turnTask(
  client: LocalServerClient,
  agentId: string,
  id: string,
  how: ReturnType<typeof switchOf>,
): Promise<OrvellJob> {
  const jobs = createCronJobsClient(client, agentId);
  return settled(
    () => jobs[how === "enable" ? "enableStaged" : how](id),
    async () => {
      const job = await jobs.get(id);
      return (switchOf(job) === "pause") === (how !== "pause") ? job : undefined;
    },
  );
}

/** Starts one run. After a lost answer the task itself tells whether it has begun. */
export async function startTask(
  client: LocalServerClient,
  agentId: string,
  job: OrvellJob,
  options?: { retryOf?: string },
): Promise<CronRunNowResult> {
  const jobs = createCronJobsClient(client, agentId);
  return settled(
    () => jobs.runNow(job.id, options),
    async () => {
      const now = await jobs.get(job.id);
      const isNewer = Date.parse(now.last_run_at ?? "") > (Date.parse(job.last_run_at ?? "") || 0);
      // A task may name its last run only once that has ended.
      if (!isNewer) throw new Error("the task doesn't tell whether a run has begun");
      return { job: now, runStatus: "started", runningSince: null };
    },
  );
}

type RunState = { filename: string; retry?: CronRunRetry | null | undefined };

/**
 * The last runs of a task without their documents, on wish as far back as one of them. Older devices can't leave those out,
 * and are asked for `fewer`.
 */
export async function listRunStates(
  client: LocalServerClient,
  agentId: string,
  jobId: string,
  { limit = 50, fewer = 20, backTo }: { limit?: number; fewer?: number; backTo?: string } = {},
): Promise<readonly RunState[]> {
  const states: RunState[] = [];
  const asked = new Set<string | null>();
  let cursor: string | null = null;
  try {
    // A device that names the same page again has nothing more.
    while (!asked.has(cursor)) {
      asked.add(cursor);
      const { runs, nextCursor }: CronRunsPage = await listCronRuns(client, { agentId, jobId, cursor, limit });
      states.push(...runs.flatMap(({ output_file: filename, retry }) => (filename ? [{ filename, retry }] : [])));
      if (backTo === undefined || runs.some((run) => run.output_file === backTo)) break;
      cursor = nextCursor;
    }
    return states;
  } catch (error) {
    if (!isMissingRouteError(error)) throw error;
    return createCronJobsClient(client, agentId).listRuns(jobId, fewer);
  }
}

export type RetryStart = CronRunNowResult | { runStatus: "retried_already"; retry: CronRunRetry };

/**
 * Runs a task once more for a run that has failed. Another window may have done so, and an answer may get lost: the run
 * itself tells whether it was made up for.
 */
export async function retryRun(
  client: LocalServerClient,
  agentId: string,
  jobId: string,
  filename: string,
): Promise<RetryStart> {
  const jobs = createCronJobsClient(client, agentId);
  const find = async (): Promise<RetryStart | undefined> => {
    const runs = await listRunStates(client, agentId, jobId, { backTo: filename });
    const retry = runs.find((run) => run.filename === filename)?.retry;
    return retry?.state === "running" || retry?.state === "done" ? { runStatus: "retried_already", retry } : undefined;
  };
  return (await find()) ?? settled<RetryStart>(() => jobs.runNow(jobId, { retryOf: filename }), find);
}
