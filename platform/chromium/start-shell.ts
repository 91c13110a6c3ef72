import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { sharedSound } from "../common/shared-sound.ts";
import { ShellModel, type ShellDriver } from "../common/shell-model.ts";
import { desktopServices } from "../desktop-services.ts";
import { findBrowser } from "../find-browser.ts";
import { secretsOfKeyStore } from "../secrets.ts";
import { answerUnasked } from "../mac/user-browser.ts";
import { computerSound } from "../linux/computer-sound.ts";
import type { Dialogs } from "../services.ts";
import type { Sessions } from "../sessions.ts";
import type { Platform, StartShell } from "../shell.ts";
import { SystemAppearance } from "./appearance.ts";
import { ChromiumShell } from "./chromium-shell.ts";
import type { WindowSurroundings } from "./chromium-window.ts";
import { PageDownloads } from "./downloads.ts";
import { FrameHosts } from "./frame-hosts.ts";
import { askWhereToSave } from "./helper-world.ts";
import { type BrowserLaunch, debuggingPortFile } from "./launch.ts";
import { openOutside, reveal, runs } from "./outside.ts";
import { ANSWERS_PATH, PageServer } from "./page-server.ts";
import { pageScript } from "./page-script.ts";
import { folderDialog } from "./dialogs/folder-dialog.ts";
import { OwnDialogs } from "./dialogs/own-dialogs.ts";
import { ask } from "./dialogs/questions.ts";
import { saveDialog } from "./dialogs/save-dialog.ts";
import { browserProcesses } from "./processes.ts";
import { offeredName } from "./offered-name.ts";
import { systemServices } from "./system-services.ts";
import { markTraces } from "./traces.ts";

const HOST = "app.morvane.localhost";
const ORIGIN = `http://${HOST}`;

const PATIENCE_WITH_PORT = 10_000;

/** The browser writes its port while it goes on with its start. */
async function debuggingPort(profile: string): Promise<number> {
  for (const begun = performance.now(); ; await pause(20)) {
    const written = await readFile(debuggingPortFile(profile), "utf8").catch(() => "");
    if (written) return Number.parseInt(written, 10);
    if (performance.now() - begun > PATIENCE_WITH_PORT) throw new Error("the browser can't be steered by others");
  }
}

/** Without a display nobody can be asked, and every question counts as cancelled. */
const nobodyToAsk: Dialogs = {
  message: async ({ cancel, buttons }) => cancel ?? buttons.length - 1,
  save: async () => undefined,
  choose: async () => [],
  chooseFolder: async () => undefined,
};

/** Not every system has a browser that it opens by itself. Then the page comes in a window of this one. */
const openBeside =
  (sessions: Sessions, program: string) =>
  async (address: string): Promise<boolean> => {
    if (await openOutside(address, program)) return true;
    if (!/^https?:/i.test(address)) return false;
    const session = await sessions.temporary();
    const open = async (address: string): Promise<void> => {
      const page = await session.open(address);
      page.onClosed(() => {
        if (session.pages.every((other) => other.closed)) void session.end();
      });
      page.onWantsWindow((wanted, byUser) => {
        if (byUser && /^https?:/i.test(wanted)) void open(wanted).catch(() => {});
      });
    };
    await open(address);
    return true;
  };

/**
 * On a Mac the choice follows the user's own browser, and that may change. What pages have kept here stays with the
 * program that has written it.
 */
function browserOf(folder: string): string | undefined {
  if (process.platform !== "darwin") return findBrowser();
  const note = join(folder, "browser-program");
  const before = existsSync(note) ? readFileSync(note, "utf8") : "";
  if (existsSync(before)) return before;
  const found = findBrowser();
  if (found) writeFileSync(note, found);
  return found;
}

/** The desktop shell over an installed Chromium, Chrome or Edge. */
export const startShell: StartShell = async (options) => {
  const {
    folder,
    headless = false,
    debugging = false,
    locale = "en",
    bridge = "",
    permits = () => false,
    hosts = {},
    microphone,
    log = () => {},
  } = options;
  mkdirSync(folder, { recursive: true });
  const program = options.browser ?? browserOf(folder);
  if (program === undefined) throw new Error("no Chromium, Chrome or Edge is installed");

  const appearance = new SystemAppearance(join(folder, "appearance.json"), log);
  const server = await PageServer.start({
    origin: ORIGIN,
    log,
    respond: async (request, from) => ownDialogs.pageFor(request) ?? model.respond(request, from),
    renewCookie: () => chromium.renewCookie(),
  });
  const profile = join(folder, "browser");
  const downloads = new PageDownloads(server.endless);
  const launch: BrowserLaunch = {
    program,
    name: options.name,
    profile,
    headless,
    debugging: debugging ? 0 : undefined,
    locale,
    pages: { host: HOST, port: server.port },
    hosts,
    microphone,
  };
  const frameHosts = new FrameHosts(ORIGIN, hosts);
  let standing: ShellModel | undefined;
  const chromium = new ChromiumShell(
    {
      launch,
      folder,
      origin: ORIGIN,
      cookie: server.cookie,
      frameHosts,
      permits,
      downloads: headless ? join(folder, "downloads") : undefined,
      happened: (method, params) => downloads.happened(method, params),
      unasked: (address) => {
        if (process.platform !== "darwin") return;
        const isShown = standing?.windows.some(({ state }) => state.visible && state.mode !== "minimized") ?? false;
        const answer = answerUnasked(address, { ours: program, isShown });
        if (answer === "called") standing?.report("called", undefined);
        else if (answer) void runs(...answer);
      },
      log,
    },
    () => standing,
  );
  const binding = `shell-${randomUUID()}`;
  const around: WindowSurroundings = {
    origin: ORIGIN,
    binding,
    server,
    log,
    scriptFor: (start) => pageScript({ origin: ORIGIN, binding, path: ANSWERS_PATH, start }, bridge),
    answer: (channel, argument, caller) => model.answer(channel, argument, caller),
    mayNavigate: (address, window) => model.mayNavigate(address, window),
    refuses: (address, way, window) => model.refuses(address, way, window),
    theme: () => appearance.theme,
    frameHosts,
    appears: (reported) => {
      if (appearance.reported(reported)) model.appearanceIs(appearance.now);
    },
  };

  const ownDialogs = new OwnDialogs({ chromium, around, locale, displays: () => model.displays, log });
  const message: Dialogs["message"] = (question) => ask(ownDialogs, question);
  const dialogs: Dialogs = {
    message,
    save: saveDialog(
      async (name) => (await chromium.life).helper.call(askWhereToSave, server.endless, offeredName(name)),
      message,
      () => ownDialogs.locale,
    ),
    choose: async (question) => (await chromium.windowFor(question.parent)?.chooseFiles(question)) ?? [],
    chooseFolder: folderDialog(ownDialogs),
    speak: (language) => void (ownDialogs.locale = language),
  };

  const start = chromium.displays();
  const [displays, desktop, secrets, port] = await Promise.all([
    start,
    // Without a display the user's own settings and panels are left alone.
    headless ? {} : desktopServices(options.name, folder, log),
    secretsOfKeyStore(options.name, log),
    debugging ? start.then(() => debuggingPort(profile)) : undefined,
  ]).catch((error: unknown) => {
    server.end();
    throw error;
  });
  // Whoever steers the browser finds it at the same address after it was lost and started again.
  launch.debugging = port;
  const { browser } = await chromium.life;
  const sound = process.platform === "linux" ? computerSound(folder, log) : headless ? undefined : sharedSound;
  const driver: ShellDriver = {
    platform: process.platform as Platform,
    origin: ORIGIN,
    browser: {
      name: browser.name,
      version: browser.version,
      program,
      debugging: debugging ? `http://127.0.0.1:${launch.debugging}` : undefined,
    },
    looks: new Set(),
    cursor: undefined,
    sessions: chromium.sessions,
    dialogs: headless ? nobodyToAsk : dialogs,
    downloads,
    native: {
      browserProcesses: async () => browserProcesses((await chromium.life).browser),
      openOutside: openBeside(chromium.sessions, program),
      reveal,
      ...(secrets ? { secrets } : {}),
      ...(headless ? {} : systemServices(chromium)),
      ...desktop,
      ...(sound ? { computerSound: sound } : {}),
    },
    open: (window, address, start) => chromium.open(window, around, address ?? "about:blank", start),
    openOnTop: (opener, window, address, start) => chromium.openOnTop(opener, window, address, start),
    setTheme: (theme) => {
      appearance.theme = theme;
      void chromium.followTheme();
      model.appearanceIs(appearance.now);
    },
    forgetDeleted: () => chromium.forgetDeleted(),
    beforeDeleting: () => markTraces(profile),
    startAgainAfterEnd: (launchArguments = process.argv.slice(1)) => {
      // A parent that waits for this process also holds what the next one needs.
      if (process.send) {
        process.send({ startAgain: launchArguments });
        return;
      }
      process.once("exit", () => {
        const all = [...process.execArgv, ...launchArguments];
        spawn(process.execPath, all, { detached: true, stdio: "ignore", windowsHide: true }).unref();
      });
    },
    end: async () => {
      await chromium.end();
      server.end();
    },
  };
  const model = new ShellModel(driver, options, { displays, appearance: appearance.now });
  standing = model;
  return model;
};
