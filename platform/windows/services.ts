import { Elsewhere, inProcess } from "../common/elsewhere.ts";
import { trayPicture } from "../common/tray-picture.ts";
import type { AddressHandler, Launch, MenuItem, Native, Shortcuts, Tray } from "../services.ts";
import type { Log } from "../shell.ts";
import type { LoopEvents, TrayLine, TrayLook } from "./message-loop.ts";

export type ServiceCalls = {
  showTray(look: TrayLook): Promise<boolean>;
  hideTray(): Promise<void>;
  claimKey(id: number, accelerator: string): Promise<boolean>;
  releaseKey(id: number): Promise<void>;
  isOpener(scheme: string, command: string): boolean;
  becomeOpener(scheme: string, name: string, command: string): boolean;
};
type ServiceEvents = Pick<LoopEvents, "key" | "trayClick" | "trayLine">;
type Helper = Elsewhere<ServiceCalls, ServiceEvents>;

const MOST_STARTS = 4;
const REST_MS = 1000;

/** The process that holds the icon and the keys. It begins when there is one of them, and anew when it has died. */
class Helping {
  readonly #log: Log;
  readonly #begun: ((helper: Helper) => void)[] = [];
  #helper: Helper | undefined;
  #starts = 0;

  constructor(log: Log) {
    this.#log = log;
  }

  /** Hears of each new process, which knows of nothing yet. */
  onBegun(listener: (helper: Helper) => void): void {
    this.#begun.push(listener);
  }

  get now(): Helper {
    this.#helper ??= this.#start();
    return this.#helper;
  }

  #start(): Helper {
    const helper: Helper = new Elsewhere(inProcess(import.meta.dirname, "tray-and-keys"));
    this.#starts++;
    for (const begun of this.#begun) begun(helper);
    helper.onLost(() => {
      if (this.#helper !== helper) return;
      const isLast = this.#starts >= MOST_STARTS;
      if (this.#starts === 1 || isLast)
        this.#log("warning", `[native] icon and keys have lost their process${isLast ? " for good" : ""}`);
      if (!isLast) setTimeout(() => (this.#helper = this.#start()), REST_MS).unref();
    });
    return helper;
  }
}

class WindowsTray implements Tray {
  readonly #helping: Helping;
  #shown: Parameters<Tray["show"]>[0] | undefined;
  #look: TrayLook | undefined;
  #pressed = new Map<number, () => void>();
  #last = 0;
  #isThere = false;

  constructor(helping: Helping) {
    this.#helping = helping;
    helping.onBegun((helper) => {
      helper.on("trayClick", () => this.#shown?.onClick?.());
      helper.on("trayLine", (id) => this.#pressed.get(id)?.());
      helper.onLost(() => (this.#isThere = false));
      if (this.#look) this.#tell(helper, this.#look);
    });
  }

  get visible(): boolean {
    return this.#isThere;
  }

  show(tray: Parameters<Tray["show"]>[0]): void {
    const before = this.#shown;
    this.#shown = tray;
    if (before?.items !== tray.items) this.#pressed = new Map();
    const lines = before?.items === tray.items && this.#look ? this.#look.lines : this.#linesOf(tray.items);
    const picture = before?.icon === tray.icon && this.#look ? this.#look : this.#pictureOf(tray.icon);
    if (!picture) return;
    this.#look = { size: picture.size, pixels: picture.pixels, tooltip: tray.tooltip, lines };
    this.#tell(this.#helping.now, this.#look);
  }

  hide(): void {
    if (!this.#look) return;
    this.#shown = undefined;
    this.#look = undefined;
    this.#isThere = false;
    void this.#helping.now.ask("hideTray").catch(() => {});
  }

  #tell(helper: Helper, look: TrayLook): void {
    helper.ask("showTray", look).then(
      (isThere) => (this.#isThere = isThere && this.#look !== undefined),
      () => (this.#isThere = false),
    );
  }

  #pictureOf(icon: Uint8Array): Pick<TrayLook, "size" | "pixels"> | undefined {
    const picture = trayPicture(icon);
    return picture && { size: [picture[0], picture[1]], pixels: picture[2] };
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

function shortcutsOf(helping: Helping): Shortcuts {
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

/** Without a launch, the one that this process began with. */
const ownLaunch = (): Launch => ({
  program: process.execPath,
  arguments: [...process.execArgv, ...process.argv.slice(1, 2)],
});
const commandOf = ({ program, arguments: given }: Launch): string =>
  [program, ...given, "%1"].map((part) => `"${part}"`).join(" ");

const addressHandlerOf = (name: string, helping: Helping): AddressHandler => ({
  isDefault: (scheme, launch = ownLaunch()) => helping.now.ask("isOpener", scheme, commandOf(launch)),
  becomeDefault: (scheme, launch = ownLaunch()) => helping.now.ask("becomeOpener", scheme, name, commandOf(launch)),
});

/** What Windows gives to a program that the user sees. */
export function windowsServices(name: string, log: Log): Pick<Native, "tray" | "shortcuts" | "addressHandler"> {
  const helping = new Helping(log);
  return {
    tray: new WindowsTray(helping),
    shortcuts: shortcutsOf(helping),
    addressHandler: addressHandlerOf(name, helping),
  };
}
