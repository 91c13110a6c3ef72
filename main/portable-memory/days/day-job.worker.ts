import { parentPort } from "node:worker_threads";
import { localFileFailureCode } from "../journal/failure-codes.ts";
import type { Answer, Job } from "./day-thread.ts";
import { exportDay, prepareDaySnapshot } from "./export.ts";
import { RecordReader } from "./record-view.ts";

/** Makes pages and files of whole days, which keeps a processor busy for a while. */
const reader = new RecordReader();

function run({ kind, root, query }: Job): Promise<unknown> {
  switch (kind) {
    case "export":
      return exportDay(root, String(query["date"]));
    case "records":
      return reader.view(root, query);
    case "activity":
      return reader.view(root, query, "activity");
    case "details":
      return reader.details(root, query);
    case "sources":
      return reader.sources(root, query);
    case "snapshot":
      return prepareDaySnapshot(query["local"] as Parameters<typeof prepareDaySnapshot>[0]);
  }
}

let last: Promise<unknown> = Promise.resolve();
parentPort?.on("message", (job: Job) => {
  last = last.then(async () => {
    const answer: Answer = await run(job).then(
      (value) => ({ id: job.id, ok: true, value }),
      (error: unknown) => ({ id: job.id, ok: false, error: localFileFailureCode(error, "file-job-failed") }),
    );
    parentPort?.postMessage(answer, []);
  });
});
