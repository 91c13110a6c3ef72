import { ShellModel, type ShellDriver } from "../common/shell-model.ts";
import type { WindowModel } from "../common/window-model.ts";
import type { Appearance, Display, Look, Platform, Point, Shell, ShellOptions, ShellWindow } from "../shell.ts";
import { manners, type Service } from "./manners.ts";
import { PlayedFrames } from "./played-frames.ts";
import { PlayedPage } from "./played-page.ts";
import { playSessions, type PlayedSession } from "./played-sessions.ts";
import { recordServices, type PlayedAnswers } from "./recorded-services.ts";

type Played = Partial<ShellOptions> & {
  platform?: Platform;
  /** Instead of what the played system usually offers. */
  offers?: readonly Service[];
  /** Instead of what windows usually get there. */
  looks?: readonly Look[];
  /** False for a browser that tells nothing of what a window out of sight paints. */
  tellsPaint?: boolean;
  /** What this shell can't do, of the abilities that a shell may be without. */
  lacks?: readonly Ability[];
  displays?: readonly Display[];
  appearance?: Appearance;
};

/** Abilities that not every shell has. */
export type Ability = "kept" | "openOnTop" | "unseen";

/** One thing that the host asked of the system, in the order of asking. */
export type Asked = { what: string; window?: ShellWindow; value?: unknown };

export type RecordedShell = {
  shell: Shell;
  asked: Asked[];
  /** What the user answers to the next dialogs. */
  answers: PlayedAnswers;
  /** The sessions of foreign pages that were begun, with their pages. */
  foreign: readonly PlayedSession[];
  /** The page that a window shows. */
  pageOf(window: ShellWindow): PlayedPage;
  /** The frames of a window's page. */
  framesOf(window: ShellWindow): PlayedFrames;
  /** What the system or the user does. */
  system: Pick<ShellModel, "displaysAre" | "appearanceIs" | "report"> & {
    windowBecomes(window: ShellWindow, change: Parameters<WindowModel["reported"]>[0]): void;
    pointerMoves(to: Point): void;
    mousePresses(window: ShellWindow, pressed: boolean): void;
    pageLost(window: ShellWindow): void;
    notificationPressed(pressed: { id: string; button?: number }): void;
  };
};

const desk: Display = {
  id: "1",
  bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  workArea: { x: 0, y: 0, width: 1920, height: 1040 },
  primary: true,
};

/** A shell without any system below it, for tests of the host. It remembers what it was asked and plays the pages. */
export function recordShell({
  platform = "linux",
  offers = manners[platform].services,
  looks = manners[platform].looks,
  displays = [desk],
  lacks = [],
  tellsPaint = true,
  ...options
}: Played = {}): RecordedShell {
  const asked: Asked[] = [];
  const answers: PlayedAnswers = { message: [], save: [], choose: [], folder: [] };
  const pages = new Map<ShellWindow, PlayedPage>();
  const models = new Map<ShellWindow, WindowModel>();
  const framesOf = new Map<ShellWindow, PlayedFrames>();
  const light: Appearance = { dark: false, highContrast: false, reducedTransparency: false };
  const note = (what: string, value?: unknown, window?: ShellWindow) =>
    void asked.push({ what, ...(value === undefined ? {} : { value }), ...(window ? { window } : {}) });

  let pointer: Point = { x: 0, y: 0 };
  const { begun: foreign, ...sessions } = playSessions(note);
  const services = recordServices(note, answers, offers);
  const driver: ShellDriver = {
    platform,
    origin: "http://app.shell.localhost",
    browser: { name: "recording", version: "1" },
    looks: new Set(looks),
    cursor: platform === "linux" ? undefined : () => pointer,
    ...services.asDriver,
    sessions: without(sessions, lacks),
    setTheme: (theme) => {
      note("theme", theme);
      if (theme !== "system") model.appearanceIs({ ...model.appearance, dark: theme === "dark" });
    },
    startAgainAfterEnd: (launchArguments) => note("start again", launchArguments),
    forgetDeleted: async () => note("forget deleted"),
    beforeDeleting: () => note("before deleting"),
    end: async () => note("end"),
    ...(!lacks.includes("openOnTop") && {
      openOnTop: async (opener: WindowModel, window: WindowModel, address: string, start: unknown) => {
        opener.page?.life.add(() => window.gone());
        return driver.open(window, address, start);
      },
    }),
    open: (window, address, start) => {
      note("open", undefined, window);
      models.set(window, window);
      const show = async (target: string) => {
        note("load", target, window);
        window.navigates(target, false);
        // A real page never stands at once; the host has its listeners by then.
        await Promise.resolve();
        if (window.closed) return false;
        pages.set(window, new PlayedPage(model, window, target, start));
        window.loaded(target);
        if (tellsPaint) window.painted();
        return true;
      };
      if (address !== undefined) void show(address);
      const frames = new PlayedFrames(note, window);
      framesOf.set(window, frames);
      return {
        frames,
        load: show,
        reload: () => void show(window.page?.address ?? model.origin),
        place: (state) => note("place", state, window),
        focus: () => {
          note("focus", undefined, window);
          model.focusMoved(window);
        },
        draw: (looks) => note("draw", looks, window),
        wantsToStay: async () => pages.get(window)?.wantsToStay ?? false,
        destroy: () => note("destroy", undefined, window),
        screenshot: async () => new Uint8Array(),
      };
    },
  };
  const model = new ShellModel(
    driver,
    { folder: "", name: "Recording", ...options },
    { displays, appearance: options.appearance ?? light },
  );

  const modelOf = (window: ShellWindow) => {
    const found = models.get(window);
    if (!found) throw new Error("the window is none of this shell");
    return found;
  };

  return {
    shell: model,
    asked,
    answers,
    foreign,
    pageOf: (window) => {
      const page = pages.get(window);
      if (!page) throw new Error("this window shows no page yet");
      return page;
    },
    framesOf: (window) => {
      const frames = framesOf.get(window);
      if (!frames) throw new Error("the window is none of this shell");
      return frames;
    },
    system: {
      displaysAre: (now) => model.displaysAre(now),
      appearanceIs: (now) => model.appearanceIs(now),
      report: (name, event) => model.report(name, event),
      windowBecomes: (window, change) => modelOf(window).reported(change),
      pointerMoves: (to) => void (pointer = to),
      mousePresses: (window, pressed) => modelOf(window).mousePressed(pressed),
      pageLost: (window) => modelOf(window).pageLost("crashed"),
      notificationPressed: (pressed) => services.notificationPressed(pressed),
    },
  };
}

const without = <Abilities extends object>(abilities: Abilities, lacks: readonly string[]): Abilities =>
  Object.fromEntries(Object.entries(abilities).filter(([name]) => !lacks.includes(name))) as Abilities;
