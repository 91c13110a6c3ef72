import { CORE_KEYBOARD, inLayout, keyboardState, keysOf, type KeySymbols, letterOf } from "./keyboard.ts";
import type { XEvent, XServer } from "./x-server.ts";

const [SHIFT, LOCK, NUM_LOCK, THIRD_LEVEL] = [1, 2, 16, 128];
const STATE_CHANGES = 1 << 2;
/** Another keyboard, or other letters on it. */
const LETTER_CHANGES = (1 << 0) | (1 << 1);
const ALL_PARTS = 0xff;
const [FIRST_KEYPAD, LAST_KEYPAD] = [0xff80, 0xffbd];

/** Keys that change others as long as they are held. */
const shifting: Record<number, number> = { 0xffe1: SHIFT, 0xffe2: SHIFT, 0xfe03: THIRD_LEVEL };

/** Keys that add a mark to the next letter. */
const marks: Record<number, string> = {
  0xfe50: "\u0300",
  0xfe51: "\u0301",
  0xfe52: "\u0302",
  0xfe53: "\u0303",
  0xfe54: "\u0304",
  0xfe55: "\u0306",
  0xfe56: "\u0307",
  0xfe57: "\u0308",
  0xfe58: "\u030A",
  0xfe59: "\u030B",
  0xfe5a: "\u030C",
  0xfe5b: "\u0327",
  0xfe5c: "\u0328",
};

/** Which letters the user's keys have now. */
export class KeyboardLayout {
  readonly #server: XServer;
  #keys: readonly KeySymbols[] = [];
  /** Locks, as the server tells. It may tell of a held key only after the next one. */
  #locked = 0;
  readonly #shifting = new Map<number, number>();
  #group = 0;
  #mark = "";
  #reading: Promise<void> | undefined;

  private constructor(server: XServer) {
    this.#server = server;
  }

  static async of(server: XServer): Promise<KeyboardLayout> {
    const layout = new KeyboardLayout(server);
    const keyboard = await server.extension("xkb");
    const changes = STATE_CHANGES | LETTER_CHANGES;
    keyboard["SelectEvents"]?.(CORE_KEYBOARD, changes, 0, changes, ALL_PARTS, ALL_PARTS);
    const { lockedMods, group } = await keyboardState(server);
    layout.#locked = lockedMods;
    layout.#group = group;
    await layout.#read();
    return layout;
  }

  /** Settles when the letters are known again after the user has changed the keyboard. */
  get changing(): Promise<void> | undefined {
    return this.#reading;
  }

  /** Answers whether the event was about the keyboard itself. */
  take(event: XEvent): boolean {
    if (event.name === "XkbStateNotify") {
      this.#locked = Number(event["lockedMods"]) | Number(event["latchedMods"]);
      this.#group = Number(event["group"]);
      return true;
    }
    if (event.name !== "XkbEvent" || !((1 << Number(event["xkbType"])) & LETTER_CHANGES)) return false;
    const reading = this.#read()
      .catch(() => {})
      .finally(() => this.#reading === reading && (this.#reading = undefined));
    this.#reading = reading;
    return true;
  }

  /** To be told of each key, before its letter is asked for. */
  move(key: number, isDown: boolean): void {
    const modifier = shifting[this.#keyAt(key)?.[0]?.[0] ?? 0];
    if (modifier && isDown) this.#shifting.set(key, modifier);
    else this.#shifting.delete(key);
  }

  /** What a key writes as the keyboard stands now; undefined for one that writes nothing. */
  letter(key: number): string | undefined {
    const symbols = this.#keyAt(key);
    if (!symbols) return undefined;
    const symbol = this.#symbol(inLayout(symbols, this.#group));
    const mark = marks[symbol];
    if (mark) {
      this.#mark = mark;
      return undefined;
    }
    let letter = letterOf(symbol);
    if (letter === undefined) return undefined;
    // Caps lock turns round what the shift key does, with letters alone.
    if (this.#held & LOCK) {
      const turned = this.#held & SHIFT ? letter.toLowerCase() : letter.toUpperCase();
      // "ß" has no single great letter.
      if (turned.length === letter.length) letter = turned;
    }
    const marked = letter === " " ? this.#mark && ` ${this.#mark}`.normalize("NFKC") : letter + this.#mark;
    this.#mark = "";
    return (marked || letter).normalize("NFC");
  }

  get #held(): number {
    return [...this.#shifting.values()].reduce((all, one) => all | one, this.#locked);
  }

  #keyAt(key: number): KeySymbols | undefined {
    return this.#keys[key - this.#server.keycodes.least];
  }

  #symbol(symbols: readonly number[]): number {
    const isUpper = (this.#held & SHIFT) !== 0;
    const third = this.#held & THIRD_LEVEL ? 2 : 0;
    const second = symbols[1] ?? 0;
    const isKeypad = second >= FIRST_KEYPAD && second <= LAST_KEYPAD;
    const upper = isKeypad ? isUpper !== ((this.#held & NUM_LOCK) !== 0) : isUpper;
    return (upper && symbols[third + 1]) || (symbols[third] ?? 0);
  }

  async #read(): Promise<void> {
    this.#keys = await keysOf(this.#server);
  }
}
