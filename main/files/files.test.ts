import { readdir, readFile, stat } from "node:fs/promises";
import { join, posix, win32 } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { writeAtomic, writeJsonAtomic } from "./atomic-file.ts";
import { isWithin } from "./is-within.ts";
import { probeMachineId } from "./machine-id.ts";
import { sniffMediaMimeFromBytes } from "./media-type.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

let folder = "";
beforeEach(() => {
  folder = temporaryFolder();
});

test("writes to one file end with the last one, whole and for the owner alone", async () => {
  const path = join(folder, "new", "folder", "state.json");
  const sizes = [3_000_000, 10, 200_000, 1];
  await Promise.all(sizes.map((size) => writeJsonAtomic(path, "x".repeat(size))));
  expect(await readFile(path, "utf8")).toBe('"x"');
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  expect(await readdir(join(folder, "new", "folder"))).toEqual(["state.json"]);
});

test("a write that fails leaves the old file and no rest", async () => {
  const path = join(folder, "state.json");
  await writeJsonAtomic(path, { old: true });
  const circle: Record<string, unknown> = {};
  circle["self"] = circle;
  await expect(writeJsonAtomic(path, circle)).rejects.toThrow();
  await expect(writeJsonAtomic(path, undefined)).rejects.toThrow();
  await expect(writeAtomic(folder, "a folder stands here")).rejects.toThrow();
  expect(await readFile(path, "utf8")).toBe('{"old":true}');
  expect(await readdir(folder)).toEqual(["state.json"]);
});

const box = (...brands: string[]) => {
  const bytes = Buffer.from(`....ftyp${brands[0]}\0\0\0\0${brands.slice(1).join("")}more heic data`, "latin1");
  bytes.writeUInt32BE(12 + brands.length * 4, 0);
  return bytes;
};

test.each([
  ["jpeg", Buffer.from([255, 216, 255, 224]), "image/jpeg"],
  ["png", Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]), "image/png"],
  ["half a png signature", Buffer.from([137, 80, 78, 71]), null],
  ["gif", Buffer.from("GIF89a"), "image/gif"],
  ["webp", Buffer.from("RIFF1234WEBP"), "image/webp"],
  ["wave", Buffer.from("RIFF1234WAVE"), null],
  ["matroska", Buffer.from([26, 69, 223, 163, 1]), "video/webm"],
  ["heic by a later brand", box("mif1", "heic"), "image/heic"],
  ["quicktime before mp4", box("isom", "qt  "), "video/quicktime"],
  ["mp4, and what follows the box doesn't count", box("mp42", "isom"), "video/mp4"],
  ["unknown brand", box("zzzz"), null],
  ["cut behind the box's name", Buffer.from("\0\0\0\x14ftyp", "latin1"), null],
  ["nothing", Buffer.alloc(0), null],
])("media type: %s", (_, bytes, expected) => {
  expect(sniffMediaMimeFromBytes(bytes)).toBe(expected);
});

const windowsAnswer = "\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\r\n    MachineGuid    REG_SZ    ab-12\r\n\r\n";
test.each([
  ["linux", "0f3c\n", "0f3c"],
  ["linux", "\n", null],
  ["darwin", '  "IOPlatformSerialNumber" = "C02"\n  "IOPlatformUUID" = "AB-CD"\n', "AB-CD"],
  ["win32", windowsAnswer, "ab-12"],
  ["win32", "ERROR", null],
  ["freebsd", "0f3c", null],
])("machine id on %s", async (platform, answer, expected) => {
  const probes = { run: async () => answer, read: async () => answer };
  expect(await probeMachineId(platform, probes)).toBe(expected);
  const failing = async () => Promise.reject(new Error("not permitted"));
  expect(await probeMachineId(platform, { run: failing, read: failing })).toBeNull();
});

test("only what lies in a folder is within it, whatever it is called", () => {
  const [folder, drive] = ["/home/ana/tolv", "C:\\Users\\Ana"];
  const inside = ["", "/a/b", "/..cache/rights.json", "/..."].map((way) => folder + way);
  const outside = ["/home/ana", "/home/ana/tolv-2", "/home/ana/tolv/../other", "/"];
  expect([...inside, ...outside].filter((path) => isWithin(folder, path, posix))).toEqual(inside);
  const onWindows = ["c:\\users\\ana\\..cache", "C:\\Users", "D:\\Users\\Ana\\a"];
  expect(onWindows.filter((path) => isWithin(drive, path, win32))).toEqual(onWindows.slice(0, 1));
});
