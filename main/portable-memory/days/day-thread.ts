import { existsSync } from "node:fs";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { Exported, LocalDay } from "./export.ts";
import type { RecordQuery, RecordReader } from "./record-view.ts";

export type JobKind = "export" | "records" | "activity" | "details" | "sources" | "snapshot";
export type Job = { id: number; kind: JobKind; root: string; query: RecordQuery };
export type Answer = { id: number } & ({ ok: true; value: unknown } | { ok: false; error: string });

const FILES = ["day-job.worker.js", "day-job.worker.ts"];
/** Whoever reads a day asks for its next page soon. */
const IDLE_MS = 60_000;

type Asked = { resolve: (value: unknown) => void; reject: (error: Error) => void };

/** One thread for all jobs with days, one after the other. It starts when it is needed and goes when it isn't. */
export class DayThread {
  #worker: Worker | undefined;
  #asked = new Map<number, Asked>();
  #last = 0;
  #rest: NodeJS.Timeout | undefined;

  export(root: string, date: string): Promise<Exported> {
    return this.#ask("export", root, { date }) as Promise<Exported>;
  }

  records(root: string, query: RecordQuery, view: "records" | "activity"): ReturnType<RecordReader["view"]> {
    return this.#ask(view, root, query) as ReturnType<RecordReader["view"]>;
  }

  details(root: string, query: RecordQuery): ReturnType<RecordReader["details"]> {
    return this.#ask("details", root, query) as ReturnType<RecordReader["details"]>;
  }

  sources(root: string, query: RecordQuery): ReturnType<RecordReader["sources"]> {
    return this.#ask("sources", root, query) as ReturnType<RecordReader["sources"]>;
  }

  snapshot(local: LocalDay): Promise<{ day: LocalDay; mdContent: Uint8Array }> {
    return this.#ask("snapshot", "", { local }) as Promise<{ day: LocalDay; mdContent: Uint8Array }>;
  }

  /** Settles when none of its jobs can write any more. */
  async cancel(): Promise<void> {
    const worker = this.#worker;
    this.#lose("export-cancelled");
    await worker?.terminate();
  }

  async #ask(kind: JobKind, root: string, query: RecordQuery): Promise<unknown> {
    clearTimeout(this.#rest);
    const worker = (this.#worker ??= this.#start());
    const id = ++this.#last;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    this.#asked.set(id, { resolve, reject });
    worker.postMessage({ id, kind, root, query } satisfies Job, []);
    try {
      return await promise;
    } finally {
      if (!this.#asked.size) this.#rest = setTimeout(() => void this.cancel(), IDLE_MS).unref();
    }
  }

  #start(): Worker {
    const file = FILES.map((name) => join(import.meta.dirname, name)).find((path) => existsSync(path));
    const worker = new Worker(file ?? "", { execArgv: ["--disable-warning=ExperimentalWarning"] });
    worker.unref();
    worker.on("message", (answer: Answer) => {
      const asked = this.#asked.get(answer.id);
      this.#asked.delete(answer.id);
      if (answer.ok) asked?.resolve(answer.value);
      else asked?.reject(new Error(answer.error));
    });
    const lost = () => this.#worker === worker && this.#lose("file-job-failed");
    worker.on("error", lost).on("exit", lost);
    return worker;
  }

  #lose(code: string): void {
    clearTimeout(this.#rest);
    this.#worker = undefined;
    const asked = [...this.#asked.values()];
    this.#asked.clear();
    for (const { reject } of asked) reject(new Error(code));
  }
}
