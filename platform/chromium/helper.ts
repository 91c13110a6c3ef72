import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Browser, NewTarget } from "./browser.ts";
import { reportEvents, type HelperEvent } from "./helper-world.ts";

const manifest = {
  manifest_version: 3,
  version: "1",
  background: { service_worker: "worker.js" },
  permissions: ["downloads", "idle", "notifications", "power", "privacy", "system.display"],
};

const PATIENCE = 30_000;

type Evaluated = { result: { value?: unknown }; exceptionDetails?: { exception?: { description?: string } } };

/** Writes the extension's files. The system shows the name beside notifications. */
export async function writeHelper(folder: string, name: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await Promise.all([
    writeFile(join(folder, "manifest.json"), JSON.stringify({ name, ...manifest })),
    writeFile(join(folder, "worker.js"), `(${reportEvents.toString()})();`),
  ]);
}

/**
 * An extension does what the debugging protocol can't: windows without browser controls, their bounds and focus,
 * displays, notifications, idle state. Its code is in `helper-world.ts`.
 */
export class Helper {
  readonly #browser: Browser;
  readonly #onEvent: (event: HelperEvent) => void;
  #address = "";
  #session = Promise.withResolvers<string>();

  constructor(browser: Browser, onEvent: (event: HelperEvent) => void) {
    this.#browser = browser;
    this.#onEvent = onEvent;
  }

  async load(folder: string): Promise<void> {
    await this.#browser.send("Extensions.loadUnpacked", { path: folder });
    // On a full disk the browser never runs it, without a word.
    const silence = new Error("the browser doesn't run the application's helper; is the disk full?");
    setTimeout(this.#session.reject, PATIENCE, silence).unref();
  }

  /** Takes the worker when it is the helper's own. It can come again: the browser restarts a worker that crashed. */
  takes(worker: NewTarget): boolean {
    if (!worker.address.startsWith("chrome-extension://")) return false;
    if (this.#address && worker.address !== this.#address) return false;
    if (this.#address) this.#session = Promise.withResolvers();
    this.#address = worker.address;
    const { session } = worker;
    this.#browser.listen(session, (method, params) => {
      if (method !== "Runtime.bindingCalled") return;
      const event = JSON.parse(params["payload"] as string) as HelperEvent;
      if (event.kind === "ready") this.#session.resolve(session);
      this.#onEvent(event);
    });
    Promise.all([
      this.#browser.send("Runtime.enable", {}, session),
      this.#browser.send("Runtime.addBinding", { name: "tellHost" }, session),
      this.#browser.resume(worker),
    ]).catch(this.#session.reject);
    return true;
  }

  /** Runs one of the functions of `helper-world.ts` there. */
  async call<Arguments extends unknown[], Answer>(
    run: (...args: Arguments) => Answer | Promise<Answer>,
    ...args: Arguments
  ): Promise<Answer> {
    const session = await this.#session.promise;
    return (await this.#evaluate(session, `(${run.toString()})(...${JSON.stringify(args)})`)) as Answer;
  }

  async #evaluate(session: string, expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.#browser.send<Evaluated>(
      "Runtime.evaluate",
      { expression, awaitPromise: true, returnByValue: true },
      session,
    );
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? "the helper failed");
    return result.value;
  }
}
