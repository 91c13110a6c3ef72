import { fork } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { Listeners } from "#shared/listeners.ts";
import type { Off } from "../shell.ts";

/** What can be asked for elsewhere, and what is told from there. */
export type Table = Record<string, (...given: never[]) => unknown>;
export type Asked = { id: number; name: string; given: unknown[] };
export type Told = { id: number; value?: unknown; error?: string } | { name: string; given: unknown[] };

type Line = {
  post(asked: Asked): void;
  /** Whether this process stays for an answer. */
  hold(isAwaited: boolean): void;
  end(): void;
};
const nobody: Line = { post: () => {}, hold: () => {}, end: () => {} };
type Connect = (take: (told: Told) => void, lost: (reason?: unknown) => void) => Line;

/** Calls of the system that keep whoever makes them waiting, or may take their process along, are made elsewhere. */
export class Elsewhere<Calls extends Table, Events extends Table> {
  #line: Line;
  readonly #asked = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #listeners = new Map<keyof Events, Listeners<never[]>>();
  readonly #ends = new Listeners<[reason: Error]>();
  #last = 0;
  #lost: Error | undefined;

  constructor(connect: Connect) {
    this.#line = nobody;
    try {
      this.#line = connect(
        (told) => this.#take(told),
        (reason) => this.#lose(reason),
      );
      this.#line.hold(false);
    } catch (error) {
      this.#lose(error);
    }
  }

  async ask<Name extends keyof Calls & string>(
    name: Name,
    ...given: Parameters<Calls[Name]>
  ): Promise<Awaited<ReturnType<Calls[Name]>>> {
    if (this.#lost) throw this.#lost;
    const answer = Promise.withResolvers<unknown>();
    const id = ++this.#last;
    this.#asked.set(id, answer);
    this.#line.hold(true);
    this.#line.post({ id, name, given });
    return (await answer.promise) as Awaited<ReturnType<Calls[Name]>>;
  }

  on<Name extends keyof Events & string>(name: Name, listener: (...given: Parameters<Events[Name]>) => void): Off {
    const listeners = this.#listeners.get(name) ?? new Listeners();
    this.#listeners.set(name, listeners);
    return listeners.add(listener as (...given: never[]) => void);
  }

  /** Nothing will be told from there any more. */
  onLost(listener: (reason: Error) => void): void {
    if (this.#lost) listener(this.#lost);
    else this.#ends.add(listener);
  }

  end(): void {
    this.#line.end();
  }

  #take(told: Told): void {
    if ("name" in told) {
      this.#listeners.get(told.name)?.tell(...(told.given as never[]));
      return;
    }
    const asked = this.#asked.get(told.id);
    this.#asked.delete(told.id);
    if (!this.#asked.size) this.#line.hold(false);
    if (told.error === undefined) asked?.resolve(told.value);
    else asked?.reject(new Error(told.error));
  }

  #lose(cause: unknown): void {
    if (this.#lost) return;
    const lost = new Error("nobody is there any more", { cause });
    this.#lost = lost;
    for (const { reject } of this.#asked.values()) reject(lost);
    this.#asked.clear();
    this.#ends.tell(lost);
  }
}

/** The built application has all scripts in one folder. */
export function scriptOf(folder: string, name: string): string {
  const files = [`${name}.worker.js`, `${name}.worker.ts`].map((file) => join(folder, file));
  const found = files.find((file) => existsSync(file));
  if (!found) throw new Error(`"${name}" is missing`);
  return found;
}

/** `wake` is for a thread that waits for the system instead of its messages. */
export const inThread =
  (folder: string, name: string, wake: () => void = () => {}): Connect =>
  (take, lost) => {
    const worker = new Worker(scriptOf(folder, name));
    worker.on("message", take).on("error", lost).on("exit", lost);
    return {
      post(asked) {
        worker.postMessage(asked, []);
        wake();
      },
      hold: (isAwaited) => (isAwaited ? worker.ref() : worker.unref()),
      end: () => void worker.terminate(),
    };
  };

export const inProcess =
  (folder: string, name: string): Connect =>
  (take, lost) => {
    const child = fork(scriptOf(folder, name), [], {
      serialization: "advanced",
      stdio: ["ignore", "ignore", "ignore", "ipc"],
      execArgv: ["--disable-warning=ExperimentalWarning"],
      windowsHide: true,
    });
    child.on("message", take).on("error", lost).on("exit", lost);
    return {
      post: (asked) => void child.send(asked, undefined, undefined, () => {}),
      hold(isAwaited) {
        if (isAwaited) child.ref();
        else child.unref();
        if (isAwaited) child.channel?.ref();
        else child.channel?.unref();
      },
      // It puts its things in order by itself.
      end: () => child.connected && child.disconnect(),
    };
  };

const failed = (id: number, error: unknown): Told => ({ id, error: error instanceof Error ? error.message : "failed" });

/** The other side: does what was asked, and says what came of it. */
export function answerTo(calls: Table, { id, name, given }: Asked): Told {
  try {
    return { id, value: calls[name]?.(...(given as never[])) };
  } catch (error) {
    return failed(id, error);
  }
}

/** The same where what was asked takes its time. */
export async function answerLater(calls: Table, { id, name, given }: Asked): Promise<Told> {
  try {
    return { id, value: await calls[name]?.(...(given as never[])) };
  } catch (error) {
    return failed(id, error);
  }
}
