import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { openDesktop } from "#platform/desktop/open-desktop.ts";
import { launchApplication, type Launched } from "../../support/launch-application.ts";
import { type Ends, missing, openScreen, openSessionBus, startProgram } from "../../support/screen.ts";
import { signIn } from "../../support/sign-in.ts";
import { HOST_OPTIONS, openReadings } from "../readings.ts";

const PATIENCE_MS = 60_000;
/** So long a key is down, and a window needs to come forward. */
const [KEY_MS, WINDOW_MS] = [30, 700];

/** The program without which nobody can type into others here. */
export const missingForOthers = missing("Xvfb", "openbox", "xterm", "dbus-daemon", "../libexec/at-spi-bus-launcher");

/** One computer of the household, with the application as it lies there. */
export class Computer {
  readonly #folder: string;
  readonly #settings: Record<string, string>;
  readonly #ends: (() => Promise<void>)[] = [];
  /** Where the windows of its other programs are. */
  #screen: Record<string, string> = {};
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

  /** Switches the computer on: a screen for other programs, where there can be one, and the application. */
  async begin(): Promise<void> {
    if (!missingForOthers) {
      const ends: Ends = (end) => void this.#ends.unshift(end);
      const screen = await openScreen(ends);
      this.#screen = { ...screen, ...(await openSessionBus(ends, screen)) };
    }
    await this.start();
  }

  async end(): Promise<void> {
    await this.application?.end();
    for (const end of this.#ends) await end();
  }

  async start(): Promise<void> {
    const settings = { ...this.#settings, ...this.#screen };
    const application = await launchApplication(this.#folder, settings, { nodeOptions: HOST_OPTIONS });
    this.application = application;
    const giveUp = Date.now() + PATIENCE_MS;
    while (!(this.#page = application.pages().find((page) => page.url().includes("/index.html")))) {
      if (Date.now() > giveUp) throw new Error("the application shows no window");
      await pause(50);
    }
    this.page.context().setDefaultTimeout(PATIENCE_MS);
  }

  /** The application may go on in another window. */
  async signIn(): Promise<void> {
    this.#page = await signIn(this.page);
  }

  /** Ends the application as the system does, or in the middle of everything, and starts it again. */
  async restart(how: "quit" | "killed" = "quit"): Promise<void> {
    const { application } = this;
    if (how === "killed" && application) process.kill(application.pid, "SIGKILL");
    await (how === "killed" ? application?.ended : application?.end());
    await this.start();
    await this.page.getByRole("button", { name: "New chat" }).first().waitFor();
  }

  /** Types a line into another program. */
  async typeElsewhere(title: string, line: string): Promise<void> {
    const ends: (() => Promise<void>)[] = [];
    const surroundings = this.#screen;
    await startProgram((end) => ends.push(end), "xterm", ["-T", title, "-e", "cat"], { surroundings });
    Object.assign(process.env, surroundings);
    const desktop = await openDesktop();
    const { windows, input } = desktop;
    try {
      const isOpen = async () => (await windows?.all())?.find((window) => window.title === title);
      const giveUp = Date.now() + PATIENCE_MS;
      let window = await isOpen();
      while (!(window ??= await isOpen())) {
        if (Date.now() > giveUp) throw new Error("the other program shows no window");
        await pause(50);
      }
      await windows?.bringForward(window);
      await pause(WINDOW_MS);
      for (const letter of line) {
        await input?.press([letter === " " ? "Space" : letter]);
        await pause(KEY_MS);
      }
      await input?.press(["Enter"]);
      await pause(WINDOW_MS);
    } finally {
      desktop.end();
      for (const close of ends) await close();
    }
  }

  /** What the journal of this computer has of a text. */
  journal = (text: string): string[] =>
    globSync(join(this.#folder, "portable-memory/accounts/*/journal/*/*.jsonl"))
      .flatMap((file) => readFileSync(file, "utf8").split("\n"))
      .filter((line) => line.includes('"type":"key"') && line.includes(text));

  /** How many MB host and page hold. */
  async memory(): Promise<number> {
    if (!this.application) return 0;
    const readings = await openReadings(this.application.browser, this.page, this.application.log());
    const held = [await readings.page.memory(), await readings.host.memory()];
    readings.close();
    return held.reduce((sum, megabytes) => sum + megabytes);
  }
}
