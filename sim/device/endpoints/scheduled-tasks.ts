import { plainRecord } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";
import { weekly } from "../weekly.ts";

const JOBS = "/api/v1/agent/agents/:agent/cron/jobs";

type Job = Record<string, unknown> & { id: string };

/** What the demo conversations speak of, and what clients add. */
const jobs = keptFor(({ world }) => {
  const monday = (weeks: number) => weekly(world.now(), 1, 7, weeks);
  const seeded: Job[] = [
    {
      id: "report",
      name: "Heating report",
      prompt: "Sum up what the house has used since last Monday, and say what needs attention.",
      schedule: { kind: "cron", expr: "0 7 * * 1", display: "0 7 * * 1" },
      next_run_at: monday(0),
      last_run_at: monday(-1),
      state: "scheduled",
      enabled: true,
    },
  ];
  return new Map(seeded.map((job) => [job.id, job]));
});

const noJob = notFound("no such task");

export const scheduledTaskEndpoints: Endpoint[] = [
  endpoint("GET", JOBS, noBody, (_, device) => ok({ jobs: [...jobs(device).values()] })),
  endpoint("POST", JOBS, plainRecord, ({ body }, device) => {
    const display = body["schedule"];
    const job = { ...body, id: `job-${jobs(device).size + 1}`, schedule: { kind: "cron", expr: display, display } };
    jobs(device).set(job.id, job);
    return ok({ job });
  }),
  endpoint("GET", `${JOBS}/:id`, noBody, ({ params }, device) => {
    const job = jobs(device).get(params.id);
    return job ? ok({ job }) : noJob;
  }),
  endpoint("PATCH", `${JOBS}/:id`, plainRecord, ({ params, body }, device) => {
    const job = jobs(device).get(params.id);
    return job ? ok({ job: Object.assign(job, body) }) : noJob;
  }),
  endpoint("DELETE", `${JOBS}/:id`, noBody, ({ params }, device) => (jobs(device).delete(params.id) ? ok() : noJob)),
];
