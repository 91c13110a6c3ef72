import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { type Home, startHome } from "#sim/home.ts";
import { launchApplication, type Launched } from "../../support/launch-application.ts";
import { HOST_OPTIONS, openReadings } from "../readings.ts";
import { type Held, heldIn } from "./held.ts";
import { composerOf, signIn } from "../../support/sign-in.ts";

const PATIENCE_MS = 60_000;
const DAY_MS = 86_400_000;

/** A household with one computer and its device, whose days go by as fast as one likes. */
export class Life {
  readonly home: Home;
  readonly device: SimulatedDevice;
  readonly #folder: string;
  #application: Launched | undefined;
  #page: Page | undefined;
  /** Days since the beginning. */
  day = 0;

  private constructor(home: Home, folder: string) {
    const [device] = home.devices;
    if (!device) throw new Error("the household has no device");
    this.home = home;
    this.device = device;
    this.#folder = folder;
  }

  static async begin(): Promise<Life> {
    const folder = mkdtempSync(join(tmpdir(), "month-"));
    const life = new Life(await startHome({ pace: 0, keep: join(folder, "home") }), folder);
    await life.start();
    await signIn(life.page);
    return life;
  }

  get page(): Page {
    if (!this.#page) throw new Error("the application doesn't run");
    return this.#page;
  }

  get application(): Launched {
    if (!this.#application) throw new Error("the application doesn't run");
    return this.#application;
  }

  async start(): Promise<void> {
    const settings = { ...this.home.settings, MORVANE_MICROPHONE: "beep" };
    this.#application = await launchApplication(join(this.#folder, "computer"), settings, {
      nodeOptions: HOST_OPTIONS,
    });
    const giveUp = Date.now() + PATIENCE_MS;
    while (!(this.#page = this.#application.pages().find((page) => page.url().includes("/index.html")))) {
      if (Date.now() > giveUp) throw new Error("the application shows no window");
      await pause(50);
    }
    this.page.setDefaultTimeout(PATIENCE_MS);
  }

  /** With the password, as a second code within a minute isn't sent. */
  async signInAgain(): Promise<void> {
    await this.page.getByRole("button", { name: "Use a password instead" }).click();
    await this.page.getByRole("textbox", { name: "E-mail" }).fill("demo@example.com");
    await this.page.getByRole("textbox", { name: "Password" }).fill("tolv-demo-1");
    const agrees = this.page.getByRole("checkbox");
    if (await agrees.count()) await agrees.check();
    await this.page.keyboard.press("Enter");
    await composerOf(this.page).waitFor();
  }

  /** Ends the application as the system does, or in the middle of everything. */
  async restart(how: "quit" | "killed" = "quit"): Promise<void> {
    const { application } = this;
    if (how === "killed") process.kill(application.pid, "SIGKILL");
    await (how === "killed" ? application.ended : application.end());
    await this.start();
    await composerOf(this.page)
      .or(this.page.getByRole("button", { name: "New chat" }))
      .first()
      .waitFor();
  }

  /** To a page of the rail. */
  async open(name: "Meetings" | "Schedules" | "Apps" | "Files" | "Photos" | "New chat"): Promise<void> {
    // The library has a rail of its own.
    await this.page.getByRole("button", { name: "Agents", exact: true }).first().click();
    const place = this.page.getByRole("button", { name, exact: true }).first();
    if ((name === "Files" || name === "Photos") && !(await place.isVisible()))
      await this.page.getByRole("button", { name: "More", exact: true }).first().click();
    await place.click();
  }

  /** What stands behind the page's own address. */
  async openAt(address: string): Promise<void> {
    await this.page.evaluate((hash) => void (location.hash = hash), address);
  }

  /** What device and cloud have written down. */
  held = (): Held => heldIn(join(this.#folder, "home"));

  async until(isSo: () => boolean, what: string): Promise<void> {
    const giveUp = Date.now() + PATIENCE_MS;
    while (!isSo()) {
      if (Date.now() > giveUp) throw new Error(`never true: ${what}`);
      await pause(100);
    }
  }

  /** How many MB host and page hold while nothing is open. */
  async memory(): Promise<number> {
    await this.open("New chat");
    const readings = await openReadings(this.application.browser, this.page, this.application.log());
    const held = [await readings.page.memory(), await readings.host.memory()];
    readings.close();
    return held.reduce((sum, megabytes) => sum + megabytes);
  }

  /** Everything that the home does by itself on a day happens meanwhile. */
  async sleep(): Promise<void> {
    this.day++;
    await this.home.world.putForward(DAY_MS);
    await this.page.evaluate(() => void dispatchEvent(new Event("focus")));
  }

  async end(): Promise<void> {
    await this.#application?.end();
    await this.home.close();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  }
}
