import koffi from "koffi";
import type { HeldEvents, TrayLine, TrayLook } from "../common/helped-services.ts";
import { trayPicture } from "../common/tray-picture.ts";
import { letOthersComeForward } from "./foreground.ts";
import { shell32, user32 } from "./libraries.ts";

const Icon = koffi.struct("MorvaneIcon", {
  size: "uint32_t",
  window: "intptr_t",
  id: "uint32_t",
  flags: "uint32_t",
  message: "uint32_t",
  icon: "intptr_t",
  tooltip: koffi.array("char16_t", 128, "String"),
  state: "uint32_t",
  stateMask: "uint32_t",
  info: koffi.array("char16_t", 256, "String"),
  version: "uint32_t",
  infoTitle: koffi.array("char16_t", 64, "String"),
  infoFlags: "uint32_t",
  guid: koffi.array("uint8_t", 16),
  balloon: "intptr_t",
});
koffi.struct("MorvanePoint", { x: "int32_t", y: "int32_t" });

const notify = shell32.func("bool __stdcall Shell_NotifyIconW(uint32_t what, MorvaneIcon* icon)");
const iconFrom = user32.func(
  "intptr_t __stdcall CreateIconFromResourceEx(const void* bits, uint32_t size, bool isIcon, uint32_t version, int width, int height, uint32_t flags)",
);
const destroyIcon = user32.func("bool __stdcall DestroyIcon(intptr_t icon)");
const measure = user32.func("int __stdcall GetSystemMetrics(int what)");
const newMenu = user32.func("intptr_t __stdcall CreatePopupMenu()");
const addLine = user32.func("bool __stdcall AppendMenuW(intptr_t menu, uint32_t flags, uintptr_t id, str16 label)");
const destroyMenu = user32.func("bool __stdcall DestroyMenu(intptr_t menu)");
const openMenu = user32.func(
  "int __stdcall TrackPopupMenuEx(intptr_t menu, uint32_t how, int x, int y, intptr_t window, void* given)",
);
const comeForward = user32.func("bool __stdcall SetForegroundWindow(intptr_t window)");
const pointer = user32.func("bool __stdcall GetCursorPos(_Out_ MorvanePoint* at)");
const post = user32.func("bool __stdcall PostMessageW(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)");
const messageNamed = user32.func("uint32_t __stdcall RegisterWindowMessageW(str16 name)");

const TOLD = 0x8002;
const [ADD, CHANGE, REMOVE, SET_VERSION] = [0, 1, 2, 4];
const [HAS_MESSAGE, HAS_ICON, HAS_TOOLTIP, SHOWS_TOOLTIP] = [1, 2, 4, 0x80];
const VERSION = 4;
const [CLICKED, KEY_PRESSED, WANTS_MENU] = [0x400, 0x401, 0x7b];
const [LINE_IS_GREY, LINE_OPENS, LINE_SEPARATES] = [0x1, 0x10, 0x800];
const [ANSWERS_LINE, ANY_BUTTON] = [0x100, 0x2];
const [SMALL_WIDTH, SMALL_HEIGHT] = [49, 50];
const MOST_TOOLTIP = 127;

type On = (message: number, take: (w: number, l: number) => void) => void;
type Tell = <Name extends "trayClick" | "trayLine">(name: Name, ...given: Parameters<HeldEvents[Name]>) => void;

/** The icon beside the clock. */
export class TrayIcon {
  readonly #window: number;
  readonly #tell: Tell;
  #look: TrayLook | undefined;
  #icon = 0;
  #isThere = false;

  constructor(window: number, on: On, tell: Tell) {
    this.#window = window;
    this.#tell = tell;
    on(TOLD, (_, event) => this.#told(event & 0xffff));
    // A taskbar that begins anew knows nothing of the icons before.
    on(messageNamed("TaskbarCreated") as number, () => {
      this.#isThere = false;
      if (this.#look) this.show(this.#look);
    });
  }

  show(look: TrayLook): boolean {
    const before = this.#look;
    this.#look = look;
    const old = this.#icon;
    const isSame = before !== undefined && Buffer.compare(before.icon, look.icon) === 0;
    if (!isSame || !old) this.#icon = iconOf(look.icon);
    const flags = HAS_MESSAGE | HAS_ICON | HAS_TOOLTIP | SHOWS_TOOLTIP;
    const tooltip = look.tooltip.slice(0, MOST_TOOLTIP);
    const told = { flags, icon: this.#icon, tooltip };
    if (this.#isThere) this.#isThere = this.#say(CHANGE, told);
    if (!this.#isThere && (this.#isThere = this.#say(ADD, told))) this.#say(SET_VERSION, told);
    if (old && old !== this.#icon) destroyIcon(old);
    return this.#isThere;
  }

  hide(): void {
    if (this.#isThere) this.#say(REMOVE, {});
    if (this.#icon) destroyIcon(this.#icon);
    this.#isThere = false;
    this.#icon = 0;
    this.#look = undefined;
  }

  #say(what: number, told: { flags?: number; icon?: number; tooltip?: string }): boolean {
    const nothing = {
      state: 0,
      stateMask: 0,
      info: "",
      infoTitle: "",
      infoFlags: 0,
      balloon: 0,
      guid: new Uint8Array(16),
    };
    const own = { size: koffi.sizeof(Icon), window: this.#window, id: 1, message: TOLD, version: VERSION };
    return notify(what, { flags: 0, icon: 0, tooltip: "", ...nothing, ...own, ...told }) as boolean;
  }

  #told(event: number): void {
    letOthersComeForward();
    if (event === CLICKED || event === KEY_PRESSED) this.#tell("trayClick");
    if (event === WANTS_MENU) this.#openMenu();
  }

  #openMenu(): void {
    const menu = menuOf(this.#look?.lines ?? []);
    const at = { x: 0, y: 0 };
    pointer(at);
    // Otherwise a click elsewhere doesn't close it.
    comeForward(this.#window);
    const line = openMenu(menu, ANSWERS_LINE | ANY_BUTTON, at.x, at.y, this.#window, null) as number;
    post(this.#window, 0, 0, 0);
    destroyMenu(menu);
    // With the menu the right came back to this process.
    letOthersComeForward();
    if (line) this.#tell("trayLine", line);
  }
}

function menuOf(lines: readonly TrayLine[]): number {
  const menu = newMenu() as number;
  for (const { label, id, lines: inner } of lines) {
    // A single sign of these would mark the letter behind it as the line's key.
    const text = label?.replaceAll("&", "&&") ?? null;
    if (text === null) addLine(menu, LINE_SEPARATES, 0, null);
    else if (inner) addLine(menu, LINE_OPENS, menuOf(inner), text);
    else addLine(menu, id === undefined ? LINE_IS_GREY : 0, id ?? 0, text);
  }
  return menu;
}

/** Icons are stored from their last row to the first, with a second picture that older systems cut them out with. */
function iconOf(png: Uint8Array): number {
  const picture = trayPicture(png);
  if (!picture) return 0;
  const [width, height, pixels] = picture;
  const cut = Math.ceil(width / 32) * 4 * height;
  const bits = Buffer.alloc(40 + width * height * 4 + cut);
  bits.writeUInt32LE(40, 0);
  bits.writeInt32LE(width, 4);
  bits.writeInt32LE(height * 2, 8);
  bits.writeUInt16LE(1, 12);
  bits.writeUInt16LE(32, 14);
  for (let y = 0, to = 40; y < height; y++) {
    for (let x = 0; x < width; x++, to += 4) {
      const [alpha = 0, red = 0, green = 0, blue = 0] = pixels.subarray(((height - 1 - y) * width + x) * 4);
      bits.set([blue, green, red, alpha], to);
    }
  }
  return iconFrom(bits, bits.length, true, 0x30000, measure(SMALL_WIDTH), measure(SMALL_HEIGHT), 0) as number;
}
