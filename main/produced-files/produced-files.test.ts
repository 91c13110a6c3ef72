import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import { expect, test } from "vitest";
import { hostForTest } from "#test/support/host.ts";
import { zipOf } from "#sim/zip.ts";

async function mainPage() {
  const { host, desktopOf, answers, folder } = hostForTest();
  return { page: await desktopOf(host.main.open()), answers, folder };
}

const pdf = (tail: string, head = "%PDF-1.7") => Buffer.from(`${head}\n12345678\n%%EOF${tail}`, "latin1");
const chunk = (kind: string, data: Uint8Array) => {
  const bytes = Buffer.concat([Buffer.alloc(4), Buffer.from(kind), data, Buffer.alloc(4)]);
  bytes.writeUInt32BE(data.length, 0);
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), bytes.length - 4);
  return bytes;
};
const png = (width: number, ...chunks: Buffer[]) =>
  Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", Buffer.from([0, 0, 0, width, 0, 0, 0, 1, 8, 0, 0, 0, 0])),
    ...chunks,
  ]);
const end = chunk("IEND", Buffer.alloc(0));
const text = Buffer.from("a\tb\r\n");

test.each<[format: string, basename: unknown, bytes: unknown, error?: string]>([
  ["pdf", "Notes", pdf("\r\n\0")],
  ["pdf", "Notes", pdf("x"), "invalid_content"],
  ["pdf", "Notes", pdf("", "%PDF-2.0"), "invalid_content"],
  ["png", "Notes", png(1, chunk("IDAT", text), end)],
  ["png", "Notes", png(0, end), "invalid_content"],
  ["png", "Notes", png(1, end, Buffer.from("x")), "invalid_content"],
  ["png", "Notes", png(1, chunk("IDAT", text)), "invalid_content"],
  ["md", "会议", text],
  ["txt", "a", Buffer.from("a\f"), "invalid_content"],
  ["txt", "a", Buffer.from([97, 0xff]), "invalid_content"],
  ["txt", "a", Buffer.from("\ufeff  "), "invalid_content"],
  ["txt", "a", Buffer.alloc(20 * 1024 * 1024 + 1, 97), "too_large"],
  ["txt", "a", "text", "invalid_request"],
  ["exe", "a", text, "invalid_request"],
  ["txt", "a".repeat(200), text],
  ["txt", "a".repeat(201), text, "invalid_request"],
  ["txt", "会".repeat(67), text, "invalid_request"],
  ["txt", "console", text],
  ["txt", "com10", text],
  ...["CON", "com1.x", "lpt9", "a.", " a", "a?", "a\u202eb", "..", "a/b", "a.PDF", ""].map(
    (name): [string, string, Buffer, string] => ["txt", name, text, "invalid_request"],
  ),
])("a produced file: %s %s %#", async (format, basename, bytes, error) => {
  const { page, answers, folder } = await mainPage();
  const path = join(folder, "saved");
  answers.save.push(path);
  const result = await page.saveGeneratedFile?.({ format, basename, bytes });
  if (error) expect([result, readdirSync(folder).includes("saved")]).toEqual([{ ok: false, error }, false]);
  else {
    expect(result).toMatchObject({ ok: true, path: `${path}.${format}`, filename: `saved.${format}`, format });
    expect(readFileSync(`${path}.${format}`)).toEqual(Buffer.from(bytes as Uint8Array));
  }
});

test("a file that the user wasn't asked about is never replaced", async () => {
  const { page, answers, folder } = await mainPage();
  writeFileSync(join(folder, "notes.txt"), "mine");
  const save = () => page.saveGeneratedFile?.({ format: "txt", basename: "a", bytes: text });
  answers.save.push(join(folder, "notes"), undefined);
  expect([await save(), readFileSync(join(folder, "notes.txt"), "utf8")]).toEqual([
    { ok: false, canceled: true },
    "mine",
  ]);
  // The dialog itself has asked about this one.
  answers.save.push(join(folder, "notes"), join(folder, "notes.txt"));
  expect([(await save())?.ok, readFileSync(join(folder, "notes.txt"))]).toEqual([true, text]);
  answers.save.push(join(folder, "nowhere.txt/a.txt"));
  writeFileSync(join(folder, "nowhere.txt"), "");
  expect(await save()).toEqual({ ok: false, error: "save_failed" });
});

test("data is exported as an archive", async () => {
  const { page, answers, folder } = await mainPage();
  const zip = zipOf([{ name: "a", content: "b" }]);
  const save = (filename: string, bytes: Uint8Array) => {
    answers.save.push(join(folder, filename));
    return page.saveDataExport?.({ filename, bytes });
  };
  expect(await save("Data.ZIP", zip)).toEqual({ ok: true, path: join(folder, "Data.ZIP"), filename: "Data.ZIP" });
  const refused = [await save("a.zip ", zip), await save("a", zip), await save("b.zip", zip.subarray(0, -1))];
  expect(refused.map((result) => result && "error" in result && result.error)).toEqual([
    "invalid_request",
    "invalid_request",
    "invalid_content",
  ]);
});
