import { spawn } from "node:child_process";
import { chmodSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { Browser } from "./browser.ts";
import { browserEnvironment } from "./environment.ts";
import { allowed, endOf } from "./launch.ts";
import { forgetStaleLock } from "./profile-lock.ts";

test.skipIf(process.platform === "win32")("a program that never says a word isn't waited for without end", async () => {
  const folder = temporaryFolder();
  const program = join(folder, "browser");
  // What it has started itself holds the pipes when it is gone.
  writeFileSync(program, "#!/bin/sh\nsleep 3\n");
  chmodSync(program, 0o700);
  const launch = { program, name: "Test", profile: folder, headless: true, hosts: {} };
  const rest = { debugging: undefined, locale: undefined, microphone: undefined };
  const hears = { appeared: () => {}, gone: () => {}, mayLoad: () => true, happened: () => {} };
  const started = Browser.start({ ...launch, ...rest, pages: { host: "localhost", port: 1 } }, hears, 200);
  await expect(started).rejects.toThrow("doesn't answer");
});

test.runIf(process.platform === "linux")("only a browser that runs on a profile keeps it locked", () => {
  const profile = temporaryFolder();
  const runsOn = (folder: string) => {
    const child = spawn(process.execPath, ["-e", "setInterval(() => {}, 1e6)", "--", `--user-data-dir=${folder}`]);
    onTestFinished(() => void child.kill());
    return child.pid;
  };
  const isKept = (owner: string) => {
    symlinkSync(owner, join(profile, "SingletonLock"));
    forgetStaleLock(profile);
    const kept = readdirSync(profile).length > 0;
    if (kept) rmSync(join(profile, "SingletonLock"));
    return kept;
  };
  const own = runsOn(`${profile}/`);
  const owners = [`${hostname()}-${own}`, `${hostname()}-${runsOn("/")}`, `${hostname()}-${process.pid}`, `old-${own}`];
  expect(owners.map(isKept)).toEqual([true, false, false, false]);

  // As a copy leaves it that came over a disk without links.
  writeFileSync(join(profile, "SingletonLock"), `${hostname()}-${own}`);
  forgetStaleLock(profile);
  expect(readdirSync(profile)).toEqual([]);
});

test.runIf(process.platform === "linux")(
  "file names keep all letters where the user's language isn't installed",
  () => {
    const { LC_ALL } = browserEnvironment({ PATH: process.env["PATH"], LANG: "xx_XX.UTF-8" });
    expect(LC_ALL).toBe("C.UTF-8");
  },
);

test.runIf(process.platform === "linux")("a proxy for the internet isn't asked for devices at home", () => {
  const LANG = "C.UTF-8";
  expect(browserEnvironment({ LANG })).toEqual({ LANG });
  const { no_proxy } = browserEnvironment({ HTTPS_PROXY: "http://proxy.example:3128", NO_PROXY: "intranet.example" });
  expect(no_proxy?.split(",")).toEqual(expect.arrayContaining(["intranet.example", "192.168.0.0/16"]));
});

test("no browser starts with a switch that gives pages the screen or the microphone without a question", () => {
  const fine = ["--headless", "--use-fake-device-for-media-stream"];
  expect(allowed(fine)).toEqual(fine);
  for (const switched of ["--use-fake-ui-for-media-stream", "--auto-select-desktop-capture-source=Entire screen"])
    expect(() => allowed([...fine, switched])).toThrow("isn't started with");
});

test.each([
  ["the user of a Mac quits it", 0, null, "darwin", { quit: true, crashed: false }],
  ["elsewhere it just ended", 0, null, "linux", { quit: false, crashed: false }],
  ["a Mac ends it", null, "SIGKILL", "darwin", { quit: false, crashed: true, reason: "ended by SIGKILL" }],
  ["it crashes on Windows", 0xc0000005, null, "win32", { quit: false, crashed: true, withSession: false }],
  ["Windows ends the user's session", 0, null, "win32", { quit: false, crashed: false, withSession: true }],
])("how the browser ended: %s", (_, code, signal, platform, end) => {
  expect(endOf(code, signal, platform)).toMatchObject(end);
});
