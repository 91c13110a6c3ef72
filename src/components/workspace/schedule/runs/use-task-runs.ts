import { useCallback, useEffect, useRef, useState } from "react";
import { t } from "#src/i18n/schedule.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import { captureDeviceSessionScope, type LocalServerClient } from "#src/services/local-server/index.ts";
import { retryRun } from "#src/services/schedules/task-changes.ts";
import { putTask } from "#src/stores/schedules/tasks.ts";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import type { CronRunOutput } from "#src/utils/schedule/runs/run-records.ts";
import { alreadyRunningText, taskFailureText } from "../use-task-actions.ts";

/** Runs under way are looked at this often while they are on show. */
const LOOK_AGAIN_MS = 5000;
const isHidden = () => document.visibilityState === "hidden";

type Runs = { runs: readonly CronRunOutput[] | undefined; hasFailed: boolean };

/** The last runs of a task, and the way to make up for one that has failed. */
export function useTaskRuns(client: LocalServerClient | undefined, agentId: string, job: OrvellJob) {
  const [{ runs, hasFailed }, setRuns] = useState<Runs>({ runs: undefined, hasFailed: false });
  const [retryError, setRetryError] = useState("");
  /** By document: infinite until the device has taken it, then the number of the load that will tell. */
  const [marks, setMarks] = useState<ReadonlyMap<string, number>>(new Map());
  const asked = useRef(0);
  const pending = useRef(new Set<string>());
  const jobId = job.id;

  const load = useCallback(async () => {
    if (!client) return;
    const turn = ++asked.current;
    const session = captureDeviceSessionScope();
    const take = (next: Runs | ((before: Runs) => Runs)) => {
      if (turn !== asked.current) return;
      session?.commit(() => {
        setRuns(next);
        setMarks((before) => new Map([...before].filter(([, load]) => load > turn)));
      });
    };
    try {
      take({ runs: await createCronJobsClient(client, agentId).listRuns(jobId), hasFailed: false });
    } catch (error) {
      console.warn("[task-detail] the runs couldn't be loaded:", error);
      take((before) => ({ ...before, hasFailed: true }));
    }
  }, [client, agentId, jobId]);

  // It changes when another run has begun or ended.
  const told = [job.last_run_at, job.last_error, job.repeat?.completed].join("\0");
  useEffect(() => {
    if (told) void load();
  }, [load, told]);
  const isLast = (time: string | undefined) => Date.parse(job.last_run_at ?? "") > (Date.parse(time ?? "") || 0);
  const isUnderWay =
    marks.size > 0 || runs?.some(({ retry }) => retry?.state === "running") || (runs && isLast(runs[0]?.created_at));
  useEffect(() => {
    if (!isUnderWay) return undefined;
    const timer = setInterval(() => isHidden() || void load(), LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isUnderWay, load]);

  const retry = async (filename: string) => {
    const session = captureDeviceSessionScope();
    if (!client || !session || pending.current.has(filename)) return;
    pending.current.add(filename);
    const mark = (load?: number) =>
      setMarks((before) => {
        const next = new Map(before);
        if (load === undefined) next.delete(filename);
        else next.set(filename, load);
        return next;
      });
    setRetryError("");
    mark(Infinity);
    try {
      const started = await retryRun(client, agentId, jobId, filename);
      if (!session.isCurrent()) return;
      if (started.runStatus === "already_running") {
        setRetryError(alreadyRunningText(started.runningSince));
        mark();
      } else {
        if ("job" in started) putTask(started.job);
        // The next load shows what became of it.
        mark(asked.current + 1);
        await load();
      }
    } catch (error) {
      console.warn("[task-detail] retry failed:", error);
      if (session.isCurrent()) setRetryError(taskFailureText(error, t("schedule:retry.failed")));
      mark();
    } finally {
      pending.current.delete(filename);
    }
  };

  return { runs, hasFailed, load, retry, retryError, isPending: (filename: string) => marks.has(filename) };
}
