import { existsSync } from "node:fs";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { Copied, SnapshotSource } from "./snapshot.ts";
import { type StageCode, StageError } from "./stage-error.ts";

type Work =
  | { copy: { source: SnapshotSource; target: string }; measure?: undefined }
  | { copy?: undefined; measure: string };
export type Question = { id: number } & Work;
export type Answer = { id: number } & (Copied | { size: number } | { failure: { code: StageCode; detail: string } });

const IDLE_MS = 5000;
const FILES = ["staging.worker.js", "staging.worker.ts"];

type Asked = { resolve: (answer: Answer) => void; reject: (error: Error) => void };

/** The thread that reads, masks and copies. It starts when it is needed and goes when it isn't. */
export class StagingThread {
  #worker: Worker | undefined;
  #asked = new Map<number, Asked>();
  #last = 0;
  #rest: NodeJS.Timeout | undefined;

  copy(source: SnapshotSource, target: string): Promise<Copied> {
    return this.#ask({ copy: { source, target } }) as Promise<Copied>;
  }

  async unpackedSize(path: string): Promise<number> {
    return ((await this.#ask({ measure: path })) as { size: number }).size;
  }

  async #ask(work: Work): Promise<Answer> {
    clearTimeout(this.#rest);
    const worker = (this.#worker ??= this.#start());
    const id = ++this.#last;
    const answer = await new Promise<Answer>((resolve, reject) => {
      this.#asked.set(id, { resolve, reject });
      worker.postMessage({ id, ...work }, []);
    });
    if (!this.#asked.size) this.#rest = setTimeout(() => this.close(), IDLE_MS).unref();
    if ("failure" in answer) throw new StageError(answer.failure.code, answer.failure.detail);
    return answer;
  }

  #start(): Worker {
    const file = FILES.map((name) => join(import.meta.dirname, name)).find((path) => existsSync(path));
    const worker = new Worker(file ?? "");
    worker.unref();
    worker.on("message", (answer: Answer) => {
      this.#asked.get(answer.id)?.resolve(answer);
      this.#asked.delete(answer.id);
    });
    const lose = (reason?: string) => {
      if (this.#worker === worker) this.close(reason);
    };
    worker.on("error", (error) => lose(String(error))).on("exit", () => lose());
    return worker;
  }

  close(reason = "the thread has ended"): void {
    clearTimeout(this.#rest);
    void this.#worker?.terminate();
    this.#worker = undefined;
    const asked = [...this.#asked.values()];
    this.#asked.clear();
    for (const { reject } of asked) reject(new StageError("STAGE_FAILED", reason));
  }
}
