import { execFileSync } from "node:child_process";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";
import { playTone, soundServerForTest } from "../support/virtual-desktop.ts";
import { keepRecordingsHere } from "./play-endings.ts";

const [MICROPHONE, SPEAKER] = [400, 900];
export const pactl = (...words: string[]): string => execFileSync("pactl", words, { encoding: "utf8" });

/** The application on a computer whose microphone hears one tone, while its speaker plays another. */
export async function applicationThatHears(environment: Record<string, string> = {}, headless = true) {
  const server = await soundServerForTest();
  const play = async () => {
    await expect.poll(() => pactl("list", "short", "sources")).toContain("microphone");
    pactl("set-default-sink", "speaker");
    pactl("set-default-source", "microphone");
    playTone("room", MICROPHONE, { likeCall: true });
    // It moves along when another speaker is chosen.
    playTone("speaker", SPEAKER, { likeCall: true });
  };
  await play();
  const { page, home, ...rest } = await signedInApplication({}, environment, headless);
  keepRecordingsHere(home);
  await page.getByRole("button", { name: "Meetings" }).click();
  const record = async () => {
    await page.getByRole("button", { name: "Record", exact: true }).click();
    await page.getByText("Your microphone and this computer’s audio").waitFor();
  };
  const startSoundAgain = () => server.startAgain().then(play);
  return { page, home, record, startSoundAgain, ...rest };
}

/** How strong each tone is in each half second of the newest recording of this computer. */
export async function tonesIn(page: Page): Promise<{ seconds: number; microphone: number[]; speaker: number[] }> {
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

/** Waits until the recording is so many seconds longer. */
export async function recordMore(page: Page, seconds: number): Promise<void> {
  const elapsed = async () => {
    const [minutes = 0, rest = 0] = ((await page.getByRole("timer").textContent()) ?? "").split(":").map(Number);
    return minutes * 60 + rest;
  };
  const begun = await elapsed();
  await expect.poll(elapsed).toBeGreaterThanOrEqual(begun + seconds);
}
