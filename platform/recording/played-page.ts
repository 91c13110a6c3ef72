import { Listeners } from "#shared/listeners.ts";
import type { PagePort } from "#shared/page-port.ts";
import type { ShellModel } from "../common/shell-model.ts";
import type { WindowModel } from "../common/window-model.ts";
import type { Page } from "../shell.ts";

/** Plays the page of a window: what its bridge script and its own code would do. */
export class PlayedPage {
  readonly port: PagePort;
  /** Set to true, the page asks to stay open when its window closes. */
  wantsToStay = false;
  /** Local paths of the files that `port.pathsOf` knows. */
  readonly paths = new Map<object, string>();

  readonly #shell: ShellModel;
  readonly #window: WindowModel;
  readonly #page: Page;

  constructor(shell: ShellModel, window: WindowModel, address: string, start: unknown) {
    const listeners = new Map<string, Listeners<[value: unknown]>>();
    this.#shell = shell;
    this.#window = window;
    this.#page = window.pageBegins(
      () => address,
      (channel, value) => listeners.get(channel)?.tell(travelled(value)),
    );
    this.port = {
      start: travelled(start),
      request: async (channel, argument) => travelled(await this.#ask(channel, argument)),
      requestNow: (channel, argument) => {
        const answer = this.#ask(channel, argument);
        if (answer instanceof Promise) throw new Error(`"${channel}" answers later; a test can't block for it`);
        return travelled(answer);
      },
      tell: (channel, argument) => {
        void (async () => this.#ask(channel, argument))().catch(() => {});
      },
      on: (channel, listener) => {
        const heard = listeners.get(channel) ?? new Listeners();
        listeners.set(channel, heard);
        return heard.add(listener);
      },
      fetch: (path, options) => this.#respond(path, options, true),
      pathsOf: (files) => {
        const paths = files.map((file) => this.paths.get(file) ?? "");
        for (const path of paths) if (path) window.fileGiven(path);
        return paths;
      },
    };
  }

  /** Requests an address below the pages' own origin, as markup or `fetch` in the page would. */
  fetch(path: string, init?: RequestInit): Promise<Response> {
    return this.#respond(path, init, false);
  }

  /** The page follows a link in its own window. Answers whether it may. */
  follows(address: string): boolean {
    const allowed = this.#shell.mayNavigate(new URL(address, this.#page.address).href, this.#window);
    if (allowed) void this.#window.load(address);
    return allowed;
  }

  opensWindow(address: string): void {
    this.#shell.refuses(address, "new-window", this.#window);
  }

  #respond(path: string, init: RequestInit | undefined, named: boolean): Promise<Response> {
    const request = new Request(new URL(path, this.#page.address), init);
    return this.#shell.respond(request, named ? { window: this.#window, page: this.#page } : undefined);
  }

  #ask(channel: string, argument: unknown): unknown {
    if (this.#page.life.ended) throw new Error("the page is gone");
    return this.#shell.answer(channel, travelled(argument), { window: this.#window, page: this.#page });
  }
}

/** Values travel as JSON, so a test sees what a real page would get. */
function travelled(value: unknown): unknown {
  const json = JSON.stringify(value) as string | undefined;
  return json === undefined ? undefined : JSON.parse(json);
}
