import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test } from "vitest";
import { computerSound } from "#platform/linux/computer-sound.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { missing, pcm, playTone, RATE, soundServerForTest } from "#test/support/virtual-desktop.ts";

const pactl = (...words: string[]) => execFileSync("pactl", words, { encoding: "utf8" });

/** Another host, which can't clean up. */
async function killedWhileItListens(folder: string): Promise<string> {
  const module = JSON.stringify(new URL("../../platform/linux/computer-sound.ts", import.meta.url).href);
  const begin = `const sound = (await import(${module})).computerSound(${JSON.stringify(folder)}, () => {});
    console.log((await sound.begin(() => {})).input); setInterval(() => {}, 1000);`;
  const host = spawn(process.execPath, ["--input-type=module", "-e", begin], { stdio: ["ignore", "pipe", "inherit"] });
  const [input] = (await once(host.stdout, "data")) as [Buffer];
  host.kill("SIGKILL");
  await once(host, "exit");
  return input.toString().trim();
}

/** The tone that an input gives now, by how often it goes through zero; 0 for silence. */
async function toneOf(input: string): Promise<number> {
  const recorder = spawn("parec", [...pcm, "--latency-msec=50", `--device=${input}`], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  let heard = Buffer.alloc(0);
  // It can begin with a little silence.
  while (heard.length < 2 * RATE)
    heard = Buffer.concat([heard, ...((await once(recorder.stdout, "data")) as [Buffer])]);
  recorder.kill();
  const last = heard.subarray(heard.length - RATE, heard.length - (heard.length % 2));
  const samples = Array.from({ length: last.length >> 1 }, (_, at) => last.readInt16LE(at * 2));
  if (Math.max(...samples) < 500) return 0;
  const crossings = samples.filter((now, at) => now >= 0 && (samples[at - 1] ?? 0) < 0).length;
  return Math.round((crossings * RATE) / samples.length / 50) * 50;
}

test.skipIf(missing("pulseaudio", "pactl"))(
  "what the speaker plays is an input, also after another speaker was chosen",
  async () => {
    const server = await soundServerForTest();
    await expect.poll(() => pactl("list", "short", "sources")).toContain("microphone");
    pactl("set-default-sink", "speaker");
    const folder = temporaryFolder();
    const endTone = playTone("speaker", 400);
    playTone("headphones", 900);

    const sound = computerSound(folder, () => {});
    const [first, second] = [await sound!.begin(() => {}), await sound!.begin(() => {})];
    await expect.poll(() => toneOf(first.input!)).toBe(400);
    await first.end();
    // The sound server takes along what plays to the speaker of before, and two tones together are none.
    endTone();
    pactl("set-default-sink", "headphones");
    await expect.poll(() => toneOf(second.input!)).toBe(900);
    await second.end();
    expect(pactl("list", "short", "sources")).not.toContain(first.input);

    // A killed host leaves its input behind, and the next start finds it.
    const left = await killedWhileItListens(folder);
    expect(pactl("list", "short", "sources")).toContain(left);
    const next = computerSound(folder, () => {});
    await expect.poll(() => pactl("list", "short", "sources")).not.toContain(left);
    let changes = 0;
    const last = await next!.begin(() => changes++);
    await server.startAgain();
    await expect.poll(() => changes).toBe(1);
    expect(pactl("list", "short", "sources")).toContain(last.input);
    await last.end();
    expect(pactl("list", "short", "sources")).not.toContain(last.input);
  },
);
