import { execFileSync } from "node:child_process";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";
import { missing, playTone, soundServerForTest } from "../support/virtual-desktop.ts";

const [MICROPHONE, SPEAKER] = [400, 900];
const pactl = (...words: string[]) => execFileSync("pactl", words, { encoding: "utf8" });

/** How strong each tone is in each half second of the newest recording of this computer. */
async function tonesIn(page: Page): Promise<{ seconds: number; microphone: number[]; speaker: number[] }> {
  return page.evaluate(
    async ([microphone, speaker]) => {
      const { desktop } = globalThis as unknown as {
        desktop: { recordings: { listRecoverable: () => Promise<{ sessionId: string }[]> } };
      };
      const [newest] = await desktop.recordings.listRecoverable();
      const file = await (await fetch(`/@recordings/${newest?.sessionId}`)).arrayBuffer();
      const sound = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(file);
      const samples = sound.getChannelData(0);
      const strength = (frequency = 0) =>
        Array.from({ length: Math.floor(samples.length / 8000) }, (_, at) => {
          const [sine, cosine] = [0, Math.PI / 2].map((shift) =>
            samples
              .subarray(at * 8000, (at + 1) * 8000)
              .reduce((sum, sample, n) => sum + sample * Math.sin((2 * Math.PI * frequency * n) / 16_000 + shift), 0),
          );
          return Math.hypot(sine ?? 0, cosine ?? 0) / 8000;
        });
      return { seconds: sound.duration, microphone: strength(microphone), speaker: strength(speaker) };
    },
    [MICROPHONE, SPEAKER],
  );
}

test.skipIf(missing("pulseaudio", "pactl"))("a recording has both voices, from its beginning to its end", async () => {
  await soundServerForTest();
  await expect.poll(() => pactl("list", "short", "sources")).toContain("microphone");
  pactl("set-default-sink", "speaker");
  pactl("set-default-source", "microphone");
  playTone("room", MICROPHONE);
  playTone("speaker", SPEAKER);
  const { page } = await signedInApplication();
  await page.getByRole("button", { name: "Meetings" }).click();
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await page.getByText("Your microphone and the sound of this computer").waitFor();
  await page.getByRole("timer").getByText("00:04").waitFor();
  await page.getByRole("button", { name: "Finish" }).click();
  await page.getByText("Still on this computer").waitFor();
  const { seconds, microphone, speaker } = await tonesIn(page);
  expect(seconds).toBeGreaterThan(4);
  // The last piece may be shorter than it claims.
  expect(Math.min(...microphone.slice(0, -1))).toBeGreaterThan(0.02);
  expect(Math.min(...speaker.slice(0, -1))).toBeGreaterThan(0.02);
  expect(pactl("list", "short", "sources")).not.toContain("Computer_sound");
});
