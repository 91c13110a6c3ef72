import { type ChildProcess, fork } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";

const FILES = ["thumbnail.worker.js", "thumbnail.worker.ts"];
const IDLE_MS = 30_000;

type Size = { width: number; height: number };
/** Of a picture only this, in this size. */
export type DrawnPart = { from: Size & { x: number; y: number }; to: Size };

/** The process that draws small pictures. It comes with the first one, and goes when there is nothing to draw. */
export class ThumbnailProcess {
  #child: ChildProcess | undefined;
  #idle: ReturnType<typeof setTimeout> | undefined;
  #drawn = 0;

  /** Undefined when no picture can be made of these bytes within the time. */
  async draw(bytes: Uint8Array, edge: number, withinMs: number, part?: DrawnPart): Promise<Uint8Array | undefined> {
    clearTimeout(this.#idle);
    const child = (this.#child ??= this.#start());
    const id = ++this.#drawn;
    const { promise, resolve } = Promise.withResolvers<Uint8Array | undefined>();
    const answered = (answer: unknown) => {
      const { id: of, jpeg } = answer as { id: number; jpeg?: Uint8Array };
      if (of === id) resolve(jpeg);
    };
    const late = setTimeout(() => this.end(), withinMs);
    const gone = () => resolve(undefined);
    child.on("message", answered).once("exit", gone);
    child.send({ id, bytes, edge, part }, (error) => error && resolve(undefined));
    try {
      return await promise;
    } finally {
      clearTimeout(late);
      child.off("message", answered).off("exit", gone);
      this.#idle = setTimeout(() => this.end(), IDLE_MS);
      this.#idle.unref();
    }
  }

  end(): void {
    clearTimeout(this.#idle);
    this.#child?.kill("SIGKILL");
    this.#child = undefined;
  }

  #start(): ChildProcess {
    const file = FILES.map((name) => join(import.meta.dirname, name)).find((path) => existsSync(path));
    const child = fork(file ?? "", {
      serialization: "advanced",
      stdio: ["ignore", "ignore", "ignore", "ipc"],
      env: {},
      windowsHide: true,
    });
    child.on("error", () => {});
    child.once("exit", () => {
      if (this.#child === child) this.#child = undefined;
    });
    return child;
  }
}
