import { parentPort } from "node:worker_threads";
import { InTurn } from "#shared/in-turn.ts";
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

async function answerTo(job: Job): Promise<Answer> {
  try {
    return { id: job.id, ok: true, value: await run(job) };
  } catch (error) {
    return { id: job.id, ok: false, error: localFileFailureCode(error, "file-job-failed") };
  }
}

const turns = new InTurn();
parentPort?.on("message", (job: Job) => {
  void turns.run("", async () => parentPort?.postMessage(await answerTo(job), []));
});
