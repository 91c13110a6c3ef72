import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { type Home, startHome } from "#sim/home.ts";
import { removeFolder } from "../../support/remove-folder.ts";
import { signInByPassword } from "../../support/sign-in.ts";
import { Computer } from "./computer.ts";
import { type Held, heldIn } from "./held.ts";

const PATIENCE_MS = 60_000;
const DAY_MS = 86_400_000;

/** A household with one device and two computers, whose days go by as fast as one likes. */
export class Life {
  readonly home: Home;
  readonly device: SimulatedDevice;
  readonly computers: readonly [Computer, Computer];
  /** The one at which somebody sits. */
  computer: Computer;
  readonly #folder: string;
  /** Days since the beginning. */
  day = 0;
  #marks = 0;

  private constructor(home: Home, folder: string) {
    const [device] = home.devices;
    if (!device) throw new Error("the household has no device");
    const computer = (name: string) => new Computer(join(folder, name), home.settings);
    this.home = home;
    this.device = device;
    this.computers = [computer("study"), computer("kitchen")];
    [this.computer] = this.computers;
    this.#folder = folder;
  }

  static async begin(): Promise<Life> {
    const folder = mkdtempSync(join(tmpdir(), "month-"));
    const life = new Life(await startHome({ pace: 0, keep: join(folder, "home") }), folder);
    const [study, kitchen] = life.computers;
    await study.begin();
    await study.signIn();
    await kitchen.begin();
    await signInByPassword(kitchen.page);
    return life;
  }

  get page(): Page {
    return this.computer.page;
  }

  /** A number that nothing else has in its name. */
  mark = (): number => ++this.#marks;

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

  /** How many MB the applications hold while nothing is open. */
  async memory(): Promise<number> {
    let held = 0;
    for (const computer of this.computers) {
      this.computer = computer;
      await this.open("New chat");
      held += await computer.memory();
    }
    return held;
  }

  /** Everything that the home does by itself on a day happens meanwhile. */
  async sleep(): Promise<void> {
    this.day++;
    await this.home.world.putForward(DAY_MS);
    for (const { page } of this.computers) await page.evaluate(() => void dispatchEvent(new Event("focus")));
  }

  async end(): Promise<void> {
    for (const computer of this.computers) await computer.end();
    await this.home.close();
    removeFolder(this.#folder);
  }
}
