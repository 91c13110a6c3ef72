import type { ApplicationLaunch } from "#platform/instance.ts";
import type { Log } from "#platform/shell.ts";

/** True when this launch was meant for the feature, so that no window has to come forward. */
type Takes = (launch: ApplicationLaunch) => boolean | Promise<boolean>;

/** What happens when the user starts the application while it runs. */
export class Launches {
  readonly #focusMain: () => void;
  readonly #log: Log;
  readonly #takers: Takes[] = [];

  constructor(focusMain: () => void, log: Log) {
    this.#focusMain = focusMain;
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
    if (!answers.includes(true)) this.#focusMain();
  }
}
