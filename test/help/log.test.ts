import { expect, test } from "vitest";
import { STORAGE_KEYS } from "#src/utils/storage/keys.ts";
import { places } from "../support/places.ts";

const LOGS = STORAGE_KEYS.clientLogs;

test.each(["a plain browser", "the desktop application"] as const)(
  "in %s two windows write into one log and lose nothing; after a sign-out nothing is left of it",
  async (place) => {
    const { open } = await places[place]("test/help/log-page.ts");
    const [one, other] = [await open(), await open()];
    const windows = [one, other];
    for (const window of windows) await window.waitForFunction(() => "clientLog" in globalThis);
    await one.evaluate(() => clientLog.signIn("u1"));
    for (const window of windows) {
      await window.waitForFunction(() => clientLog.owner() === "u1");
      await window.evaluate(() => clientLog.work("u1"));
    }
    await Promise.all(windows.map((window, at) => window.evaluate((from) => clientLog.write(from, 90), at * 90)));
    // One window learns of what the other has written a moment later.
    const all = Array.from({ length: 180 }, (_, at) => at);
    await expect.poll(() => one.evaluate(() => clientLog.read())).toEqual(all);

    // A report has also what another window hasn't written yet, which it does half a minute later. A busy one says it late.
    await other.evaluate(() => clientLog.note(180));
    await expect.poll(() => one.evaluate(() => clientLog.read()), { timeout: 20_000 }).toEqual([...all, 180]);

    const writing = other.evaluate(() => clientLog.write(0, 400));
    await one.evaluate(() => clientLog.write(0, 20));
    await one.evaluate(() => clientLog.signOut());
    await other.waitForFunction(() => clientLog.owner() === undefined);
    await other.evaluate(() => clientLog.forget());
    await writing;
    for (const window of windows)
      await window.waitForFunction((name) => !Object.keys(localStorage).some((key) => key.startsWith(name)), LOGS);
  },
);
