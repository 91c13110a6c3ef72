import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const RECORD = "/api/v1/file/record";
const SECONDS = 3;

/** A quiet recording. */
function wav(): Buffer {
  const [rate, head] = [8000, Buffer.alloc(44)];
  const bytes = rate * SECONDS;
  head.write("RIFF", 0);
  head.writeUInt32LE(36 + bytes, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE(rate, 28);
  head.writeUInt16LE(1, 32);
  head.writeUInt16LE(8, 34);
  head.write("data", 36);
  head.writeUInt32LE(bytes, 40);
  return Buffer.concat([head, Buffer.alloc(bytes, 128)]);
}

test("a sound file becomes one meeting though answers are lost, and an address leads into it", async () => {
  const keep = temporaryFolder();
  const { page, home } = await chatPage({}, {}, { keep });
  const device = home.devices[0]!;
  await page.getByRole("button", { name: "Meetings" }).click();
  const choose = async (name: string, buffer: Buffer) => {
    const chooser = page.waitForEvent("filechooser");
    await page.getByRole("button", { name: "Import" }).click();
    await (await chooser).setFiles({ name, mimeType: "audio/wav", buffer });
  };
  await choose("notes.txt", Buffer.from("no sound"));
  await page.getByText("This kind of file can’t be imported").waitFor();

  device.fail(`POST ${RECORD}`, "lost-answer");
  device.fail(`POST ${RECORD}/*`, "lost-answer");
  await choose("Roof 屋顶.wav", wav());
  const row = page.getByRole("button", { name: /^Roof 屋顶/ });
  // It opens by itself.
  await page.getByRole("heading", { name: "Roof 屋顶" }).waitFor();
  await page.getByRole("button", { name: "Meetings" }).first().click();
  await row.first().waitFor();
  expect(await row.count()).toBe(1);
  const sounds = readdirSync(keep, { recursive: true, encoding: "utf8" }).filter((path) => path.endsWith("屋顶.wav"));
  // When a connection breaks, a browser sends by itself once more.
  expect(new Set(sounds.map((path) => readFileSync(join(keep, path)).equals(wav())))).toEqual(new Set([true]));

  const sent = home.world.journal.entries.find(({ path }) => path.endsWith("/audio"));
  const id = sent?.path.split("/").at(-2);
  await page.evaluate((to) => (location.href = to), `#/workspace/meetings?meetingId=${id}&sourceStart=2`);
  const player = page.locator("audio");
  await expect.poll(() => player.evaluate((audio) => (audio as HTMLAudioElement).currentTime)).toBe(2);
  await page.getByRole("heading", { name: "Roof 屋顶" }).waitFor();
});

test("another sound takes the place of a meeting's own, once, though the answer is lost", async () => {
  const { page, home } = await chatPage({}, {}, { keep: temporaryFolder() });
  await page.getByRole("button", { name: "Meetings" }).click();
  const row = page.getByRole("button", { name: /^School roof, three offers/ });
  await row.hover();
  await page
    .getByRole("main")
    .getByRole("button", { name: /^More actions for/ })
    .first()
    .click();
  await page.getByRole("menuitem", { name: "Replace the audio" }).click();
  home.devices[0]!.fail(`POST ${RECORD}/*`, "lost-answer");
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Choose a file" }).click();
  await (await chooser).setFiles({ name: "better.wav", mimeType: "audio/wav", buffer: wav() });
  await page.getByText(/Transcribing|Summarising/).waitFor();
  await row.click();
  await expect.poll(() => page.locator("audio").getAttribute("src")).toContain("better.wav");
});

test("the button of a failed meeting stays where one points at it", async () => {
  const { page } = await chatPage({});
  await page.getByRole("button", { name: "Meetings" }).click();
  await page.getByRole("main").getByRole("button", { name: "Try again" }).click();
  await page.getByText(/Transcribing|Summarising/).waitFor();
});
