import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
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
  const page = await application.page();
  await signIn(page);
  await page.getByRole("button", { name: "Meetings" }).click();
  await page.getByRole("button", { name: "Record", exact: true }).click();
  const recordings = join(folder, "meeting-recordings");
  const begun = () => readdirSync(recordings).find((id) => existsSync(join(recordings, id, "manifest.json")));
  await expect.poll(begun, { interval: 5 }).toBeDefined();
  const sound = join(recordings, begun() ?? "", "audio");
  rmSync(sound);
  symlinkSync("/dev/full", sound);
  await page.getByText("can’t save the recording to its disk").waitFor();

  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByText("This window stays open until the recording is saved").waitFor();
  rmSync(sound);
  writeFileSync(sound, "");
  // Then the window starts anew.
  await page.waitForEvent("load");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  expect(readFileSync(sound).length).toBeGreaterThan(1000);
});
