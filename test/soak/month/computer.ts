import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { launchApplication, type Launched } from "../../support/launch-application.ts";
import { HOST_OPTIONS, openReadings } from "../readings.ts";

const PATIENCE_MS = 60_000;

/** One computer of the household, with the application as it lies there. */
export class Computer {
  readonly #folder: string;
  readonly #settings: Record<string, string>;
  application: Launched | undefined;
  #page: Page | undefined;

  constructor(folder: string, settings: Record<string, string>) {
    this.#folder = folder;
    this.#settings = { ...settings, MORVANE_MICROPHONE: "beep" };
  }

  get page(): Page {
    if (!this.#page) throw new Error("the application doesn't run");
    return this.#page;
  }

  async start(): Promise<void> {
    const application = await launchApplication(this.#folder, this.#settings, { nodeOptions: HOST_OPTIONS });
    this.application = application;
    const giveUp = Date.now() + PATIENCE_MS;
    while (!(this.#page = application.pages().find((page) => page.url().includes("/index.html")))) {
      if (Date.now() > giveUp) throw new Error("the application shows no window");
      await pause(50);
    }
    this.page.setDefaultTimeout(PATIENCE_MS);
  }

  /** Ends the application as the system does, or in the middle of everything, and starts it again. */
  async restart(how: "quit" | "killed" = "quit"): Promise<void> {
    const { application } = this;
    if (how === "killed" && application) process.kill(application.pid, "SIGKILL");
    await (how === "killed" ? application?.ended : application?.end());
    await this.start();
    await this.page.getByRole("button", { name: "New chat" }).first().waitFor();
  }

  /** How many MB host and page hold. */
  async memory(): Promise<number> {
    if (!this.application) return 0;
    const readings = await openReadings(this.application.browser, this.page, this.application.log());
    const held = [await readings.page.memory(), await readings.host.memory()];
    readings.close();
    return held.reduce((sum, megabytes) => sum + megabytes);
  }
}
