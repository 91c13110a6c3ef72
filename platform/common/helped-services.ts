import { Listeners } from "#shared/listeners.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { MenuItem, SessionEnd, Shortcuts, Sleep, Tray } from "../services.ts";
import type { Log } from "../shell.ts";
import { Elsewhere, inProcess, type Table } from "./elsewhere.ts";

/** A line of the icon's menu. Those that can be pressed have a number; one without a label separates. */
export type TrayLine = { label?: string; id?: number; lines?: TrayLine[] };
/** The icon is a PNG with a black shape on nothing. */
export type TrayLook = { icon: Uint8Array; tooltip: string; lines: TrayLine[] };

/** What the process of a system holds for the application. */
export type HeldCalls = {
  /** Answers whether there is a place for it. */
  showTray(look: TrayLook): Promise<boolean>;
  hideTray(): Promise<void>;
  claimKey(id: number, accelerator: string): Promise<boolean>;
  releaseKey(id: number): Promise<void>;
};
export type HeldEvents = {
  key(id: number): void;
  trayClick(): void;
  trayLine(id: number): void;
  sleep(isAsleep: boolean): void;
  sessionEnd(): void;
};

const MOST_STARTS = 4;
const REST_MS = 1000;
/** One that has lived so long was sound, and what ended it is no reason to give up. */
const SOUND_MS = 60_000;
/** A menu that is open while a new one comes still has its lines, and each does what it says. */
const REMEMBERED = 1000;

/** The process that holds icon and keys. It begins when there is one of them, and anew when it has died. */
export class HelpingProcess<Calls extends HeldCalls & Table = HeldCalls> {
  readonly #folder: string;
  readonly #name: string;
  readonly #log: Log;
  readonly #begun = new Listeners<[helper: Elsewhere<HeldCalls, HeldEvents>]>();
  #helper: Elsewhere<Calls, HeldEvents> | undefined;
  #starts = 0;

  constructor(folder: string, name: string, log: Log) {
    this.#folder = folder;
    this.#name = name;
    this.#log = log;
  }

  /** Hears of each new process, which knows of nothing yet. */
  onBegun(listener: (helper: Elsewhere<HeldCalls, HeldEvents>) => void): void {
    this.#begun.add(listener);
  }

  get now(): Elsewhere<Calls, HeldEvents> {
    this.#helper ??= this.#start();
    return this.#helper;
  }

  /** For whoever only listens. */
  begin(): void {
    this.#helper ??= this.#start();
  }

  #start(): Elsewhere<Calls, HeldEvents> {
    const helper = new Elsewhere<Calls, HeldEvents>(inProcess(this.#folder, this.#name));
    this.#starts++;
    const begun = performance.now();
    this.#begun.tell(helper);
    helper.onLost(() => {
      if (this.#helper !== helper) return;
      if (performance.now() - begun > SOUND_MS) this.#starts = 1;
      const isLast = this.#starts >= MOST_STARTS;
      if (this.#starts === 1 || isLast)
        this.#log("warning", `[native] icon and keys have lost their process${isLast ? " for good" : ""}`);
      if (!isLast) setTimeout(() => (this.#helper = this.#start()), REST_MS).unref();
    });
    return helper;
  }
}

type Shown = Parameters<Tray["show"]>[0];

export class HelpedTray implements Tray {
  readonly #helping: Pick<HelpingProcess, "now" | "onBegun">;
  readonly #pressed = new BoundedMap<number, () => void>(REMEMBERED);
  #shown: Shown | undefined;
  #lines: TrayLine[] = [];
  #last = 0;
  #isThere = false;

  constructor(helping: Pick<HelpingProcess, "now" | "onBegun">) {
    this.#helping = helping;
    helping.onBegun((helper) => {
      helper.on("trayClick", () => this.#shown?.onClick?.());
      helper.on("trayLine", (id) => this.#pressed.get(id)?.());
      helper.onLost(() => (this.#isThere = false));
      if (this.#shown) this.#tell(helper, this.#shown);
    });
  }

  get visible(): boolean {
    return this.#isThere;
  }

  show(tray: Shown): void {
    if (this.#shown?.items !== tray.items) this.#lines = this.#linesOf(tray.items);
    this.#shown = tray;
    this.#tell(this.#helping.now, tray);
  }

  hide(): void {
    if (!this.#shown) return;
    this.#shown = undefined;
    this.#isThere = false;
    void this.#helping.now.ask("hideTray").catch(() => {});
  }

  #tell(helper: Elsewhere<HeldCalls, HeldEvents>, { icon, tooltip }: Shown): void {
    helper.ask("showTray", { icon, tooltip, lines: this.#lines }).then(
      (isThere) => (this.#isThere = isThere && this.#shown !== undefined),
      () => (this.#isThere = false),
    );
  }

  #linesOf(items: readonly MenuItem[]): TrayLine[] {
    return items.map((item) => {
      if (item.kind === "separator") return {};
      if (item.kind === "menu") return { label: item.label, lines: this.#linesOf(item.items) };
      if (item.enabled === false) return { label: item.label };
      const id = ++this.#last;
      this.#pressed.set(id, item.onClick);
      return { label: item.label, id };
    });
  }
}

export function helpedShortcuts(helping: Pick<HelpingProcess, "now" | "onBegun">): Shortcuts {
  const claimed = new Map<number, { accelerator: string; onPressed: () => void }>();
  let last = 0;
  helping.onBegun((helper) => {
    helper.on("key", (id) => claimed.get(id)?.onPressed());
    for (const [id, { accelerator }] of claimed) void helper.ask("claimKey", id, accelerator).catch(() => {});
  });
  return {
    async register(accelerator, onPressed) {
      const id = ++last;
      const isOurs = await helping.now.ask("claimKey", id, accelerator).catch(() => false);
      if (!isOurs) return undefined;
      claimed.set(id, { accelerator, onPressed });
      return () => {
        claimed.delete(id);
        void helping.now.ask("releaseKey", id).catch(() => {});
      };
    },
  };
}

export function helpedSleep(helping: Pick<HelpingProcess, "begin" | "onBegun">): Sleep {
  const listeners = new Listeners<[isAsleep: boolean]>();
  helping.onBegun((helper) => helper.on("sleep", (isAsleep) => listeners.tell(isAsleep)));
  return {
    on(listener) {
      helping.begin();
      return listeners.add(listener);
    },
  };
}

export function helpedSessionEnd(helping: Pick<HelpingProcess, "begin" | "onBegun">): SessionEnd {
  const listeners = new Listeners();
  helping.onBegun((helper) => helper.on("sessionEnd", () => listeners.tell()));
  return {
    on(listener) {
      listeners.add(listener);
      helping.begin();
    },
  };
}
