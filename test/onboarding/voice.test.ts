import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { speak, waveFile } from "#sim/cloud/voice/speaker.ts";
import { startApplication } from "../support/application.ts";
import { restingPlace } from "../support/at-rest.ts";
import { hummed, microphone } from "../support/microphone.ts";
import { openProfile } from "../support/pages.ts";
import { enterWithoutServices } from "../support/sign-in.ts";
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
  await page.evaluate(watchSoundCard);
  const card = () => page.evaluate(() => (globalThis as unknown as { card: SoundCard }).card);
  return { home, voice, page, card };
}

type SoundCard = {
  /** What the page has played, when it has asked for that, and for when. */
  played: { asked: number; from: number; to: number }[];
  /** How loud the microphone was, tenth by tenth of a second, before the page had anything to do with it. */
  recorded: number[];
};

/** Runs in a page, and notes what goes to its sound card and comes from there. */
function watchSoundCard() {
  const card: SoundCard = { played: [], recorded: [] };
  Object.assign(globalThis, { card });
  const start = Object.getOwnPropertyDescriptor(AudioBufferSourceNode.prototype, "start")!;
  AudioBufferSourceNode.prototype.start = function (from = 0) {
    const asked = this.context.currentTime;
    card.played.push({ asked, from: Math.max(from, asked), to: from + (this.buffer?.duration ?? 0) });
    (start.value as typeof this.start).call(this, from);
  };
  // Beside the page's own recorder, on the thread of the sound.
  const beside = `const register = globalThis.registerProcessor;
    globalThis.registerProcessor = (name, Recorder) => register(name, class extends Recorder {
      samples = 0;
      power = 0;
      process(inputs, ...others) {
        for (const value of inputs[0][0] ?? []) {
          this.power += value * value;
          if (++this.samples < sampleRate / 10) continue;
          this.port.postMessage(Math.sqrt(this.power / this.samples));
          this.samples = this.power = 0;
        }
        return super.process(inputs, ...others);
      }
    });`;
  const add = Object.getOwnPropertyDescriptor(Worklet.prototype, "addModule")!;
  Worklet.prototype.addModule = async function (address) {
    const addModule = (add.value as typeof this.addModule).bind(this);
    await addModule(URL.createObjectURL(new Blob([beside], { type: "text/javascript" })));
    await addModule(address);
  };
  globalThis.AudioWorkletNode = class extends AudioWorkletNode {
    constructor(...given: ConstructorParameters<typeof AudioWorkletNode>) {
      super(...given);
      this.port.addEventListener("message", (event: MessageEvent<unknown>) => {
        if (typeof event.data !== "number") return;
        event.stopImmediatePropagation();
        card.recorded.push(event.data);
      });
    }
  };
}

/** How loud a sound is, tenth by tenth of a second. */
const loudnessOf = (sound: Int16Array, rate: number) =>
  Array.from({ length: Math.floor(sound.length / (rate / 10)) }, (_, at) => {
    const part = sound.subarray((at * rate) / 10, ((at + 1) * rate) / 10);
    return Math.sqrt(part.reduce((sum, value) => sum + (value / 32_768) ** 2, 0) / part.length);
  });

test("all that is said reaches the cloud while the page is busy, and its voice comes without a break", async () => {
  const { home, voice, page, card } = await newcomer(await speak(STORY));
  voice.trouble.jitter = 200;
  await enterWithoutServices(page);
  // Nobody has clicked since the window was loaded anew.
  await page.getByRole("heading", { name: "What keeps you busy" }).waitFor();
  await expect.poll(async () => (await card()).played.at(-1)?.to ?? 0).toBeGreaterThan(2);
  // On a busy computer a piece may come too late to go on without a break.
  const breaks = (await card()).played.filter(({ asked, from }, at, all) => {
    const before = all[at - 1]?.to ?? from;
    return from - before > 0.001 && asked < before;
  });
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
  const sound = loudnessOf(new Int16Array(Uint8Array.from(heard).buffer), 16_000);
  const { recorded } = await card();
  const lost = recorded.filter((given, at) => Math.abs(given - (sound[at] ?? 0)) > given * 0.2 + 0.003);
  expect(recorded.length).toBeGreaterThan(20);
  expect(lost).toEqual([]);
  expect(home.devices[0]?.guide.session?.profile.occupation).toBe("The family");
});

test("who looks elsewhere is neither heard nor spoken to, and loses no word", async () => {
  const { voice, page } = await newcomer(await speak(STORY));
  await enterWithoutServices(page);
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
  await enterWithoutServices(page);
  const button = page.getByRole("button", { name: "Answer aloud" });
  await button.waitFor();
  await page.evaluate(microphone, true);
  const { x, y } = await restingPlace(button);
  const hold = async (leave: boolean) => {
    await page.mouse.move(x + 10, y + 10);
    await page.mouse.down();
    await page.getByPlaceholder("Let go when you are done").waitFor();
    // What is shorter than half a second has no word in it.
    const begun = await page.evaluate(hummed);
    await expect.poll(() => page.evaluate(hummed)).toBeGreaterThan(begun + 1);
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
