import { setTimeout as pause } from "node:timers/promises";
import { keyCode } from "../desktop/key-codes.ts";
import type { Input, MouseButton } from "../desktop/desktop.ts";
import type { Point } from "../shell.ts";
import { atLayout, inLayout, keyboardState, keysOf, type KeySymbols, letterOf, symbolOf } from "./keyboard.ts";
import { X_KEY_OFFSET } from "./shortcuts.ts";
import type { XServer } from "./x-server.ts";

const [KEY_DOWN, KEY_UP, BUTTON_DOWN, BUTTON_UP, MOVE] = [2, 3, 4, 5, 6];
const buttons: Record<MouseButton, number> = { left: 1, middle: 2, right: 3 };
const WHEEL = { up: 4, down: 5, left: 6, right: 7 };
const wordSigns: Record<number, string> = { 0xff0d: "\n", 0xff09: "\t" };
const [FIRST_KEYPAD, LAST_KEYPAD] = [0xff80, 0xffbd];
/** Programs need a moment to learn of new keys, and would type the old letter before. */
const KEYS_LEARNT = 200;

/** Keys that the first keyboards didn't have, by their numbers here. */
const LATER_KEYS: Record<string, number> = {
  Home: 102,
  ArrowUp: 103,
  PageUp: 104,
  ArrowLeft: 105,
  ArrowRight: 106,
  End: 107,
  ArrowDown: 108,
  PageDown: 109,
  Insert: 110,
  Delete: 111,
  Meta: 125,
};

/** Where a key lies; letters lie elsewhere on many keyboards. */
function codeOf(name: string): number {
  const code = keyCode(name) ?? LATER_KEYS[name];
  if (code === undefined) throw new Error(`there is no key "${name}"`);
  return code + X_KEY_OFFSET;
}

/** Hears of each thing that is sent, and ends the work by an error when something else came between. */
export type InputGuard = { sends(kind: number, detail: number): void; check(): void };

/** Moves the mouse and types, as the user would. */
export async function xInput(server: XServer, guard?: InputGuard): Promise<Input> {
  const test = await server.extension("xtest");
  const send = (kind: number, detail: number, { x, y }: Point = { x: 0, y: 0 }) => {
    guard?.sends(kind, detail);
    test["FakeInput"]?.(kind, detail, 0, server.root, x, y);
  };
  const sent = () => server.ask("GetInputFocus");
  const moveTo = async (at: Point) => {
    guard?.check();
    send(MOVE, 0, at);
    await sent();
    await pause(30);
  };
  const tap = (key: number, shift?: number) => {
    if (shift) send(KEY_DOWN, shift);
    send(KEY_DOWN, key);
    send(KEY_UP, key);
    if (shift) send(KEY_UP, shift);
  };

  /** Whoever comes between doesn't find them held. */
  const holding = async (names: readonly string[], work: () => Promise<void> | void) => {
    const keys = names.map(codeOf);
    for (const key of keys) send(KEY_DOWN, key);
    try {
      await work();
    } finally {
      for (const key of keys.toReversed()) send(KEY_UP, key);
      await sent();
    }
  };

  const { least } = server.keycodes;
  /** Letters that no key has get unused ones as long as the work lasts. */
  const withLent = async (lent: ReadonlyMap<string, number>, work: () => Promise<void>) => {
    if (!lent.size) return work();
    const write = (key: number, symbol: number) =>
      server.ask("ChangeKeyboardMapping", key, 2, [symbol, symbol]).catch(() => {});
    await Promise.all([...lent].map(([letter, key]) => write(key, symbolOf(letter))));
    await pause(KEYS_LEARNT);
    try {
      await work();
    } finally {
      await pause(KEYS_LEARNT);
      await Promise.all([...lent.values()].map((key) => write(key, 0)));
    }
  };

  return {
    async click(at, button, count, held = [], before) {
      await moveTo(at);
      for (let press = 0; press < count; press++) {
        await before?.();
        guard?.check();
        await holding(held, () => {
          send(BUTTON_DOWN, buttons[button]);
          send(BUTTON_UP, buttons[button]);
        });
      }
    },
    async drag(from, to, held = [], before) {
      await moveTo(from);
      await before?.();
      await holding(held, async () => {
        send(BUTTON_DOWN, buttons.left);
        try {
          // What is dragged has to see that it moves.
          for (const part of [0.25, 0.5, 0.75, 1]) {
            await moveTo({
              x: Math.round(from.x + (to.x - from.x) * part),
              y: Math.round(from.y + (to.y - from.y) * part),
            });
          }
        } finally {
          // Nor the button.
          send(BUTTON_UP, buttons.left);
        }
      });
    },
    async wheel(at, { x, y }) {
      await moveTo(at);
      const turn = (steps: number, button: number) => {
        for (let step = 0; step < Math.abs(steps); step++) {
          send(BUTTON_DOWN, button);
          send(BUTTON_UP, button);
        }
      };
      turn(y, y > 0 ? WHEEL.down : WHEEL.up);
      turn(x, x > 0 ? WHEEL.right : WHEEL.left);
      await sent();
    },
    async press(names) {
      const boards = await boardsOf(server);
      const signs = names.map((name) => (Array.from(name).length === 1 ? name.toLowerCase() : ""));
      const isPlain = ({ letters }: Board) => signs.some((sign) => letters.get(sign)?.isUpper === false);
      const { layout, letters } = boards.find(isPlain) ?? boards[0]!;
      const shift = names.includes("Shift") ? [] : [codeOf("Shift")];
      const keys = names.flatMap((name, at) => {
        const own = letters.get(signs[at]!);
        // The key that writes it, wherever it lies. Digits have their place also where that takes the shift key.
        if (own && !own.isUpper) return least + own.at;
        if (own && !/\d/.test(name)) return [...shift, least + own.at];
        return codeOf(name);
      });
      guard?.check();
      await atLayout(server, layout, {}, async () => {
        for (const key of keys) send(KEY_DOWN, key);
        for (const key of keys.toReversed()) send(KEY_UP, key);
        await sent();
      });
    },
    async type(text, before) {
      const boards = await boardsOf(server);
      const written = Array.from(text.replace(/\r\n?/g, "\n"));
      const known = boards.map(({ letters }) => written.filter((letter) => letters.has(letter)).length);
      const { layout, letters, unused } = boards[known.indexOf(Math.max(...known))]!;
      await atLayout(server, layout, { withoutCapsLock: true }, async () => {
        for (let rest = written; rest.length;) {
          const { many, lent } = lendKeys(rest, letters, unused);
          if (!many) throw new Error("no key is free for further letters");
          await withLent(lent, async () => {
            for (const letter of rest.slice(0, many)) {
              await before?.(letter);
              guard?.check();
              const own = letters.get(letter);
              tap(own ? least + own.at : lent.get(letter)!, own?.isUpper ? codeOf("Shift") : undefined);
              await sent();
              await pause(10);
            }
          });
          rest = rest.slice(many);
        }
      });
    },
  };
}

type Letters = ReadonlyMap<string, { at: number; isUpper: boolean }>;
/** One of the user's layouts, and the keys that none of them uses. */
type Board = { layout: number; letters: Letters; unused: readonly number[] };

/** The layout of now comes first. */
async function boardsOf(server: XServer): Promise<Board[]> {
  const [keys, { group }] = await Promise.all([keysOf(server), keyboardState(server)]);
  const unused = keys.flatMap((key, at) => (key.flat().some(Boolean) ? [] : [server.keycodes.least + at]));
  const others = Array.from({ length: Math.max(...keys.map((key) => key.length)) }, (_, layout) => layout);
  return [...new Set([group, ...others])].map((layout) => ({ layout, letters: lettersOf(keys, layout), unused }));
}

/** What the keys write in one layout by themselves and with the shift key. */
function lettersOf(keys: readonly KeySymbols[], layout: number): Letters {
  const letters = new Map<string, { at: number; isUpper: boolean }>();
  for (const isUpper of [false, true])
    for (const [at, key] of keys.entries()) {
      const symbol = inLayout(key, layout)[isUpper ? 1 : 0] ?? 0;
      // What these write depends on their lock.
      const isKeypad = symbol >= FIRST_KEYPAD && symbol <= LAST_KEYPAD;
      const letter = wordSigns[symbol] ?? (isKeypad ? undefined : letterOf(symbol));
      if (letter !== undefined && !letters.has(letter)) letters.set(letter, { at, isUpper });
    }
  return letters;
}

/** How many of the letters can be typed at once, and the unused keys for those that no key has. */
function lendKeys(wanted: readonly string[], letters: Letters, unused: readonly number[]) {
  const lent = new Map<string, number>();
  const end = wanted.findIndex((letter) => {
    if (letters.has(letter) || lent.has(letter)) return false;
    const key = unused[lent.size];
    if (key !== undefined) lent.set(letter, key);
    return key === undefined;
  });
  return { many: end < 0 ? wanted.length : end, lent };
}
