import { readFileSync, existsSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Focus } from "#platform/desktop/desktop.ts";
import { playDesktop, type PlayedWindow } from "#platform/recording/played-desktop.ts";
import { isNothingPossible, normalizeCapture } from "#shared/memory/capture.ts";
import { EMPTY_EXCLUSIONS } from "#shared/memory/exclusions.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { defaultHotkeyPlan } from "../hotkeys.ts";
import { dayOf, dayPaths } from "../journal/places.ts";
import type { PictureReader } from "../sensor/picture-reader.ts";
import { Collector } from "./collector.ts";
import type { FromCollector } from "./messages.ts";

const TAB = 15;

let windows = 0;
function program(application: string, title: string, focus: Partial<Focus> | null = {}): PlayedWindow {
  const id = ++windows;
  const bounds = { x: 0, y: 0, width: 800, height: 600 };
  // No process of this computer has such a number.
  const window = { id, pid: 90_000_000 + id, title, program: `/usr/bin/${application}`, application, bounds };
  const told = { pid: window.pid, window: title, secure: false, editable: true, ...focus };
  return { ...window, ...(focus && { focus: told }) };
}

/** A collector over a played desktop, with the time in the test's hand. */
async function collect({
  folder = temporaryFolder(),
  isPaused = false,
  capture = {},
  readsPictures = true,
  sharesTexts = true,
} = {}) {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const played = playDesktop();
  const { texts, ...others } = played.desktop;
  const said: FromCollector[] = [];
  const seen = { from: 0, isHidden: false, wasSeen: true };
  const collector = new Collector({
    desktop: { ...others, ...(sharesTexts && texts && { texts }) },
    post: (message) => said.push(message),
    platform: "linux",
    terminals: { key: () => seen, visit: () => {}, end: () => {} },
    reader: {
      read: async () => ({ text: "drawn words", lines: [], ms: 100 }),
      isBusy: false,
    } as unknown as PictureReader,
    readsPictures,
  });
  const first = { folder, isPaused, revision: 1, capture: normalizeCapture(capture), isAway: false };
  await collector.handle({
    type: "start",
    ...first,
    exclusions: EMPTY_EXCLUSIONS,
    hotkeys: defaultHotkeyPlan("linux"),
  });
  const file = dayPaths(folder, dayOf(Date.now()))!.journal;
  const lines = () => (existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : []);
  const STEP = 30_000;
  const pass = async (ms = 5000) => {
    for (let left = ms; left > 0; left -= STEP) {
      await vi.advanceTimersByTimeAsync(Math.min(left, STEP));
      // Files have a time of their own: this waits for what is being written.
      await collector.handle({ type: "delete", id: 0, day: "", seqs: [], isWholeDay: false });
    }
  };
  const read = () =>
    lines().map((line) => JSON.parse(line) as { type: string; app: string; title: string; text: string });
  /** The day as it stands when it has so many lines; files have a time of their own. */
  const journal = async (least: number) => {
    for (let looks = 0; lines().length < least && looks < 5000; looks++)
      await new Promise((resolve) => setImmediate(resolve));
    return read();
  };
  return { ...played, collector, said, pass, journal, folder };
}

test("what is typed stands under the window it went to, and nothing of a secret anywhere", async () => {
  const { user, pass, journal, collector, said } = await collect();
  const mail = program("Mail", "New message");
  user.looksAt(mail);
  await pass(2000);
  user.writes("Dear Ann");
  await pass(400);
  user.types(TAB);
  user.goesTo(undefined);
  user.writes("hun");
  await pass(50);
  user.goesTo({ ...mail.focus!, secure: true });
  user.writes("ter2\n");
  await pass(400);
  user.types(TAB);
  user.goesTo(mail.focus);
  user.writes(", yours");
  await pass(10);
  user.looksAt(program("Notes", "Diary"));
  user.writes("today");
  await pass();
  expect(await journal(2)).toMatchObject([
    { app: "Mail", title: "New message", text: "Dear Ann[Tab], yours" },
    { app: "Notes", title: "Diary", text: "today" },
  ]);

  // Each of these hears the same word.
  const hearWord = async () => {
    await pass(500);
    user.writes("secretword");
    // As long as it takes until it would stand in the journal.
    await pass();
  };
  const hearWordIn = async (window: PlayedWindow) => {
    user.looksAt(window);
    await hearWord();
  };
  await hearWordIn(program("Chromium", "Shop", { window: "Shop - Chromium (Incognito)" }));
  await hearWordIn(program("Game", "Level 1", null));
  await hearWordIn(program("KeePassXC", "Passwords"));
  const exclusions = { processes: ["notes"], titleTerms: ["payroll"], updatedAt: 1 };
  await collector.handle({ type: "exclusions", exclusions });
  await hearWordIn(program("Notes", "Diary"));
  await hearWordIn(program("Calc", "PAYROLL.ods"));
  user.looksAt(mail);
  await pass();
  user.losesKeyboard(true);
  await hearWord();
  user.losesKeyboard(false);
  await collector.handle({ type: "away", isAway: true });
  await hearWord();
  await collector.handle({ type: "away", isAway: false });
  await collector.handle({ type: "privacy", isPaused: true, revision: 2 });
  await hearWord();
  await collector.handle({ type: "privacy", isPaused: false, revision: 3 });
  await pass();
  user.writes("back");
  await pass();
  expect((await journal(3)).slice(2)).toMatchObject([{ app: "Mail", text: "back" }]);
  // The user hears of which programs nothing can be noted; what they have left out is no news.
  collector.beat();
  expect(said.at(-1)).toMatchObject({ silentApps: [{ name: "Game", isBrowser: false }] });
});

test("a busy program that tells once more of the field before gives no password away", async () => {
  const { user, pass, journal } = await collect();
  const bank = program("Browser", "Bank");
  user.looksAt(bank);
  await pass(2000);
  user.writes("ann");
  await pass(400);
  user.types(TAB);
  user.writes("hun");
  await pass(100);
  user.goesTo(undefined);
  user.goesTo(bank.focus);
  await pass(100);
  user.writes("ter2");
  user.types(TAB);
  await pass(100);
  user.goesTo(undefined);
  user.goesTo({ ...bank.focus!, secure: true });
  await pass(100);
  user.goesTo(undefined);
  user.goesTo(bank.focus);
  await pass(3000);
  user.writes("more");
  await pass();
  const typed = (await journal(2)).map(({ text }) => text).join(" ");
  expect([typed.includes("ann"), typed.includes("more"), /hun|ter2/.test(typed)]).toEqual([true, true, false]);
});

test("a password field that was left before a busy program told of it gives nothing away", async () => {
  const { user, pass, journal } = await collect();
  const bank = program("Browser", "Bank");
  user.looksAt(bank);
  await pass(2000);
  user.writes("ann");
  await pass(300);
  user.types(TAB);
  user.writes("hunter2");
  await pass(300);
  user.types(TAB);
  await pass(100);
  user.goesTo(undefined);
  user.goesTo(undefined);
  user.goesTo({ ...bank.focus!, secure: true, isLeft: true });
  user.goesTo(bank.focus);
  await pass(3000);
  user.writes("more");
  await pass();
  const typed = (await journal(2)).map(({ text }) => text).join(" ");
  expect([typed.includes("ann"), typed.includes("more"), typed.includes("hunter2")]).toEqual([true, true, false]);
});

test("the day has the words that an input method has made, also when the window is left at once", async () => {
  const { user, pass, journal } = await collect();
  const chat: PlayedWindow = { ...program("Chat", "Ann"), written: "" };
  const write = async (keys: string, words: string) => {
    user.writes(keys);
    await pass(60);
    chat.written += words;
    await pass(80);
  };
  const send = async () => {
    user.writes("\n");
    await pass(1);
    chat.written = "";
  };
  user.looksAt(chat);
  await pass(2000);
  await write("nihao ", "你好");
  await write("shijie ", "世界");
  await send();
  await pass(60);
  await write("zaijian ", "再见");
  await send();
  user.looksAt(program("Notes", "Diary"));
  await pass(3000);
  const bank = { ...program("Bank", "Sign in", { secure: true }), written: "hunter2" };
  user.looksAt(bank);
  user.writes("hunter2");
  await pass();
  // What the keys say by themselves is told once.
  user.looksAt(chat);
  await pass(2000);
  user.writes("bye");
  chat.written = "bye";
  await pass();
  expect((await journal(4)).map(({ type, text }) => [type, text])).toEqual([
    ["key", "nihao shijie \n"],
    ["wcommit", "你好世界"],
    ["key", "zaijian \n"],
    ["wcommit", "再见"],
    ["key", "bye"],
  ]);
});

const page = (title: string, text: string): PlayedWindow => ({
  ...program("Chromium", title, { editable: false }),
  shows: { text },
});
const article = (topic: string) =>
  Array.from({ length: 40 }, (_, at) => `${topic}, paragraph ${at}: words about it.`).join("\n");

test("what is read is taken down once, and an hour without the user says nothing", async () => {
  const { user, pass, journal } = await collect();
  const tides = page("Tides", article("Tides"));
  user.looksAt(tides);
  await pass(20 * 60_000);
  tides.shows = { text: `${article("Tides")}\nIt is 10:07 now.` };
  user.turnsWheel();
  await pass(60_000);
  tides.shows = { text: `${article("Tides")}\n${article("Moon")}` };
  user.turnsWheel();
  await pass(60_000);
  user.looksAt({ ...page("Bank", article("Account")), shows: { text: article("Account"), secure: true } });
  await pass(60_000);
  user.looksAt(page("Shop (Incognito)", article("Presents")));
  await pass(60_000);
  user.looksAt(page("A drawing", "Close"));
  await pass(60_000);
  user.rests(600_000);
  user.looksAt(page("News", article("News")));
  await pass(3_600_000);
  user.looksAt(tides);
  user.rests(0);
  await pass(60_000);
  user.looksAt(page("Letters", article("Letters")));
  await pass(10_000);
  expect((await journal(4)).map(({ type, title, text }) => [type, title, text.length > 1000])).toEqual([
    ["wtext", "Tides", true],
    ["wtext", "Tides", true],
    ["wtext", "A drawing", false],
    ["wtext", "Letters", true],
  ]);
});

test.each([true, false])("whether anything can be noted is said at once (%s)", async (sharesTexts) => {
  const { said } = await collect({ sharesTexts });
  const told = said.findLast((one) => one.type === "heartbeat");
  expect([told?.status, told && isNothingPossible(told.capabilities)]).toEqual(["recording", !sharesTexts]);
});

test("where pictures can't be read, that is said", async () => {
  const { user, pass, said } = await collect({ capture: { screenOcr: true }, readsPictures: false });
  user.looksAt(page("Tides", "Close"));
  await pass();
  said.length = 0;
  await pass();
  const told = said.findLast((one) => one.type === "heartbeat")?.capabilities;
  expect([told?.windowText, told?.screenOcr]).toEqual([
    { available: true },
    { available: false, reason: "model-unavailable" },
  ]);
});

test("copies stand where they were made, and what is kept on purpose also during a pause", async () => {
  const { user, pass, journal, collector } = await collect();
  const [CONTROL, C, V] = [29, 46, 47];
  const hold = (code: number) => {
    user.holds(CONTROL, true);
    user.types(code);
    user.holds(CONTROL, false);
  };
  const mail = program("Mail", "Letter");
  user.looksAt(mail);
  await pass(500);
  hold(C);
  await pass(30);
  user.copies({ text: "an address" });
  await pass(10);
  user.looksAt(program("Notes", "List"));
  await pass(100);
  user.writes("to ");
  hold(V);
  await pass();
  // Nothing was copied, as in a terminal.
  hold(C);
  await pass();
  await collector.handle({ type: "privacy", isPaused: true, revision: 2 });
  user.copies({ text: "x".repeat(30_000) });
  user.holds(CONTROL, true);
  user.holds(42, true);
  user.types(66);
  await pass();
  user.looksAt(program("KeePassXC", "Passwords"));
  user.types(66);
  await pass();
  expect(await journal(4)).toMatchObject([
    { type: "copy", app: "Mail", text: "an address" },
    { type: "key", app: "Notes", text: "to " },
    { type: "paste", app: "Notes", text: "an address" },
    { type: "explicit", app: "Notes", text: "x".repeat(20_000), meta: { trigger: "hotkey", orig_len: 30_000 } },
  ]);
  // A picture is read also where texts stay out.
  await collector.handle({ type: "capture", capture: normalizeCapture({ clipboard: false, clipboardImageOcr: true }) });
  await collector.handle({ type: "privacy", isPaused: false, revision: 3 });
  user.looksAt(mail);
  await pass();
  user.copies({ png: new Uint8Array(8) });
  user.writes("so ");
  hold(V);
  await pass();
  expect((await journal(6)).slice(4)).toMatchObject([
    { type: "key" },
    { type: "ocr", app: "Mail", text: "drawn words" },
  ]);
});
