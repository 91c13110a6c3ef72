import { type CronRunsPage, MAX_CURSOR_CHARS, readCronRunsPage } from "#src/utils/schedule/runs/run-records.ts";
import type { LocalServerClient } from "../client.ts";
import { call, domain } from "../device-call.ts";

/** Ids of tasks are unique within one agent, so a task is named with its agent. */
export type CronRunsQuery = { jobId?: string; agentId?: string; cursor?: string | null; limit?: number };

const PATH = "/api/v1/cron/runs";

export function buildCronRunsPath({ jobId, agentId, cursor, limit = 20 }: CronRunsQuery = {}): string {
  const parameters = Object.entries({
    job_id: jobId,
    agent_id: agentId,
    cursor: cursor && cursor.length <= MAX_CURSOR_CHARS ? cursor : undefined,
  }).flatMap(([name, value]) => (value ? [[name, value]] : []));
  const rows = Number.isFinite(limit) ? Math.min(Math.max(Math.trunc(limit), 1), 50) : 20;
  return `${PATH}?${new URLSearchParams([...parameters, ["limit", String(rows)]]).toString()}`;
}

const calls = domain({
  list: (query: CronRunsQuery) => call("GET", buildCronRunsPath(query), { reads: readCronRunsPage }),
});

/** A page of the runs of all tasks, or of one, newest first. */
export const listCronRuns = (client: LocalServerClient, query: CronRunsQuery = {}): Promise<CronRunsPage> =>
  calls(client).list(query);
