import { mkdirSync, readFileSync, realpathSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join, posix, win32 } from "node:path";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import type { CommandAnswer } from "#shared/pc-node.ts";
import { Scope } from "#shared/scope.ts";
import { fillDisk } from "#test/support/fill-disk.ts";
import { PHONE_PHOTO } from "#test/support/phone-photo.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { refusalOf, Refusal } from "../answers.ts";
import { PCFileHostController } from "./controller.ts";
import { defaultPCFileAuthorization, displayRootName, resolveTarget, validRelativePath } from "./paths.ts";

const PARTITION = `morvane-browser-${"a".repeat(32)}`;
const FAILED = new Refusal("failed", "failed");

/** A computer with one folder that is open to agents, and everything else beside it. */
async function openFolder() {
  const outside = realpathSync(temporaryFolder());
  const opened = join(outside, "opened");
  mkdirSync(join(opened, "inner"), { recursive: true });
  writeFileSync(join(outside, "secret.txt"), "outside");
  writeFileSync(join(opened, "letter.txt"), "Dear Mia");
  // On some systems the home of each user lies behind a link.
  const home = join(outside, "home");
  symlinkSync(outside, home, "junction");
  const files = new PCFileHostController(join(home, "application"), () => {});
  onTestFinished(() => files.end());
  const status = await files.authorize(PARTITION, { scope: "directory", paths: [opened] });
  const run = (action: string, params: Record<string, unknown> = {}): Promise<CommandAnswer> =>
    files
      .execute(PARTITION, { id: "1", action, session_id: "morvane:u:a:1", deadline_ms: Infinity, params })
      .catch((error: unknown) => refusalOf(error, FAILED));
  return { outside, opened, files, status, run };
}
const textOf = (answer: CommandAnswer) =>
  answer.success ? Buffer.from(String(answer["data"]), "base64").toString() : answer.code;

test("an agent reads what lies in the opened folder, in pieces and pages", async () => {
  const { opened, status, run } = await openFolder();
  expect(status).toMatchObject({ authorized: true, root_name: "opened", authorization_scope: "directory" });
  for (const name of ["b", "a", "ä", "B"]) writeFileSync(join(opened, "inner", name), name);
  const first = await run("file.list", { path: "inner", limit: 3 });
  expect(first).toMatchObject({ entries: [{ name: "B", kind: "file", size: 1 }, { name: "a" }, { name: "b" }] });
  const { next_cursor: cursor } = first as { next_cursor?: string };
  expect(await run("file.list", { path: "inner", limit: 3, cursor })).toMatchObject({ entries: [{ name: "ä" }] });

  const part = await run("file.read", { path: "letter.txt", offset: 5, length: 2 });
  expect([textOf(part), part]).toEqual(["Mi", expect.objectContaining({ size: 8, eof: false })]);
  const { version } = part as { version?: string };
  expect(textOf(await run("file.read", { path: "letter.txt", offset: 7, version }))).toBe("a");
  writeFileSync(join(opened, "letter.txt"), "Dear Max");
  expect(textOf(await run("file.read", { path: "letter.txt", offset: 7, version }))).toBe("pc_file_changed");
});

test("what the user closes or switches off on a full disk is so after a restart, too", async () => {
  const { outside, files } = await openFolder();
  const next = () => new PCFileHostController(join(outside, "application"), () => {});
  const others = PARTITION.replaceAll("a", "b");
  let makeRoom = fillDisk();
  files.authorizations.close(PARTITION);
  makeRoom();
  expect(next().status(PARTITION)).toMatchObject({ authorized: false });

  next().authorizations.enable(PARTITION, true);
  expect([PARTITION, others].map((one) => next().status(one).host_enabled)).toEqual([true, false]);
  makeRoom = fillDisk();
  next().authorizations.enable(PARTITION, false);
  makeRoom();
  expect(next().status(PARTITION).host_enabled).toBe(false);
});

test("nothing leads out of the opened folder", async () => {
  const { outside, opened, files, run } = await openFolder();
  symlinkSync(join(outside, "secret.txt"), join(opened, "link"));
  symlinkSync(outside, join(opened, "up"));
  const ways = ["../secret.txt", "inner/../../secret.txt", join(outside, "secret.txt"), "link", "up/secret.txt", "up"];
  for (const path of [...ways, "a\0b", "x".repeat(2049), 5])
    for (const action of ["file.read", "file.list"])
      expect(await run(action, { path }), `${action} ${String(path)}`).toMatchObject({ success: false });
  expect(await run("file.list")).toMatchObject({
    entries: [
      { name: "inner" },
      { name: "letter.txt" },
      { name: "link", kind: "other" },
      { name: "up", kind: "other" },
    ],
  });
  files.authorizations.close(PARTITION);
  expect(textOf(await run("file.read", { path: "letter.txt" }))).toBe("pc_file_unauthorized");
});

test("a link that is put there at the right moment leads nowhere", async () => {
  const { outside, opened, run } = await openFolder();
  const [inner, aside, target] = [join(opened, "inner"), join(opened, "aside"), join(outside, "elsewhere")];
  mkdirSync(target);
  writeFileSync(join(target, "note"), "outside");
  writeFileSync(join(inner, "note"), "inside!");
  const swaps = new Scope();
  const passes = async (turns: number) => {
    for (let turn = 0; turn < turns; turn++) await new Promise(setImmediate);
  };
  const swapping = (async () => {
    for (let round = 0; !swaps.ended; round++) {
      renameSync(inner, aside);
      symlinkSync(target, inner);
      await passes(round % 7);
      rmSync(inner);
      renameSync(aside, inner);
      await passes(round % 11);
    }
  })();
  const seen = new Set<string>();
  for (let round = 0; round < 400; round++) {
    const [read, listed] = await Promise.all([
      run("file.read", { path: "inner/note" }),
      run("file.list", { path: "inner" }),
    ]);
    seen.add(textOf(read));
    expect(JSON.stringify(listed)).not.toContain("elsewhere");
  }
  swaps.end();
  await swapping;
  expect(seen).toContain("inside!");
  expect(seen).not.toContain("outside");
});

test("who opened everything didn't open keys, passwords and this application's own files", async () => {
  const { outside, files, run } = await openFolder();
  mkdirSync(join(outside, ".ssh"));
  writeFileSync(join(outside, ".ssh/config"), "key");
  symlinkSync(join(outside, ".ssh"), join(outside, "notes"));
  await files.authorize(PARTITION, { scope: "filesystem_root", paths: ["/"] });
  const below = outside.slice(1);
  expect(textOf(await run("file.read", { path: `${below}/secret.txt` }))).toBe("outside");
  const key = ["ghp", "a1B2c3D4e5F6g7H8i9J0k1L2m3N4o5P6q7R8"].join("_");
  // Wherever in a text a key stands, and however Windows has written it, no part of the text can be read.
  writeFileSync(join(outside, "deploy.sh"), `${"#\n".repeat(600_000)}TOKEN=${key}`);
  writeFileSync(join(outside, "letter.txt"), Buffer.from(`\uFEFFmine is ${key}`, "utf16le"));
  writeFileSync(join(outside, "login.ts"), 'const password = "two words";');
  expect(textOf(await run("file.read", { path: `${below}/login.ts` }))).toContain("password");
  const closed = [
    ".ssh/config",
    ".ssh",
    "notes/config",
    "application/pc-file-host-roots.json",
    "deploy.sh",
    "letter.txt",
  ];
  for (const path of closed)
    expect(textOf(await run("file.read", { path: `${below}/${path}` })), path).toBe("pc_file_private");
});

test("rights and refusals outlive a restart, and damaged ones open nothing", async () => {
  const { outside, opened, files } = await openFolder();
  const other = `morvane-browser-${"b".repeat(32)}`;
  files.authorizations.enable(other, false);
  const again = () => new PCFileHostController(join(outside, "application"), () => {});
  expect([again().status(PARTITION), again().status(other)]).toEqual([
    files.status(PARTITION),
    { authorized: false, capabilities: [], host_enabled: false },
  ]);
  const path = join(outside, "application/pc-file-host-roots.json");
  const stored = JSON.parse(readFileSync(path, "utf8")) as { roots: object };
  const roots = { ...stored.roots, [other]: { scope: "all", paths: ["/"] }, someone: opened };
  writeFileSync(path, JSON.stringify({ version: 1, roots: { ...roots, [PARTITION]: opened } }));
  expect(again().status(PARTITION)).toMatchObject({ authorized: true, root_name: "opened" });
  expect(again().status(other).authorized).toBe(false);
});

test("pictures of all kinds come small and in pieces, and a bomb isn't touched", async () => {
  const { opened, run } = await openFolder();
  const drawn = sharp({ create: { width: 900, height: 600, channels: 3, background: "#31513f" } });
  for (const kind of ["png", "jpeg", "webp", "gif", "tiff", "avif"] as const)
    writeFileSync(join(opened, `p.${kind}`), await drawn.clone().toFormat(kind).toBuffer());
  writeFileSync(join(opened, "p.bmp"), bitmap(90, 60));
  for (const kind of ["png", "jpeg", "webp", "gif", "tiff", "avif", "bmp"]) {
    let jpeg = Buffer.alloc(0);
    let version: unknown;
    for (let isWhole = false; !isWhole;) {
      const ask = { path: `p.${kind}`, thumbnail: true, max_edge: 64, offset: jpeg.length, length: 300, version };
      const part = (await run("file.read", ask)) as Record<string, unknown>;
      expect(part, kind).toMatchObject({ success: true });
      jpeg = Buffer.concat([jpeg, Buffer.from(String(part["data"]), "base64")]);
      version = part["version"];
      isWhole = part["eof"] === true;
    }
    const { data, info } = await sharp(jpeg).raw().toBuffer({ resolveWithObject: true });
    expect([info.width, info.height], kind).toEqual([64, 43]);
    expect(Math.abs(data[1]! - 0x51), kind).toBeLessThan(6);
  }
  writeFileSync(join(opened, "p.heic"), PHONE_PHOTO);
  const phone = await run("file.read", { path: "p.heic", thumbnail: true, max_edge: 32 });
  const { info } = await sharp(Buffer.from(String(phone.success && phone["data"]), "base64"))
    .raw()
    .toBuffer({ resolveWithObject: true });
  expect([info.width, info.height]).toEqual([32, 24]);

  const bomb = await drawn.png().toBuffer();
  bomb.writeUInt32BE(60_000, 16);
  bomb.writeUInt32BE(60_000, 20);
  writeFileSync(join(opened, "bomb.png"), bomb);
  const begun = performance.now();
  expect(textOf(await run("file.read", { path: "bomb.png", thumbnail: true }))).toBe("pc_file_thumbnail_unsupported");
  expect(performance.now() - begun).toBeLessThan(20_000);
});

function bitmap(width: number, height: number): Buffer {
  const row = Math.ceil((width * 3) / 4) * 4;
  const file = Buffer.alloc(54 + row * height);
  file.write("BM");
  file.writeUInt32LE(54, 10);
  file.writeUInt32LE(40, 14);
  file.writeInt32LE(width, 18);
  file.writeInt32LE(height, 22);
  file.writeUInt16LE(24, 28);
  for (let y = 0; y < height; y++) for (let x = 0; x < width; x++) file.set([0x3f, 0x51, 0x31], 54 + y * row + x * 3);
  return file;
}

test.each([
  ["", posix, "."],
  ["a/../b", posix, "b"],
  ["a/../..", posix, "pc_file_outside"],
  ["/etc", posix, "pc_file_invalid_path"],
  [String.raw`c\users`, win32, String.raw`c\users`],
  ["c:x", win32, "pc_file_outside"],
  [String.raw`c\wallet.dat::$DATA`, win32, "pc_file_outside"],
  [String.raw`\\server\share`, win32, "pc_file_invalid_path"],
  [String.raw`a\..\..\b`, win32, "pc_file_outside"],
])("the path %j is read as its system does", (path, rules, expected) => {
  const read = () => {
    try {
      return validRelativePath(path, rules);
    } catch (error) {
      return (error as Refusal).code;
    }
  };
  expect(read()).toBe(expected);
});

test("of all drives one has to be named", async () => {
  const opened = await defaultPCFileAuthorization("win32", async (path) => ["C:\\", "D:\\"].includes(path));
  expect([opened.scope, displayRootName(opened, win32)]).toEqual(["all_drives", "C:\\, D:\\"]);
  for (const [path, code] of [
    [".", "pc_file_drive_missing"],
    [String.raw`e\x`, "pc_file_outside"],
  ])
    await expect(resolveTarget(opened, path!, win32)).rejects.toMatchObject({ code });
});

test("a drive that lies on another computer is open like any other", async () => {
  const places: Record<string, string> = {
    "Z:\\": "\\\\nas\\home\\",
    "Z:\\a": "\\\\nas\\home\\a",
    "Z:\\link": "\\\\nas\\else",
  };
  const find = (path: string) =>
    resolveTarget({ scope: "all_drives", paths: ["Z:\\"] }, path, win32, async (at) => places[at] ?? "");
  expect(await find("z\\a")).toEqual({ root: places["Z:\\"], target: places["Z:\\a"] });
  await expect(find("z\\link")).rejects.toMatchObject({ code: "pc_file_outside" });
});
