import { appendFileSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { fillDisk } from "#test/support/fill-disk.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { readAccountConfig, updateAccountConfig } from "./account-config.ts";
import { deleteDayEvents, deleteDayFile } from "./delete-events.ts";
import { truncateText } from "./event.ts";
import { getOrCreateDeviceId, getOrCreateEpoch, readDeletedDays } from "./identity.ts";
import { JournalWriter } from "./journal-writer.ts";
import { accountDir, dayPaths } from "./places.ts";
import { journalLines, readDayTail, readJournalSnapshot, readLastSeq } from "./read-journal.ts";

const day = "2024-05-01";
const noon = new Date(`${day}T12:00:00`).getTime();
const event = (text: string) => ({ type: "key", app: "Mail", title: "Inbox", text, device_mono: 1 });
const linesOf = async (file: string) => {
  const lines: string[] = [];
  for await (const line of journalLines(file)) lines.push(line);
  return lines;
};

async function writerIn(folder: string, options = {}) {
  const writer = new JournalWriter(folder, options);
  await writer.init();
  return writer;
}

test("numbers only grow, whatever is deleted, cut off or set back", async () => {
  const folder = temporaryFolder();
  const { journal } = dayPaths(folder, day)!;
  const first = await writerIn(folder);
  await Promise.all(["one", "two", "three"].map((text) => first.append(event(text), noon)));
  await first.close();
  appendFileSync(journal, 'not one of ours\n{"seq":4,"text":"cut o');
  const second = await writerIn(folder);
  expect(await second.append(event("four"), noon)).toMatchObject({ seq: 4, ts: noon });
  expect(await second.between(() => deleteDayEvents(folder, day, [2, 4, 7, -1, "3"]))).toBe(2);
  expect(await second.append(event("five"), noon - 86_400_000)).toMatchObject({ seq: 5 });
  await second.close();
  expect((await linesOf(journal)).map((line) => (line.startsWith("{") ? JSON.parse(line).text : line))).toEqual([
    "one",
    "three",
    "not one of ours",
  ]);
  expect([await deleteDayFile(folder, day), await deleteDayFile(folder, "2024-13-01")]).toEqual([3, 0]);
  expect([await readDeletedDays(folder), await readLastSeq(folder)]).toEqual([[day], 5]);
});

test("a memory that is paused or switched off on a full disk stays so, and forgets no exclusion", async () => {
  const root = temporaryFolder();
  const read = () => readAccountConfig(root, "robin");
  const exclusions = { apps: ["Bank"] };
  await updateAccountConfig(root, "robin", (now) => ({ ...now, enabled: true, exclusions }));
  const makeRoom = fillDisk();
  await updateAccountConfig(root, "robin", (now) => ({ ...now, privacy: true }));
  const whileFull = async (change: object) =>
    updateAccountConfig(root, "robin", (now) => ({ ...now, ...change })).catch(() => "refused");
  expect(await whileFull({ privacy: false })).toBe("refused");
  makeRoom();
  expect(await read()).toMatchObject({ enabled: true, privacy: true, exclusions });
  const makeRoomAgain = fillDisk();
  await whileFull({ enabled: false });
  makeRoomAgain();
  expect(await read()).toMatchObject({ enabled: false, exclusions });
  await updateAccountConfig(root, "robin", (now) => ({ ...now, enabled: true, privacy: false }));
  expect(await read()).toMatchObject({ enabled: true, privacy: false, exclusions });
});

test("a damaged line of any length keeps nobody from writing or deleting", async () => {
  const folder = temporaryFolder();
  const { journal } = dayPaths(folder, day)!;
  mkdirSync(dirname(journal), { recursive: true });
  const damaged = "x".repeat(1_000_000);
  writeFileSync(journal, `${damaged}\n`);
  const writer = await writerIn(folder);
  for (const text of ["one", "two"]) await writer.append(event(text), noon);
  expect(await writer.between(() => deleteDayEvents(folder, day, [1]))).toBe(1);
  await writer.close();
  const [first, second, ...others] = readFileSync(journal, "utf8").trimEnd().split("\n");
  expect([first === damaged, JSON.parse(second!).text, others]).toEqual([true, "two", []]);
});

test("today’s notes are counted also after the clock was set back", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: noon + 3 * 86_400_000 });
  onTestFinished(() => void vi.useRealTimers());
  const writer = await writerIn(temporaryFolder());
  const counts: number[] = [];
  for (const now of [Date.now(), noon, noon + 1, noon + 86_400_000]) {
    vi.setSystemTime(now);
    await writer.append(event("word"));
    counts.push(writer.todayEventCount);
  }
  expect(counts).toEqual([1, 1, 2, 1]);
  await writer.close();
});

test("a disk that takes nothing loses nothing", async () => {
  const folder = temporaryFolder();
  const { journal } = dayPaths(folder, day)!;
  mkdirSync(journal, { recursive: true });
  const trouble: boolean[] = [];
  const writer = await writerIn(folder, { onTrouble: (isNow: boolean) => trouble.push(isNow), againMs: 20 });
  const written = writer.append(event("waits"), noon);
  await expect(writer.drain()).rejects.toThrow("journal-not-written");
  rmdirSync(journal);
  expect(await written).toMatchObject({ text: "waits" });
  await writer.drain();
  expect([trouble, writer.pendingCount, writer.pendingBytes]).toEqual([[true, false], 0, 0]);
  await writer.close();
});

test("lines of any length are read or refused as a whole", async () => {
  const file = join(temporaryFolder(), "day.jsonl");
  const longest = "x".repeat(262_144);
  writeFileSync(file, `a\n\n${longest}\nlast`);
  expect(await linesOf(file)).toEqual(["a", longest, "last"]);
  writeFileSync(file, `a\n${longest}x`);
  await expect(linesOf(file)).rejects.toThrow("journal-line-too-large");
  expect(await linesOf(`${file}.none`)).toEqual([]);
  writeFileSync(file, '{"seq":1,"text":"a"}\n{"seq":1.5,"text":"b"}\nx\n{"seq":3,"text":"c"}');
  expect((await readJournalSnapshot(file)).events).toEqual([
    { seq: 1, text: "a" },
    { seq: 3, text: "c" },
  ]);
  const cut = truncateText("你".repeat(13_334));
  expect([cut.text.length, cut.truncated, cut.bytes]).toEqual([10_922, true, 40_002]);

  const folder = temporaryFolder();
  const { journal } = dayPaths(folder, day)!;
  mkdirSync(dirname(journal), { recursive: true });
  writeFileSync(journal, Array.from({ length: 150 }, (_, at) => `{"seq":${at}}\n`).join(""));
  const tail = await Promise.all([500, 2, 0, Number.NaN].map((limit) => readDayTail(folder, limit, noon)));
  expect(tail.map((events) => events.length)).toEqual([100, 2, 0, 0]);
});

test("an identity is never made anew beside records that are there", async () => {
  const root = temporaryFolder();
  const [one, other] = await Promise.all([getOrCreateEpoch(root, "ann"), getOrCreateEpoch(root, "ann")]);
  expect([one === other, /^i\d{8}-[\da-f]{8}$/.test(one)]).toEqual([true, true]);
  await getOrCreateDeviceId(root);
  const writer = await writerIn(accountDir(root, "ann"));
  await writer.append(event("word"), noon);
  await writer.close();
  writeFileSync(join(root, "device.json"), "{}");
  writeFileSync(join(accountDir(root, "ann"), "identity.json"), "damaged");
  await expect(getOrCreateDeviceId(root)).rejects.toThrow("sync-identity-invalid");
  await expect(getOrCreateEpoch(root, "ann")).rejects.toThrow("sync-identity-invalid");
  expect(readFileSync(join(root, "device.json"), "utf8")).toBe("{}");
});

test("changes of a configuration don't lose each other's fields", async () => {
  const root = temporaryFolder();
  await updateAccountConfig(root, "ann", (current) => ({ ...current, later: 7 }));
  await Promise.all([
    updateAccountConfig(root, "ann", (current) => ({ ...current, enabled: true })),
    updateAccountConfig(root, "ann", (current) => ({ ...current, backupTargetSn: "SN1" })),
  ]);
  expect(await readAccountConfig(root, "ann")).toMatchObject({ enabled: true, privacy: false, later: 7 });
  writeFileSync(join(accountDir(root, "ann"), "config.json"), "damaged");
  expect(await readAccountConfig(root, "ann")).toEqual({ enabled: false, privacy: false });
});
