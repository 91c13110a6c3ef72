import { useNavigate, useSearch } from "@tanstack/react-router";
import { useCallback, useMemo } from "react";
import { type OrvellJob, taskKey } from "#src/utils/schedule/job.ts";
import type { CronRun } from "#src/utils/schedule/runs/run-records.ts";
import { agentOf } from "./use-task-actions.ts";

/** What the address of the page names: tasks or runs, the task that is looked at, and the run that one came for. */
export function usePlannerPlace(isBeside: boolean) {
  const { agentId, jobId, view, outputFile, runId, finishedAt } = useSearch({ from: "/workspace/schedules" });
  const navigate = useNavigate({ from: "/workspace/schedules" });
  // A task beside the list is no step back to come home from.
  const replace = isBeside;
  const show = useCallback(
    (job?: OrvellJob) =>
      void navigate({
        search: (now) => ({
          ...(now.view && { view: now.view }),
          ...(job && { agentId: agentOf(job), jobId: job.id }),
        }),
        replace,
      }),
    [navigate, replace],
  );
  /** Closes a task that was deleted, if it is the one that is looked at. */
  const close = useCallback(
    (job: OrvellJob) =>
      void navigate({
        search: (now) => {
          if (now.agentId !== agentOf(job) || now.jobId !== job.id) return now;
          return now.view ? { view: now.view } : {};
        },
        replace: true,
      }),
    [navigate],
  );
  const showRun = useCallback(
    ({ agent_id, job_id, output_file, run_id, finished_at }: CronRun) => {
      const place = { agentId: agent_id, jobId: job_id, runId: run_id };
      const where = {
        ...(output_file && { outputFile: output_file }),
        ...(finished_at > 0 && { finishedAt: finished_at }),
      };
      void navigate({ search: { view: "runs", ...place, ...where }, replace });
    },
    [navigate, replace],
  );
  const setView = (next: "tasks" | "runs") =>
    void navigate({ search: next === "runs" ? { view: "runs" } : {}, replace: true });
  const locator = useMemo(() => {
    const named = { ...(runId && { runId }), ...(outputFile && { outputFile }), ...(finishedAt && { finishedAt }) };
    return Object.keys(named).length ? named : undefined;
  }, [runId, outputFile, finishedAt]);
  return {
    view: view ?? ("tasks" as const),
    setView,
    openKey: agentId && jobId ? taskKey(agentId, jobId) : undefined,
    locator,
    show,
    close,
    showRun,
  };
}
