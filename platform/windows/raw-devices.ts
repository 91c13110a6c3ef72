import koffi from "koffi";
import { lettersOf, user32 } from "./libraries.ts";
import { MARK, type RawInput } from "./message-loop.ts";

koffi.struct("MorvaneDevice", { page: "uint16_t", usage: "uint16_t", flags: "uint32_t", window: "intptr_t" });
const register = user32.func(
  "bool __stdcall RegisterRawInputDevices(MorvaneDevice* list, uint32_t many, uint32_t size)",
);
const read = user32.func(
  "uint32_t __stdcall GetRawInputData(intptr_t input, uint32_t what, void* to, _Inout_ uint32_t* size, uint32_t head)",
);
const lockState = user32.func("int16_t __stdcall GetKeyState(int key)") as (key: number) => number;
const frontWindow = user32.func("intptr_t __stdcall GetForegroundWindow()") as () => number;
const threadOf = user32.func("uint32_t __stdcall GetWindowThreadProcessId(intptr_t window, void* process)");
const keyboardOf = user32.func("intptr_t __stdcall GetKeyboardLayout(uint32_t thread)");
const lettersOfKey = user32.func(
  "int __stdcall ToUnicodeEx(uint32_t key, uint32_t place, const uint8_t* state, void* to, int most, uint32_t how, intptr_t keyboard)",
);
const messageTime = user32.func("int32_t __stdcall GetMessageTime()") as () => number;

const DESKTOP_DEVICES = 1;
const [MOUSE, KEYBOARD] = [2, 6];
/** Also what goes to other programs. */
const ALWAYS = 0x100;
const NO_MORE = 0x1;
const WHOLE_INPUT = 0x10000003;
const HEAD = 24;
const [IS_KEYBOARD, IS_UP, IS_ADDED] = [1, 1, 2];
const [SHIFT, CONTROL, ALT, CAPS_LOCK, NUM_LOCK] = [0x10, 0x11, 0x12, 0x14, 0x90];
/** Right beside the space bar, for the further letters of many keyboards: the system takes it for two keys. */
const changing: Record<number, readonly number[]> = {
  42: [SHIFT],
  54: [SHIFT],
  29: [CONTROL],
  0x0e1d: [CONTROL],
  56: [ALT],
  0x0e38: [CONTROL, ALT],
};
/** Stands before some keys for the sake of very old programs. */
const NO_KEY = 0xff;
/** A program has sent a letter without a key. Keyboards on the screen do. */
const PLAIN_LETTER = 0xe7;
/** The wheels, and every button that goes down. */
const [ANY_WHEEL, ANY_PRESS] = [0x0c00, 0x0155];
/** Asking what a key writes must not change what the user writes. */
const KEEP_STATE = 4;
/** Arrows have another mark than the other keys that came later. */
const ARROWS = new Set([0x48, 0x4b, 0x4d, 0x50]);

/** Signs of keys that only mark the next letter, with the mark. */
const MARKS: Record<string, string> = {
  "`": "\u0300",
  "´": "\u0301",
  "^": "\u0302",
  "~": "\u0303",
  "¯": "\u0304",
  "˘": "\u0306",
  "˙": "\u0307",
  "¨": "\u0308",
  "°": "\u030A",
  "˝": "\u030B",
  ˇ: "\u030C",
  "¸": "\u0327",
  "˛": "\u0328",
};

/** What keyboards and mice send, whatever program is in front. It comes as a copy, so nobody's typing waits for it. */
export class RawDevices {
  readonly #window: number;
  readonly #hear: (event: RawInput) => void;
  readonly #input = Buffer.alloc(256);
  readonly #state = new Uint8Array(256);
  #locks = { [CAPS_LOCK]: false, [NUM_LOCK]: false };
  /** Keys that change others, by their places. The system's own word comes late for somebody who types quickly. */
  readonly #held = new Set<number>();
  #mark = "";
  #hasMoves = false;

  constructor(window: number, hear: (event: RawInput) => void) {
    this.#window = window;
    this.#hear = hear;
  }

  hear(what: "nothing" | "presses" | "all"): boolean {
    this.#hasMoves = what === "all";
    for (const lock of [CAPS_LOCK, NUM_LOCK] as const) this.#locks[lock] = (lockState(lock) & 1) === 1;
    const [flags, window] = what !== "nothing" ? [ALWAYS, this.#window] : [NO_MORE, 0];
    const devices = [MOUSE, KEYBOARD].map((usage) => ({ page: DESKTOP_DEVICES, usage, flags, window }));
    return register(devices, devices.length, koffi.sizeof("MorvaneDevice")) as boolean;
  }

  take(handle: number): void {
    const input = this.#input;
    const size = [input.length];
    if ((read(handle, WHOLE_INPUT, input, size, HEAD) as number) <= HEAD) return;
    const isOfKeyboard = input.readUInt32LE(0) === IS_KEYBOARD;
    const told = {
      isMarked: input.readUInt32LE(HEAD + (isOfKeyboard ? 12 : 20)) === MARK,
      time: messageTime() >>> 0,
    };
    if (!isOfKeyboard) {
      const buttons = input.readUInt16LE(HEAD + 4);
      const kind = buttons & ANY_WHEEL ? "wheel" : buttons & ANY_PRESS ? "click" : "move";
      if (kind !== "move" || this.#hasMoves) this.#hear({ ...told, kind });
      return;
    }
    const [place, flags, key] = [0, 2, 6].map((at) => input.readUInt16LE(HEAD + at)) as [number, number, number];
    if (key === NO_KEY) return;
    if (key === PLAIN_LETTER) {
      const text = String.fromCharCode(place);
      return this.#hear(flags & IS_UP ? { ...told, kind: "up", code: 0 } : { ...told, kind: "down", code: 0, text });
    }
    const code = flags & IS_ADDED ? place | (ARROWS.has(place) ? 0xe000 : 0x0e00) : place;
    if (flags & IS_UP) this.#held.delete(code);
    else if (changing[code]) this.#held.add(code);
    if (flags & IS_UP) return this.#hear({ ...told, kind: "up", code });
    if (key === CAPS_LOCK || key === NUM_LOCK) this.#locks[key] = !this.#locks[key];
    const text = this.#textOf(key, place);
    this.#hear({ ...told, kind: "down", code, ...(text !== undefined && { text }) });
  }

  /** What the key writes with the keyboard that the program in front has. */
  #textOf(key: number, place: number): string | undefined {
    const state = this.#state;
    for (const key of [SHIFT, CONTROL, ALT]) state[key] = 0;
    for (const code of this.#held) for (const key of changing[code] ?? []) state[key] = 0x80;
    for (const lock of [CAPS_LOCK, NUM_LOCK] as const) state[lock] = this.#locks[lock] ? 1 : 0;
    const letters = new Uint16Array(8);
    const keyboard = keyboardOf(threadOf(frontWindow(), null)) as number;
    const many = lettersOfKey(key, place, state, letters, letters.length, KEEP_STATE, keyboard) as number;
    const written = lettersOf(letters, Math.abs(many));
    if (many < 0) {
      this.#mark = MARKS[written] ?? "";
      return "";
    }
    if (!written || written < " ") return undefined;
    const marked = written === " " ? "" : (written + this.#mark).normalize("NFC");
    this.#mark = "";
    return marked || written;
  }
}
