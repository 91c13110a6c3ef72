import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { composerOf } from "../support/sign-in.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { displayForTest, missing } from "../support/virtual-desktop.ts";
import { agree, connectedComputer } from "./computer.ts";

const isReady = !missing("Xvfb", "openbox", "zsh");

/** A computer on which agents ask to run scripts, in a folder of their own. */
async function computerWithScripts() {
  await displayForTest();
  const environment = { MORVANE_DESKTOP_SYSTEM: "darwin" };
  const computer = await connectedComputer({ headless: false, environment });
  const { device, run } = computer;
  const folder = temporaryFolder();
  // So long such a command may take at most. Who hears nothing in time asks the same again, and it runs once.
  const soon = { withinMs: 4500 };
  const submit = async (script: string) => {
    const expires_at = device.computer.now() + 60_000;
    const wish = { task_id: randomUUID(), expires_at, script, cwd: folder };
    let answer = await run("ps.submit", wish, soon);
    for (let more = 5; more > 0 && !answer.ok; more--) answer = await run("ps.submit", wish, soon);
    return answer;
  };
  const ended = async (task_id: unknown) => {
    for (;;) {
      const { receipt } = await run("ps.query", { task_id, wait_ms: 1000 }, soon);
      const { state } = (receipt ?? { state: "running" }) as { state: string };
      if (!["awaiting_approval", "starting", "running"].includes(state)) return receipt as Record<string, unknown>;
    }
  };
  return { ...computer, folder, submit, ended };
}

test.skipIf(!isReady)("a script runs when the user has read it and said yes, and stops when they say so", async () => {
  const { page, device, question, folder, submit, ended } = await computerWithScripts();
  expect(device.computer.node?.capabilities).toContain("pc.ps.shell");
  await page.getByText("Weekend at the lake").first().click();

  // Enter and Escape say no, and so does closing.
  const refused = await submit("echo no > ran");
  const first = await question();
  await first
    .locator(":focus")
    .and(first.getByRole("button", { name: "Don’t run it" }))
    .waitFor();
  await first.keyboard.press("Enter").catch(() => {});
  expect(await ended(refused["task_id"])).toMatchObject({ state: "denied" });

  // The whole of a long script has to have been in view.
  const lines = Array.from({ length: 60 }, (_, at) => `echo ${at} >> ran`);
  const long = await submit([...lines, "echo \u202Eend"].join("\n"));
  const second = await question();
  const yes = second.getByRole("button", { name: "Run it once" });
  expect(await yes.isEnabled()).toBe(false);
  await second.getByText("⟦U+202E⟧end").scrollIntoViewIfNeeded();
  await agree(second, "Run it once");
  expect(await ended(long["task_id"])).toMatchObject({ state: "succeeded" });
  expect(readFileSync(join(folder, "ran"), "utf8").split("\n")).toHaveLength(61);

  const endless = await submit("while true; do date +%s%N > beat; echo beat; sleep 0.05; done");
  await agree(await question(), "Run it once");
  await expect.poll(() => existsSync(join(folder, "beat"))).toBe(true);
  await page.getByText("A script is running on this computer").waitFor();
  await page.getByRole("button", { name: "Stop", exact: true }).first().click();
  expect(await ended(endless["task_id"])).toMatchObject({ state: "outcome_unknown" });
  await page.getByText("A script is running on this computer").waitFor({ state: "detached" });
});

test.skipIf(!isReady)(
  "a script runs once and has one result, wherever the line breaks and whatever the clocks say",
  async () => {
    const { device, question, folder, submit, ended } = await computerWithScripts();
    const { computer } = device;
    const written = (name: string) => (existsSync(join(folder, name)) ? readFileSync(join(folder, name), "utf8") : "");
    const moments = {
      asked: ["denied", ""],
      running: ["outcome_unknown", "ran\n"],
      over: ["succeeded", "ran\n"],
    } as const;
    for (const [moment, [state, left]] of Object.entries(moments)) {
      const submitted = await submit(`echo ran >> ${moment}${moment === "running" ? "; sleep 60" : ""}`);
      const asked = await question();
      if (moment !== "asked") await agree(asked, "Run it once");
      if (moment !== "asked") await expect.poll(() => written(moment)).toBe("ran\n");
      if (moment === "over") await ended(submitted["task_id"]);
      computer.clockOffset += 3;
      computer.cut();
      await expect.poll(() => computer.node).toBeUndefined();
      await computer.connected();
      computer.repeat(submitted.id);
      expect(await ended(submitted["task_id"]), moment).toMatchObject({ state });
      const answers = () => computer.sent.find(({ command }) => command["id"] === submitted.id)!.results;
      await expect.poll(() => answers().length).toBe(2);
      expect(answers()[1]).toEqual(answers()[0]);
      expect(written(moment)).toBe(left);
    }
  },
);

test.skipIf(!isReady)("Stop ends the script that its turn has begun, at whatever moment it comes", async () => {
  await displayForTest();
  const folder = temporaryFolder();
  // Far more than a slow computer comes to until the press has arrived.
  const steps = Array.from({ length: 200 }, (_, at) => at + 1);
  const script = steps.map((step) => `sleep 0.3; touch $RUN-${step}`).join("\n");
  const turn = (run: number) => ({
    when: `run ${run}`,
    steps: [
      { say: "I begin." },
      { computer: "ps.submit", params: { script: `RUN=${run}\n${script}`, cwd: folder } },
      { say: `The end of ${run}.` },
    ],
  });
  /** After so many steps; below zero before the user has said yes. */
  const moments = [-1, 0, 1, 3];
  const { page, question } = await connectedComputer({
    headless: false,
    environment: { MORVANE_DESKTOP_SYSTEM: "darwin" },
    scenario: {
      name: "scripts",
      agents: [{ id: "main", name: "Tolv", isMain: true }],
      turns: moments.map((_, at) => turn(at)),
    },
  });
  const composer = composerOf(page);
  for (const [run, after] of moments.entries()) {
    await composer.fill(`run ${run}`);
    await composer.press("Enter");
    const asked = await question();
    if (after >= 0) await agree(asked, "Run it once");
    if (after > 0) await expect.poll(() => existsSync(join(folder, `${run}-${after}`)), { interval: 10 }).toBe(true);
    await page.getByRole("button", { name: "Stop", exact: true }).last().click();
    const left = () => readdirSync(folder).filter((name) => name.startsWith(`${run}-`)).length;
    // Who stops at once isn't told after how long.
    await page
      .getByText(/^Stopped( after)?$/)
      .nth(run)
      .waitFor();
    await page.getByText("A script is running on this computer").waitFor({ state: "detached" });
    const atStop = left();
    await pause(800);
    expect(left(), `stopped after ${after} steps`).toBe(atStop);
    expect(atStop).toBeLessThan(steps.length / 2);
  }
});
