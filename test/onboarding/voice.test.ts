import { writeFileSync } from "node:fs";
import { availableParallelism, loadavg } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { speak, SPOKEN_RATE, waveFile } from "#sim/cloud/voice/speaker.ts";
import { startApplication } from "../support/application.ts";
import { microphone } from "../support/microphone.ts";
import { openProfile } from "../support/pages.ts";
import { enterCode } from "../support/sign-in.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const STORY =
  "The new house keeps me busy, with all its boxes, and the letters that nobody has opened yet, and the garden.";

/** A newcomer in the application, who has this in front of the microphone. */
async function newcomer(said: Int16Array) {
  const home = await homeForTest({ isNew: true });
  const { voice } = home.clouds.Global;
  const file = join(temporaryFolder(), "answer.wav");
  writeFileSync(file, waveFile(said));
  const application = await startApplication(temporaryFolder(), { ...home.settings, MORVANE_MICROPHONE: file });
  const page = await application.page();
  // What the page gives to the sound card, and for when.
  await page.evaluate(() => {
    const played: [from: number, to: number][] = [];
    Object.assign(globalThis, { played });
    const real = Object.getOwnPropertyDescriptor(AudioBufferSourceNode.prototype, "start")!;
    AudioBufferSourceNode.prototype.start = function (from = 0) {
      played.push([Math.max(from, this.context.currentTime), from + (this.buffer?.duration ?? 0)]);
      (real.value as typeof this.start).call(this, from);
    };
  });
  const played = () => page.evaluate(() => (globalThis as unknown as { played: [number, number][] }).played);
  return { home, voice, page, played };
}

/** How loud a sound is, tenth by tenth of a second. */
const loudnessOf = (sound: Int16Array, rate: number) =>
  Array.from({ length: Math.floor(sound.length / (rate / 10)) }, (_, at) => {
    const part = sound.subarray((at * rate) / 10, ((at + 1) * rate) / 10);
    return Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / part.length);
  });

/** 1 for two that rise and fall together, wherever the one begins in the other. */
function likeness(one: readonly number[], other: readonly number[]): number {
  const similar = (a: readonly number[], b: readonly number[]) => {
    const length = Math.min(a.length, b.length);
    const mean = (all: readonly number[]) => all.slice(0, length).reduce((sum, value) => sum + value, 0) / length;
    const [x, y] = [a.slice(0, length).map((v) => v - mean(a)), b.slice(0, length).map((v) => v - mean(b))];
    const dot = (p: number[], q: number[]) => p.reduce((sum, value, at) => sum + value * q[at]!, 0);
    return dot(x, y) / Math.sqrt(dot(x, x) * dot(y, y));
  };
  return Math.max(
    ...Array.from({ length: 20 }, (_, lag) => [similar(one, other.slice(lag)), similar(one.slice(lag), other)]).flat(),
  );
}

// Where others need the processor, the browser itself loses sound.
const isCalm = loadavg()[0]! < availableParallelism();

test.runIf(isCalm)(
  "all that is said reaches the cloud while the page is busy, and its voice comes without a break",
  async () => {
    const said = await speak(STORY);
    const { home, voice, page, played } = await newcomer(said);
    voice.trouble.jitter = 200;
    await enterCode(page);
    // Nobody has clicked since the window was loaded anew.
    await page.getByRole("heading", { name: "What keeps you busy" }).waitFor();
    await expect.poll(async () => (await played()).at(-1)?.[1] ?? 0).toBeGreaterThan(2);
    const line = await played();
    const breaks = line.filter(([from], at) => at > 0 && from - line[at - 1]![1] > 0.001);
    expect(breaks).toEqual([]);

    await page.getByRole("button", { name: "Answer aloud" }).click();
    await page.getByRole("button", { name: "Done speaking" }).waitFor();
    for (let times = 0; times < 5; times++) {
      await page.evaluate(() => {
        const end = performance.now() + 600;
        while (performance.now() < end);
      });
    }
    await page.getByRole("button", { name: "Plan the dinners" }).waitFor();
    const heard = Buffer.concat(voice.sessions.at(-1)!.heard);
    const sound = new Int16Array(Uint8Array.from(heard).buffer);
    expect(likeness(loudnessOf(said, SPOKEN_RATE), loudnessOf(sound, 16_000))).toBeGreaterThan(0.7);
    expect(home.devices[0]?.guide.session?.profile.occupation).toBe("The family");
  },
);

test("who looks elsewhere is neither heard nor spoken to, and loses no word", async () => {
  const { voice, page } = await newcomer(await speak(STORY));
  await enterCode(page);
  await page.getByRole("heading", { name: "What keeps you busy" }).waitFor();
  await page.getByRole("button", { name: "Answer aloud" }).click();
  await expect.poll(() => voice.sessions.at(-1)?.heard.length ?? 0).toBeGreaterThan(20);
  await page.evaluate(() => {
    Object.defineProperty(document, "hidden", { configurable: true, value: true });
    document.dispatchEvent(new Event("visibilitychange"));
  });
  await expect.poll(() => voice.open).toBe(0);
  // What was said until then isn't lost.
  await expect.poll(() => page.getByLabel("Your answer").inputValue()).toContain("Put milk");
  expect(await page.getByRole("alert").count()).toBe(0);
});

test("a button that is held hears as long as it is held, and a blocked microphone says why", async () => {
  const home = await homeForTest({ pages: "out/pages", port: 0, isNew: true });
  const page = await (await openProfile({ baseURL: home.ready.url ?? "" })).newPage();
  await page.goto("/");
  await enterCode(page);
  const button = page.getByRole("button", { name: "Answer aloud" });
  await button.waitFor();
  await page.evaluate(microphone, true);
  const { x, y } = (await button.boundingBox())!;
  const hold = async (leave: boolean) => {
    await page.mouse.move(x + 10, y + 10);
    await page.mouse.down();
    await page.getByPlaceholder("Let go when you are done").waitFor();
    await pause(600);
    if (leave) {
      await page.mouse.move(x - 200, y + 100, { steps: 5 });
      await page.getByPlaceholder("Let go to cancel").waitFor();
    }
    await page.mouse.up();
  };
  await hold(true);
  await page.getByPlaceholder("Cancelled").waitFor();
  expect(await page.getByLabel("Your answer").inputValue()).toBe("");
  await hold(false);
  await expect.poll(() => page.getByLabel("Your answer").inputValue()).toContain("Put milk");

  await page.evaluate(microphone, false);
  await button.focus();
  await page.keyboard.press("Enter");
  await page.getByText("The microphone is blocked").waitFor();
  // Who types instead isn't reminded of it.
  await page.getByLabel("Your answer").fill("The garden");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Plan the dinners" }).waitFor();
  expect(await page.getByRole("alert").count()).toBe(0);
});
