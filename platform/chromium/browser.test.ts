import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { Browser } from "./browser.ts";

test.skipIf(process.platform === "win32")("a program that never says a word isn't waited for without end", async () => {
  const folder = temporaryFolder();
  const program = join(folder, "browser");
  // What it has started itself holds the pipes when it is gone.
  writeFileSync(program, "#!/bin/sh\nsleep 3\n");
  chmodSync(program, 0o700);
  const launch = { program, name: "Test", profile: folder, headless: true, debugging: undefined, locale: undefined };
  const hears = { appeared: () => {}, gone: () => {}, mayLoad: () => true, happened: () => {} };
  const started = Browser.start({ ...launch, pages: { host: "localhost", port: 1 } }, hears, 200);
  await expect(started).rejects.toThrow("doesn't answer");
});
