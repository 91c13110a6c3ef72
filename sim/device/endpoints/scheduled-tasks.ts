import { plainRecord } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { BLOCKED, type Job, type Run, schedulesOf } from "../schedules/store.ts";

const CRON = "/api/v1/agent/agents/:agent/cron";
const JOB = `${CRON}/jobs/:id` as const;
const ALL_RUNS = "/api/v1/cron/runs";

const noJob = notFound("no such task");
/** As a device answers that has never heard of the address. */
const noRoute: Reply = { status: 404, json: { code: 404, msg: "404 page not found" } };

/** Older devices know less of a task. */
function shown(device: Device, job: Job): Record<string, unknown> {
  if (!schedulesOf(device).traits.isOld) return job;
  const { deliver_targets: _targets, model: _model, ...older } = job;
  return older;
}

function withJob(
  { params }: { params: { agent: string; id: string } },
  device: Device,
  answer: (job: Job) => Reply,
): Reply {
  const job = schedulesOf(device).find(params.agent, params.id);
  return job ? answer(job) : noJob;
}

const changed = (device: Device, job: Job | string): Reply =>
  typeof job === "object"
    ? ok({ job: shown(device, job) })
    : job === BLOCKED
      ? refusal(400, job, { code: 20_030 })
      : ok({ error: { code: 400, message: job } });

const listed = (device: Device, query: URLSearchParams, jobs: readonly Job[]): Reply =>
  ok({
    jobs: jobs
      .filter(({ enabled }) => enabled || query.get("include_disabled") === "true")
      .map((job) => shown(device, job)),
  });

const turned = (how: "pause" | "resume" | "enable_staged", state: "paused" | "scheduled") =>
  endpoint("POST", `${JOB}/${how}`, noBody, (asked, device) =>
    withJob(asked, device, (job) => changed(device, schedulesOf(device).turn(job, state))),
  );

/** The newest first; of those that ended together the one with the lower id. */
const inOrder = (runs: readonly Run[]) =>
  runs.toSorted(
    (a, b) => b.finished_at - a.finished_at || (a.run_id < b.run_id ? -1 : 1) || (a.agent_id < b.agent_id ? -1 : 1),
  );

const rowOf = ({ content: _content, card, ...run }: Run) => ({ ...run, ...card });

const outputOf = ({ output_file, content, finished_at, card, retry, retry_of, ...run }: Run) => ({
  filename: output_file,
  content,
  created_at: new Date(finished_at).toISOString(),
  ...(card && {
    card: {
      ...card,
      run_id: run.run_id,
      status: run.status,
      summary: run.summary,
      attachment_count: run.attachment_count,
      deliver_targets: run.deliver_targets,
      delivery: run.delivery,
    },
  }),
  ...(retry && { retry }),
  ...(retry_of && { retry_of }),
});

const limitOf = (query: URLSearchParams, most: number) => Math.min(Math.max(Number(query.get("limit")) || 20, 1), most);

/** The tasks that have runs, those that were deleted among them. */
function facetsOf(device: Device): object[] {
  const { runs, find } = schedulesOf(device);
  const facets = new Map<
    string,
    { agent_id: string; job_id: string; name: string; count: number; last_finished_at: number }
  >();
  for (const { agent_id, job_id, job_name: name, finished_at } of runs) {
    const key = `${agent_id} ${job_id}`;
    const facet = facets.get(key) ?? { agent_id, job_id, name, count: 0, last_finished_at: 0 };
    facets.set(key, {
      ...facet,
      count: facet.count + 1,
      last_finished_at: Math.max(facet.last_finished_at, finished_at),
    });
  }
  return [...facets.values()].map((facet) => ({ ...facet, deleted: !find(facet.agent_id, facet.job_id) }));
}

export const scheduledTaskEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/agent/cron/jobs", noBody, ({ query }, device) =>
    listed(device, query, schedulesOf(device).jobs),
  ),
  endpoint("GET", `${CRON}/jobs`, noBody, ({ params, query }, device) =>
    listed(
      device,
      query,
      schedulesOf(device).jobs.filter(({ agent_id }) => agent_id === params.agent),
    ),
  ),
  endpoint("POST", `${CRON}/jobs`, plainRecord, ({ params, body }, device) =>
    changed(device, schedulesOf(device).create(params.agent, body)),
  ),
  endpoint("GET", JOB, noBody, (asked, device) => withJob(asked, device, (job) => changed(device, job))),
  endpoint("PATCH", JOB, plainRecord, (asked, device) =>
    withJob(asked, device, (job) => changed(device, schedulesOf(device).change(job, asked.body))),
  ),
  endpoint("DELETE", JOB, noBody, (asked, device) =>
    withJob(asked, device, (job) => {
      schedulesOf(device).remove(job);
      return ok();
    }),
  ),
  turned("pause", "paused"),
  turned("resume", "scheduled"),
  turned("enable_staged", "scheduled"),
  endpoint("POST", `${JOB}/run`, noBody, (asked, device) =>
    withJob(asked, device, (job) => {
      const schedules = schedulesOf(device);
      const since = schedules.since(job);
      const retryOf = asked.query.get("retry_of");
      const started = schedules.run(job, retryOf === null ? {} : { retryOf });
      const running = since !== undefined && { running_since: new Date(since).toISOString() };
      return ok({ job: shown(device, job), run_status: started ? "started" : "already_running", ...running });
    }),
  ),
  endpoint("GET", `${CRON}/runs`, noBody, ({ params, query }, device) => {
    const runs = schedulesOf(device).runs.filter(
      ({ agent_id, job_id }) => agent_id === params.agent && job_id === query.get("job_id"),
    );
    return ok({ outputs: inOrder(runs).slice(0, limitOf(query, 100)).map(outputOf) });
  }),
  endpoint("GET", ALL_RUNS, noBody, ({ query }, device) => {
    const { runs, traits } = schedulesOf(device);
    if (traits.isOld) return noRoute;
    const [agent, job, cursor] = ["agent_id", "job_id", "cursor"].map((name) => query.get(name));
    const asked = inOrder(
      runs.filter(({ agent_id, job_id }) => (!agent || agent_id === agent) && (!job || job_id === job)),
    );
    // A place in the order stays one, whatever comes before it.
    const start = cursor ? asked.findIndex((run) => `${run.agent_id} ${run.run_id}` === cursor) + 1 : 0;
    const page = asked.slice(start, start + limitOf(query, 50));
    const last = page.at(-1);
    const next = last && start + page.length < asked.length ? `${last.agent_id} ${last.run_id}` : null;
    return ok({
      runs: page.map(rowOf),
      facets: facetsOf(device),
      skipped: [],
      next_cursor: traits.repeatsCursor && cursor ? cursor : next,
    });
  }),
];
