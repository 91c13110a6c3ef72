import { readFileSync, existsSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Focus } from "#platform/desktop/desktop.ts";
import { playDesktop, type PlayedWindow } from "#platform/recording/played-desktop.ts";
import { normalizeCapture } from "#shared/memory/capture.ts";
import { EMPTY_EXCLUSIONS } from "#shared/memory/exclusions.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { defaultHotkeyPlan } from "../hotkeys.ts";
import { dayOf, dayPaths } from "../journal/places.ts";
import { Collector } from "./collector.ts";
import type { FromCollector } from "./messages.ts";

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
async function collect({ folder = temporaryFolder(), isPaused = false } = {}) {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const played = playDesktop();
  const said: FromCollector[] = [];
  const seen = { from: 0, isHidden: false, wasSeen: true };
  const collector = new Collector({
    desktop: played.desktop,
    post: (message) => said.push(message),
    platform: "linux",
    terminals: { key: () => seen, end: () => {} },
  });
  const away = { isLocked: false, isIdle: false };
  const first = { folder, isPaused, revision: 1, capture: normalizeCapture({}), away };
  await collector.handle({
    type: "start",
    ...first,
    exclusions: EMPTY_EXCLUSIONS,
    hotkeys: defaultHotkeyPlan("linux"),
  });
  const file = dayPaths(folder, dayOf(Date.now()))!.journal;
  const lines = () => (existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : []);
  const pass = (ms = 5000) => vi.advanceTimersByTimeAsync(ms);
  const read = () =>
    lines().map((line) => JSON.parse(line) as { type: string; app: string; title: string; text: string });
  /** The day as it stands when it has so many lines; files have a time of their own. */
  const journal = async (least: number) => {
    while (lines().length < least) await new Promise((resolve) => setImmediate(resolve));
    return read();
  };
  return { ...played, collector, said, pass, journal, folder };
}

test("what is typed stands under the window it went to, and nothing of a secret anywhere", async () => {
  const { user, pass, journal, collector } = await collect();
  const mail = program("Mail", "New message");
  user.looksAt(mail);
  await pass(2000);
  user.writes("Dear Ann");
  await pass(400);
  user.goesTo(undefined);
  user.writes("hun");
  await pass(50);
  user.goesTo({ ...mail.focus!, secure: true });
  user.writes("ter2\n");
  await pass(400);
  user.goesTo(mail.focus);
  user.writes(", yours");
  await pass(10);
  user.looksAt(program("Notes", "Diary"));
  user.writes("today");
  await pass();
  expect(await journal(2)).toMatchObject([
    { app: "Mail", title: "New message", text: "Dear Ann, yours" },
    { app: "Notes", title: "Diary", text: "today" },
  ]);

  // Each of these hears the same word.
  const hearWord = async () => {
    await pass(500);
    user.writes("secretword");
    await pass(500);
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
  await collector.handle({ type: "away", away: { isLocked: true, isIdle: false } });
  await hearWord();
  await collector.handle({ type: "away", away: { isLocked: false, isIdle: false } });
  await collector.handle({ type: "privacy", isPaused: true, revision: 2 });
  await hearWord();
  await collector.handle({ type: "privacy", isPaused: false, revision: 3 });
  await pass();
  user.writes("back");
  await pass();
  expect((await journal(3)).slice(2)).toMatchObject([{ app: "Mail", text: "back" }]);
});
