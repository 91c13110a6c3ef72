import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import type { Platform } from "#platform/shell.ts";
import { fillDisk } from "#test/support/fill-disk.ts";
import { hostForTest } from "#test/support/host.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { updateServerForTest } from "#test/support/update-server.ts";
import { zipOf } from "#sim/zip.ts";
import { BundleStore } from "./bundle-store.ts";
import { landBundle } from "./land-bundle.ts";
import { validateRevocationShape } from "./signed-documents.ts";
import { compareRendererVersions, isSafeVersion } from "./versions.ts";

afterEach(() => void vi.useRealTimers());

const bundle = (text: string) =>
  zipOf([
    { name: "index.html", content: text },
    { name: "assets/a.js", content: text },
  ]);

async function hostWithUpdates() {
  const server = await updateServerForTest();
  const settings = { MORVANE_PAGE_UPDATE_SERVERS: server.address, MORVANE_PAGE_UPDATE_KEYS: server.key };
  /** Each start looks for updates by itself; it has ended then. */
  const start = async (folder?: string, platform: Platform = "linux") => {
    const started = hostForTest({ settings, platform, ...(folder ? { folder } : {}) });
    const { host, shell } = started;
    const pages = join(started.folder, "pages");
    mkdirSync(join(started.folder, "installed-pages"), { recursive: true });
    writeFileSync(join(started.folder, "installed-pages/index.html"), "installed");
    shell.serve("/", host.bundles.serve);
    const window = host.main.open();
    await host.bundles.check();
    const shown = async (path = "/index.html") => {
      await expect.poll(() => started.pageOf(window)).toBeDefined();
      return (await started.pageOf(window).fetch(path)).text();
    };
    return { ...started, bundles: host.bundles, pages, window, shown };
  };
  return { server, start };
}

test("a signed update lands beside the running pages, shows with the next start, and stays once it lives", async () => {
  const { server, start } = await hostWithUpdates();
  const first = await start();
  server.offer("1.2.0", bundle("new"));
  const page = await first.desktopOf(first.window);
  const told: unknown[] = [];
  page.onPendingRendererUpdateChanged?.((pending) => told.push(pending));
  await first.bundles.check();
  expect([await first.shown(), await page.getPendingRendererUpdate?.()]).toEqual([
    "installed",
    { pending: true, version: "1.2.0" },
  ]);

  const second = await start(first.folder);
  expect([await second.shown(), second.bundles.pending()]).toEqual(["new", { pending: false }]);
  const next = await second.desktopOf(second.window);
  next.reportStarted?.();
  expect((await next.getRendererInfo?.())?.current).toBe("1.2.0");

  // Any number of updates without a restart leaves what runs in place.
  for (const version of ["1.3.0", "1.4.0", "1.5.0", "1.6.0"]) {
    server.offer(version, bundle(version));
    await second.bundles.check();
  }
  expect(readdirSync(second.pages).filter(isSafeVersion).sort()).toEqual(["1.2.0", "1.5.0", "1.6.0"]);
  expect(await second.shown("/assets/a.js")).toBe("new");
});

test("a version that fails is taken back, twice and it never returns; a silent one gets a few more chances", async () => {
  const { server, start } = await hostWithUpdates();
  const { folder, bundles } = await start();
  server.offer("1.2.0", bundle("good"));
  await bundles.check();
  const good = await start(folder);
  (await good.desktopOf(good.window)).reportStarted?.();

  server.offer("1.3.0", bundle("broken"));
  for (const pending of [true, true, false]) {
    const run = await start(folder);
    expect([await run.shown(), run.bundles.pending().pending]).toEqual(["good", pending]);
    const failing = await start(folder);
    expect(await failing.shown()).toBe(pending ? "broken" : "good");
    if (!pending) continue;
    failing.system.pageLost(failing.window);
    await expect.poll(() => failing.shown()).toBe("good");
  }

  server.offer("1.4.0", bundle("silent"));
  for (const pending of [true, true, true, false]) {
    const run = await start(folder);
    expect(run.bundles.pending().pending).toBe(pending);
    if (!pending) continue;
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const silent = await start(folder);
    expect(silent.bundles.version).toBe("1.4.0");
    await vi.advanceTimersByTimeAsync(20_000);
    expect(silent.bundles.version).toBe("1.2.0");
    vi.useRealTimers();
  }
});

test("on Windows only pages show that know both kinds of its windows", async () => {
  const { server, start } = await hostWithUpdates();
  const { folder, bundles } = await start(undefined, "win32");
  const frameless = '<meta name="morvane-main-window-controls" content="frameless-v1" />';
  const native = '<meta name="morvane-native-workspace" content="v1" />';
  const shown: boolean[] = [];
  for (const [at, marks] of [frameless, native, frameless + native].entries()) {
    server.offer(`1.${at + 1}.0`, bundle(marks));
    await bundles.check();
    shown.push((await (await start(folder, "win32")).shown()) === marks);
  }
  expect(shown).toEqual([false, false, true]);
});

test("a revoked version stays until the recording in its page is over", async () => {
  const { server, start } = await hostWithUpdates();
  const { folder, bundles } = await start();
  server.offer("1.2.0", bundle("new"));
  await bundles.check();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const run = await start(folder);
  const page = await run.desktopOf(run.window);
  await page.recordings?.syncContext?.({ accountId: "ada", deviceSn: "SN1" });
  const recording = await page.recordings?.start?.({});
  const recordingPage = run.window.page;
  let looks = 0;
  page.onPendingRendererUpdateChanged?.(() => looks++);
  /** A look that finds the one before still at work isn't made. */
  const lookUntil = (isSo: () => boolean) =>
    expect.poll(() => vi.advanceTimersByTime(4 * 3600_000) && isSo()).toBe(true);
  server.revoke(4, ["1.2.0"]);
  await lookUntil(() => run.bundles.isRevoked);
  const known = looks;
  await lookUntil(() => looks > known + 1);
  expect(run.window.page).toBe(recordingPage);
  await page.recordings?.finish?.(recording?.sessionId ?? "", 1000);
  await lookUntil(() => run.window.page !== recordingPage);
});

test("a revoked version doesn't wait for the end of a slow download", async () => {
  const { server, start } = await hostWithUpdates();
  const { folder, bundles } = await start();
  server.offer("1.2.0", bundle("new"));
  await bundles.check();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "setTimeout", "clearTimeout"] });
  const run = await start(folder);
  const page = await run.desktopOf(run.window);
  page.reportStarted?.();
  expect((await page.getRendererInfo?.())?.current).toBe("1.2.0");
  server.revoke(4, ["1.2.0"]);
  server.offer("1.3.0", bundle("newer"));
  server.around.answer = (path) => path.endsWith("1.3.0.zip");
  const later = () => {
    // The look at the start may only just be ending, and then the first one after it is left out.
    vi.advanceTimersByTime(4 * 3600_000);
    return server.asked;
  };
  await expect.poll(later).toContain("/desktop/renderer/1.3.0.zip");
  vi.advanceTimersByTime(60_000);
  await expect.poll(() => run.bundles.version).not.toBe("1.2.0");
  expect([await run.shown(), run.bundles.pending()]).toEqual(["installed", { pending: false }]);
});

test("a revoked version goes at once, and an older list doesn't bring it back", async () => {
  const { server, start } = await hostWithUpdates();
  const { folder, bundles } = await start();
  server.offer("1.2.0", bundle("new"));
  await bundles.check();
  const run = await start(folder);
  expect(await run.shown()).toBe("new");
  server.revoke(4, ["1.2.0"]);
  // There is no room for the list before the next check.
  const makeRoom = fillDisk();
  await run.bundles.check();
  makeRoom();
  expect(run.bundles.isRevoked).toBe(true);
  await run.bundles.reload(run.window);
  await expect.poll(() => run.shown()).toBe("installed");

  server.revoke(3, []);
  await run.bundles.check();
  server.revoke(9, [], { seq: 10 });
  await run.bundles.check();
  expect(run.bundles.pending()).toEqual({ pending: false });
  // The list holds over a restart, also when nobody tells of it again.
  expect(await (await start(folder)).shown()).toBe("installed");
});

const page = { name: "index.html", content: "page" };
test.each<[string, Uint8Array, Record<string, unknown>?]>([
  ["a changed version", bundle("x"), { version: "1.2.1" }],
  ["a changed hash", bundle("x"), { sha256: "0".repeat(64) }],
  ["a short hash", bundle("x"), { sha256: "0".repeat(63) }],
  ["a foreign address", bundle("x"), { url: "http://192.0.2.1/x.zip" }],
  ["an empty signature", bundle("x"), { signature: " " }],
  ["a version that is a path", bundle("x"), { version: "../1.2.0" }],
  ["a newer application", bundle("x"), { minShell: "99.0.0" }],
  ["no entry page", zipOf([{ name: "pages/index.html", content: "x" }])],
  ["a path out of the folder", zipOf([page, { name: "a/../../x", content: "x" }])],
  ["an absolute path", zipOf([page, { name: "/tmp/x", content: "x" }])],
  ["a Windows path", zipOf([page, { name: "..\\x", content: "x" }])],
  ["a path with an end in it", zipOf([page, { name: "x\0.js", content: "x" }])],
  ["less declared than there is", zipOf([page, { name: "x", content: "x".repeat(100), declared: 1 }])],
  ["no archive", Buffer.from("<html>")],
])("a bundle is refused and leaves no file: %s", async (_, zip, change) => {
  const { server, start } = await hostWithUpdates();
  const { bundles, pages, folder } = await start();
  server.offer("1.2.0", zip, change);
  await bundles.check();
  expect(bundles.pending()).toEqual({ pending: false });
  expect([existsSync(pages) ? readdirSync(pages) : [], existsSync(join(folder, "x"))]).toEqual([[], false]);
});

test("bundles with too many files or bytes aren't unpacked", async () => {
  const { folder } = hostForTest();
  const zip = join(folder, "x.zip");
  writeFileSync(zip, zipOf([page, { name: "x", content: "xxxx" }]));
  const land = (files: number, bytes: number) => landBundle(join(folder, "p"), "1.0.0", zip, { files, bytes });
  await expect(land(1, 8)).rejects.toThrow("bundle exceeds 1 files");
  await expect(land(2, 7)).rejects.toThrow("bundle uncompressed size exceeds cap");
  await land(2, 8);
  expect(readFileSync(join(folder, "p/1.0.0/x"), "utf8")).toBe("xxxx");
});

test("wherever the host is killed during an update, the next start has whole pages", async () => {
  const { folder } = hostForTest();
  const compiled = temporaryFolder();
  const server = await updateServerForTest();
  const text = "x".repeat(200_000);
  const files = Array.from({ length: 40 }, (_, at) => ({ name: `assets/${at}.js`, content: text }));
  const moments: [next: string, file?: string, word?: string][] = [
    ["none", "1.0.0.zip.tmp"],
    ["none", "1.1.0.tmp/assets/0.js"],
    ["1.2.0", "state.json", "1.2.0"],
    ["1.2.0", "1.3.0.tmp/assets/10.js"],
    // Either is right: the folder has its name, and the next file to be written makes it count.
    ["1.2.0 or 1.4.0", "1.4.0"],
    ["1.5.0"],
  ];
  for (const [at, [expected, file, word = ""]] of moments.entries()) {
    const version = `1.${at}.0`;
    server.offer(version, zipOf([...files, page]));
    const script = join(import.meta.dirname, "killed-update.fixture.ts");
    const moment = file ? [join(folder, file), word] : [];
    const child = spawn(process.execPath, [script, folder, server.address, ...moment], {
      env: { ...process.env, KEY: server.key, NODE_COMPILE_CACHE: compiled },
    });
    await once(child, "exit");

    const { next = "none" } = new BundleStore({ folder, shellVersion: "0.1.0", log: () => {} });
    expect(expected).toContain(next);
    if (next === "none") continue;
    const sizes = files.map(({ name }) => readFileSync(join(folder, next, name)).length);
    expect(new Set(sizes)).toEqual(new Set([text.length]));
  }
  expect(readdirSync(folder).filter((name) => name.endsWith(".tmp"))).toEqual([]);
});

test("versions follow each other", () => {
  const rising = ["1.2.0-2", "1.2.0-10", "1.2.0-rc", "1.2.0-rc.1", "1.2.0", "1.2.0+b.9", "1.2.0+b.10", "1.10.0"];
  expect(rising.toReversed().sort(compareRendererVersions)).toEqual(rising);
  const unsafe = ["1.2", "1.2.3/..", "1.2.3-x.tmp", "1.2.3-a.", "v1.2.3", "..", ""];
  expect([rising.every(isSafeVersion), unsafe.some(isSafeVersion)]).toEqual([true, false]);
});

test.each([
  [{ seq: 1, signature: "s", revokedVersions: [7, "1.0.0"] }, ["1.0.0"]],
  [{ seq: 1, signature: "s", minVersion: null }, null],
  [{ seq: 1.5, signature: "s" }, undefined],
  [{ seq: -1, signature: "s" }, undefined],
  [{ seq: 1, signature: "s", minVersion: " " }, undefined],
  [{ seq: 1, signature: "s", revokedVersions: "1.0.0" }, undefined],
  [{ seq: 1, signature: "s", revokedVersions: Array.from({ length: 1001 }, () => "1.0.0") }, undefined],
])("list of revoked versions %#", (document, revoked) => {
  expect(validateRevocationShape(document)?.revokedVersions).toEqual(revoked);
});
