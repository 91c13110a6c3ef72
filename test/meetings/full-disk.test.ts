import { existsSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApplication } from "../support/application.ts";
import { signIn } from "../support/sign-in.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { keepRecordingsHere } from "./play-endings.ts";

test("nobody loses what a full disk has refused, whoever signs out or reloads", async () => {
  const home = await homeForTest();
  keepRecordingsHere(home);
  const folder = temporaryFolder();
  const application = await startApplication(folder, { ...home.settings, MORVANE_MICROPHONE: "beep" });
  const page = await signIn(await application.page());
  await page.getByRole("button", { name: "Meetings" }).click();
  // Its first piece comes when the disk is full.
  await page.evaluate(() => {
    const read = Object.getOwnPropertyDescriptor(Blob.prototype, "arrayBuffer")?.value as () => Promise<ArrayBuffer>;
    const full = new Promise((resolve) => addEventListener("disk-is-full", resolve, { once: true }));
    Blob.prototype.arrayBuffer = function arrayBuffer(this: Blob) {
      return full.then(() => read.call(this));
    };
  });
  await page.getByRole("button", { name: "Record", exact: true }).click();
  const recordings = join(folder, "meeting-recordings");
  const begun = () => readdirSync(recordings).find((id) => existsSync(join(recordings, id, "manifest.json")));
  await expect.poll(begun).toBeDefined();
  const sound = join(recordings, begun() ?? "", "audio");
  const other = join(folder, "other-audio");
  symlinkSync("/dev/full", other);
  renameSync(other, sound);
  await page.evaluate(() => void dispatchEvent(new Event("disk-is-full")));
  await page.getByText("can’t save the recording to its disk").waitFor();

  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByText("This window stays open until the recording is saved").waitFor();
  writeFileSync(other, "");
  // At once: the application may write at any moment.
  renameSync(other, sound);
  // Then the window starts anew.
  await page.waitForEvent("load");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  expect(readFileSync(sound).length).toBeGreaterThan(1000);
});
