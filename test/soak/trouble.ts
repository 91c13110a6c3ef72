import { spawnSync } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import type { Home } from "#sim/home.ts";
import { ask } from "../support/sign-in.ts";
import type { Trouble } from "./use.ts";

/** What is written in a hurry; the device repeats it. */
export const FOLLOW_UP = "And thank you!";

export type Scene = { page: Page; home: Home; pid: number; openOther: () => Promise<void> };

const NAP_MS = 2000;

const deviceOf = ({ home }: Scene) => home.devices[0] as SimulatedDevice;

/** Stops the application and its browser as a closed lid does, or lets them go on. */
function tellAll(pid: number, signal: "STOP" | "CONT"): void {
  const rows = spawnSync("ps", ["-eo", "pid=,ppid="], { encoding: "utf8" }).stdout.trim().split("\n");
  const parents = rows.map((row) => row.trim().split(/\s+/).map(Number) as [number, number]);
  const family = [pid];
  for (const one of family) family.push(...parents.filter(([, parent]) => parent === one).map(([child]) => child));
  for (const one of family) process.kill(one, `SIG${signal}`);
}

/** What happens while the answer is held. `release` lets it go on. */
export const troubles: Record<Trouble, (scene: Scene, release: () => void) => Promise<void>> = {
  async nothing(_scene, release) {
    release();
  },
  async cut(scene, release) {
    deviceOf(scene).drop({ how: "cut", socket: "all" });
    release();
  },
  async closed(scene, release) {
    deviceOf(scene).drop({ how: "close", socket: "chat", refuse: 1 });
    release();
  },
  async "network change"(scene, release) {
    const device = deviceOf(scene);
    const { journal } = scene.home.world;
    const resumed = journal.next(({ frame, route }) => frame?.type === "chat.resume" && route !== "lan");
    device.lan = false;
    // Soon after the last change the question has left through a tunnel anyway.
    if (journal.entries.findLast(({ frame }) => frame?.type === "chat.send")?.route === "lan") await resumed;
    release();
    device.lan = true;
    await device.settled();
  },
  async sleep(scene, release) {
    tellAll(scene.pid, "STOP");
    deviceOf(scene).drop({ how: "cut", socket: "all" });
    // The answer goes on while the computer sleeps.
    release();
    await pause(NAP_MS);
    tellAll(scene.pid, "CONT");
  },
  async switch(scene, release) {
    await scene.openOther();
    release();
  },
  async reload({ page }, release) {
    await page.reload();
    release();
  },
  /** The next message is already written while the answer comes, and waits for its end. */
  async hurry({ page }, release) {
    await ask(page, FOLLOW_UP);
    await page.getByRole("list", { name: "Waiting messages" }).getByText(FOLLOW_UP).waitFor();
    release();
    await page.getByRole("list", { name: "Waiting messages" }).waitFor({ state: "detached" });
  },
  /** The cloud takes the tokens of an hour ago no longer, and the page looks what is new. */
  async "an hour later"({ page, home }, release) {
    for (const cloud of Object.values(home.clouds)) cloud.clockOffset += 3600;
    await page.evaluate(() => dispatchEvent(new Event("online")));
    release();
  },
};
