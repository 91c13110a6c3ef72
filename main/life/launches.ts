import type { ApplicationLaunch } from "#platform/instance.ts";
import type { Log } from "#platform/shell.ts";
import type { MainWindow } from "../windows/main-window.ts";

/** True when this launch was meant for the feature, so that the window needn't come forward. */
type Takes = (launch: ApplicationLaunch) => boolean | Promise<boolean>;

/** What happens when the user starts the application while it runs. */
export class Launches {
  readonly #main: Pick<MainWindow, "current" | "focus">;
  readonly #log: Log;
  readonly #takers: Takes[] = [];

  constructor(main: Pick<MainWindow, "current" | "focus">, log: Log) {
    this.#main = main;
    this.#log = log;
  }

  /** Each feature sees every launch. */
  offer(takes: Takes): void {
    this.#takers.push(takes);
  }

  async arrived(launch: ApplicationLaunch): Promise<void> {
    const answers = await Promise.all(
      this.#takers.map(async (takes) => {
        try {
          return await takes(launch);
        } catch (error) {
          this.#log("error", "[launch] a feature failed at a further launch", error);
          return false;
        }
      }),
    );
    // What was taken is shown in the window, too, so there has to be one.
    if (!answers.includes(true) || !this.#main.current) this.#main.focus();
  }
}
