import { existsSync, mkdirSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { parseArgs } from "node:util";
import type { Page } from "playwright-core";
import sharp, { type OverlayOptions } from "sharp";
import { claudeHome, codexHome } from "#sim/agents/homes.ts";
import { startHome } from "#sim/home.ts";
import { build } from "#tools/build.ts";
import { launchApplication } from "../support/launch-application.ts";
import { removeFolder } from "../support/remove-folder.ts";
import { openScreen } from "../support/screen.ts";
import { further, type Scene, type Screen, screens } from "./screens.ts";
import { type Audience, audiences } from "./audiences.ts";

/*
 * Pictures of the application's screens, each beside its drawing or in several themes and sizes:
 * npm run screens -- --into FOLDER --beside FOLDER --only meeting
 */
const { values } = parseArgs({
  allowPositionals: true,
  options: {
    into: { type: "string", default: join(tmpdir(), "screens") },
    /** A folder with drawings of the same names. */
    beside: { type: "string" },
    /** Words, of which a name has one. */
    only: { type: "string", default: "" },
    language: { type: "string", default: "en" },
    theme: { type: "string", default: "" },
    size: { type: "string", default: "1280x800" },
    /** The device has no power. */
    away: { type: "boolean", default: false },
    /** So many applications work at the same time. */
    at: { type: "string", default: "3" },
  },
});

const GAP = 16;
/** Pictures of the device and short movements. */
const SETTLE_MS = 900;
const PATIENCE_MS = 30_000;
/** A frame of the office takes seconds where there is no graphics card. */
const SLOW_MS = 120_000;

const words = values.only.split(",");
const isWanted = ({ name }: Screen) => words.some((word) => name.includes(word));
const all = [...screens, ...(values.beside ? [] : further)].filter(isWanted);
const sizes = values.size.split(",").map((size) => {
  const [width = 1280, height = 800] = size.split("x").map(Number);
  return { width, height };
});

/** Every screen is reached by its English names, and then changes its language as if another window had. */
async function speak(page: Page, language: string): Promise<void> {
  await page.evaluate((language) => {
    localStorage.setItem("morvane_language", language);
    dispatchEvent(new StorageEvent("storage", { key: "morvane_language" }));
  }, language);
}

async function show(scene: Scene, screen: Screen, language: string): Promise<void> {
  const { page } = scene;
  await page.setViewportSize(sizes[0]!);
  if (screen.at === undefined) {
    await screen.steps?.(scene);
    return;
  }
  // What the last one has opened is closed.
  if (!values.away) {
    await speak(page, language);
    await page.evaluate(() => void (location.hash = "#/workspace/chat"));
    await page.reload();
    await page.locator("[data-chat-composer]").waitFor({ timeout: 20_000 });
  }
  await page.evaluate((at) => void (location.hash = `#/workspace/${at}`), screen.at);
  await pause(SETTLE_MS);
  if (screen.steps && !values.away) {
    await screen.steps(scene);
    await pause(SETTLE_MS);
  }
}

async function shoot(page: Page, { isDark, window: shown }: Screen): Promise<Buffer[]> {
  // It is as large as it wants to be.
  if (shown?.includes("dialogs")) return [await page.screenshot({ timeout: SLOW_MS })];
  const themes = values.theme ? values.theme.split(",").map((theme) => theme === "dark") : [isDark === true];
  const shots: Buffer[] = [];
  for (const size of sizes) {
    await page.setViewportSize(size);
    for (const dark of themes) {
      await page.evaluate((dark) => void document.documentElement.classList.toggle("dark", dark), dark);
      await pause(300);
      shots.push(await page.screenshot({ timeout: SLOW_MS }));
    }
  }
  return shots;
}

/** Puts pictures below each other. */
async function stack(pictures: Buffer[], file: string): Promise<void> {
  let top = 0;
  let width = 0;
  const placed: OverlayOptions[] = [];
  for (const input of pictures) {
    const size = await sharp(input).metadata();
    placed.push({ input, left: 0, top });
    top += size.height + GAP;
    width = Math.max(width, size.width);
  }
  const canvas = { width, height: top - GAP, channels: 3 as const, background: "#f0f" };
  await sharp({ create: canvas }).composite(placed).png().toFile(file);
}

async function work(queue: Screen[], { options, settings, enter, language = "en", onScreen }: Audience): Promise<void> {
  await using ends = new AsyncDisposableStack();
  const folder = mkdtempSync(join(tmpdir(), "screens-"));
  ends.defer(() => removeFolder(folder));
  const home = await startHome({ keep: join(folder, "home"), ...options });
  ends.defer(home.close);
  const agents = {
    CODEX_HOME: codexHome(join(folder, "codex")).path,
    CLAUDE_CONFIG_DIR: claudeHome(join(folder, "claude")).path,
  };
  const display = onScreen && {
    XDG_DATA_HOME: join(folder, "data"),
    XDG_CONFIG_HOME: join(folder, "config"),
    ...(await openScreen((end) => ends.defer(end))),
  };
  const application = await launchApplication(
    folder,
    { ...home.settings, ...agents, MORVANE_MICROPHONE: "beep", ...settings, ...display },
    { headless: !onScreen },
  );
  ends.defer(async () => {
    await application.end();
  });
  ends.defer(() => application.browser.close());
  const page = application.pages().find((one) => one.url().includes("/index.html"));
  const [device] = home.devices;
  if (!page || !device) throw new Error("the main window shows no page");
  page.setDefaultTimeout(PATIENCE_MS);
  // Its notice would lie over every picture.
  for (const one of home.devices) one.firmware.release = undefined;
  await page.emulateMedia({ reducedMotion: "reduce" });
  page.setDefaultTimeout(60_000);
  await enter(page);
  page.setDefaultTimeout(PATIENCE_MS);
  if (values.away) {
    for (const one of home.devices) one.power.cut();
    await pause(4000);
  }
  for (let screen = queue.shift(); screen; screen = queue.shift()) {
    const { name } = screen;
    await show({ page, home, device, folder }, screen, language).catch((error: Error) =>
      process.stdout.write(`${name}: ${error.message.split("\n").slice(0, 4).join(" ")}\n`),
    );
    if (values.language !== "en" && language === "en") {
      await speak(page, values.language);
      await pause(SETTLE_MS);
    }
    const shown = screen.window && application.pages().find((one) => one.url().includes(screen.window ?? ""));
    const shots = await shoot(shown || page, screen);
    await screen.after?.({ page, home, device, folder }).catch(() => {});
    const drawing = values.beside && join(values.beside, `${name}.png`);
    if (drawing && existsSync(drawing)) shots.unshift(await sharp(drawing).toBuffer());
    await stack(shots, join(values.into, `${name}${values.language === "en" ? "" : `-${values.language}`}.png`));
  }
}

await build();
mkdirSync(values.into, { recursive: true });
for (const [who, audience] of Object.entries<Audience>(audiences)) {
  const queue = all.filter((screen) => (screen.who ?? "usual") === who);
  const workers = Math.min(audience.inOrder ? 1 : Number(values.at), queue.length);
  await Promise.all(Array.from({ length: workers }, () => work(queue, audience)));
}
process.exit();
