import { createRequire } from "node:module";
import type { XServer } from "./x-server.ts";

type Names = Record<string, { code: number; description: string | null }>;

export const CORE_KEYBOARD = 0x100;
export const CAPS_LOCK = 2;
const GET_MAP = 8;
const SYMBOLS = 1 << 1;
/** Letters beyond the first 256 have their number in Unicode behind this one. */
const UNICODE = 0x1000000;
const KEYPAD = { first: 0xffaa, text: "*+,-./0123456789" };

let known: ReadonlyMap<number, string> | undefined;

/** Older symbols for letters have numbers of their own. */
function olderLetters(): ReadonlyMap<number, string> {
  if (known) return known;
  const names = createRequire(import.meta.url)("x11/lib/keysyms") as Names;
  const letters = Object.values(names).flatMap(({ code, description }): [number, string][] => {
    const letter = /^\(?\((.)\)/u.exec(description ?? "")?.[1];
    return letter ? [[code, letter]] : [];
  });
  return (known = new Map(letters));
}

export function letterOf(symbol: number): string | undefined {
  if ((symbol >= 0x20 && symbol < 0x7f) || (symbol >= 0xa0 && symbol < 0x100)) return String.fromCodePoint(symbol);
  if (symbol >= UNICODE && symbol < UNICODE + 0x110000) return String.fromCodePoint(symbol - UNICODE);
  const keypad = KEYPAD.text[symbol - KEYPAD.first];
  return keypad ?? olderLetters().get(symbol);
}

export function symbolOf(letter: string): number {
  const code = letter.codePointAt(0) ?? 0;
  return code < 0x100 ? code : UNICODE + code;
}

/** One row for each layout that the user has on this key: its plain symbol, that with the shift key, and further ones. */
export type KeySymbols = readonly (readonly number[])[];

/** A key without a row of its own for a layout has one of the others there. */
export const inLayout = (key: KeySymbols, layout: number): readonly number[] => key[layout % key.length] ?? [];

/**
 * The symbols of all keys, from the first key that the server has. The older request for them doesn't tell where a third
 * layout begins.
 */
export async function keysOf(server: XServer): Promise<KeySymbols[]> {
  const { majorOpcode } = await server.extension("xkb");
  const { least, most } = server.keycodes;
  const request = Buffer.alloc(28);
  request.set([Number(majorOpcode), GET_MAP, request.length / 4]);
  request.writeUInt16LE(CORE_KEYBOARD, 4);
  request.writeUInt16LE(SYMBOLS, 8);
  request.set([least, most - least + 1], 12);
  return server.askRaw(request, (answer) => {
    let at = 32;
    return Array.from({ length: most - least + 1 }, () => {
      const [layouts, width, many] = [answer[at + 4]! & 0xf, answer[at + 5]!, answer.readUInt16LE(at + 6)];
      const symbols = Array.from({ length: many }, (_, n) => answer.readUInt32LE(at + 8 + n * 4));
      at += 8 + many * 4;
      return Array.from({ length: layouts }, (_, layout) => symbols.slice(layout * width, (layout + 1) * width));
    });
  });
}

export type KeyboardState = { lockedMods: number; group: number; lockedGroup: number };

export async function keyboardState(server: XServer): Promise<KeyboardState> {
  const keyboard = await server.extension("xkb");
  return new Promise((resolve, reject) => {
    keyboard["GetState"]?.(CORE_KEYBOARD, (error: Error | null, state: KeyboardState) => {
      if (error) reject(error);
      else resolve(state);
      return true;
    });
  });
}

/** Does the work while the keyboard stands at one of the user's layouts, and then puts it as the user had it. */
export async function atLayout(
  server: XServer,
  layout: number,
  { withoutCapsLock = false }: { withoutCapsLock?: boolean },
  work: () => Promise<void>,
): Promise<void> {
  const before = await keyboardState(server);
  const caps = withoutCapsLock ? before.lockedMods & CAPS_LOCK : 0;
  if (before.group === layout && !caps) return work();
  const keyboard = await server.extension("xkb");
  const lock = (group: number, modifiers: number) =>
    keyboard["LatchLockState"]?.(CORE_KEYBOARD, caps, modifiers, true, group, 0, 0, false, 0);
  lock(layout, 0);
  try {
    await work();
  } finally {
    lock(before.lockedGroup, caps);
    await server.ask("GetInputFocus");
  }
}
