import { randomUUID } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { ComputerTaskEngine } from "#main/computer-control/tasks/engine.ts";
import { launchComputerZsh } from "#main/computer-control/tasks/zsh.ts";
import { randomFrom } from "#shared/random.ts";
import type { Mix } from "./run.ts";

const STEPS = 14;
const SESSION = "morvane:u:main:1";
const SCOPE = { owner: "ada", tolv_id: "MVT1", host_instance_id: "mvapp-1" };
const UNDER_WAY = ["awaiting_approval", "starting", "running"];

type Wish = { task_id: string; expires_at: number; script: string };
type Receipt = { state: string; stdout: string };

/** Agents ask for scripts while answers get lost, lines break and the application dies. */
export const mix: Mix = {
  times: 60,
  play: async (seed, print) => {
    const folder = await realpath(await mkdtemp(join(tmpdir(), "mix-scripts-")));
    try {
      return await play(folder, seed, print);
    } finally {
      await rm(folder, { recursive: true });
    }
  },
};

async function play(folder: string, seed: number, print: ((line: string) => void) | undefined) {
  const random = randomFrom(seed);
  /** What the user has said to each task, in the order of the questions. */
  const agreed = new Map<string, boolean[]>();
  let answer = true;
  let isSilent = false;
  const begin = async () => {
    const control = join(folder, "application");
    await mkdir(control, { recursive: true });
    return new ComputerTaskEngine({
      storePath: join(control, "receipts.json"),
      environment: { platform: "linux", home: folder, desktop: folder, controlRoot: control },
      launchShell: launchComputerZsh("darwin"),
      tools: { discard: async () => {}, fetch },
      ask: async ({ request }, signal) => {
        const said = answer;
        if (isSilent) return new Promise(() => {});
        await pause(random(6));
        if (signal.aborted) return false;
        agreed.set(request.task_id, [...(agreed.get(request.task_id) ?? []), said]);
        return said;
      },
      changed: () => {},
      log: () => {},
    });
  };
  let engine = await begin();
  const wishes: Wish[] = [];
  const ask = (wish: Wish) => engine.prepare(SCOPE, SESSION, { ...wish }).catch((error: { code: string }) => error);
  const receiptOf = async ({ task_id }: Wish) => {
    const answered = await engine.query(SCOPE, SESSION, { task_id }).catch(() => undefined);
    return answered?.["receipt"] as Receipt | undefined;
  };

  for (let step = 0; step < STEPS; step++) {
    const what = random(8);
    if (what < 4 || wishes.length === 0) {
      answer = random(4) > 0;
      isSilent = random(8) === 0;
      const task_id = randomUUID();
      const script = `echo run >> ran-${task_id}; sleep 0.0${random(6)}; echo end >> ran-${task_id}; echo said`;
      wishes.push({ task_id, script, expires_at: Date.now() + 60_000 });
      print?.(`asks for ${task_id.slice(0, 4)}, which gets ${isSilent ? "no answer" : answer ? "a yes" : "a no"}`);
      await ask(wishes.at(-1)!);
    } else if (what === 4) {
      const again = wishes[random(wishes.length)]!;
      print?.(`asks again for ${again.task_id.slice(0, 4)}`);
      await ask(again);
    } else if (what === 5) {
      print?.("the line breaks");
      await engine.disconnect(SCOPE);
    } else if (what === 6) {
      const one = wishes[random(wishes.length)]!;
      print?.(`cancels ${one.task_id.slice(0, 4)}`);
      await engine.cancel(SCOPE, SESSION, one.task_id).catch(() => {});
    } else {
      print?.("the application dies, and begins again");
      // Nothing is written down any more by the one that is gone. Its script ends with it.
      const receipts = join(folder, "application/receipts.json");
      // In one go: whatever began after the reading would be missing in it.
      const stored = existsSync(receipts) ? readFileSync(receipts) : undefined;
      await engine.close();
      if (stored) await writeFile(receipts, stored);
      engine = await begin();
    }
    await pause(random(60));
  }
  await engine.stopAll();

  for (const wish of wishes) {
    const name = wish.task_id.slice(0, 4);
    const ran = (await readFile(join(folder, `ran-${wish.task_id}`), "utf8").catch(() => "")).trim().split("\n");
    const runs = ran.filter((line) => line === "run").length;
    const receipt = await receiptOf(wish);
    const yes = agreed.get(wish.task_id)?.includes(true) ?? false;
    if (runs > 1) return `${name} ran ${runs} times`;
    if (runs === 1 && !yes) return `${name} ran without a yes`;
    if ((agreed.get(wish.task_id)?.length ?? 0) > 1) return `the user was asked about ${name} twice`;
    if (runs === 1 && !receipt) return `${name} ran, and nothing tells of it`;
    if (!receipt) continue;
    if (UNDER_WAY.includes(receipt.state)) return `${name} is said to be ${receipt.state}`;
    if (receipt.state === "succeeded" && ran.at(-1) !== "end") return `${name} is said to have succeeded`;
    if (["denied", "failed"].includes(receipt.state) && runs > 0)
      return `${name} ran, and is said to be ${receipt.state}`;
  }
  await engine.close();
  return undefined;
}
