import { setTimeout as pause } from "node:timers/promises";
import { keyCode } from "../desktop/key-codes.ts";
import type { Input, MouseButton } from "../desktop/desktop.ts";
import type { Point } from "../shell.ts";
import { X_KEY_OFFSET } from "./shortcuts.ts";
import type { XServer } from "./x-server.ts";

const [KEY_DOWN, KEY_UP, BUTTON_DOWN, BUTTON_UP, MOVE] = [2, 3, 4, 5, 6];
const buttons: Record<MouseButton, number> = { left: 1, middle: 2, right: 3 };
const WHEEL = { up: 4, down: 5, left: 6, right: 7 };
const SHIFT = 0xffe1;
/** Letters beyond the first 256 have their number in Unicode behind this one. */
const UNICODE = 0x1000000;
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

  const { least, most } = server.keycodes;
  const keyboard = () => server.ask<number[][]>("GetKeyboardMapping", least, most - least + 1);

  return {
    async click(at, button, count) {
      await moveTo(at);
      for (let press = 0; press < count; press++) {
        send(BUTTON_DOWN, buttons[button]);
        send(BUTTON_UP, buttons[button]);
      }
      await sent();
    },
    async drag(from, to) {
      await moveTo(from);
      send(BUTTON_DOWN, buttons.left);
      // What is dragged has to see that it moves.
      for (const part of [0.25, 0.5, 0.75, 1]) {
        await moveTo({
          x: Math.round(from.x + (to.x - from.x) * part),
          y: Math.round(from.y + (to.y - from.y) * part),
        });
      }
      send(BUTTON_UP, buttons.left);
      await sent();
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
      const keys = names.map((name) => {
        const code = keyCode(name) ?? LATER_KEYS[name];
        if (code === undefined) throw new Error(`there is no key "${name}"`);
        return code + X_KEY_OFFSET;
      });
      guard?.check();
      for (const key of keys) send(KEY_DOWN, key);
      for (const key of keys.toReversed()) send(KEY_UP, key);
      await sent();
    },
    async type(text) {
      const map = await keyboard();
      const wide = map[0]?.length ?? 1;
      const shift = least + map.findIndex((key) => key[0] === SHIFT);
      const unused = map.flatMap((key, at) => (key.every((letter) => !letter) ? [least + at] : []));
      let rest = Array.from(text);
      while (rest.length) {
        const { keys, lent } = keysFor(rest, map, unused, least);
        for (const [letter, key] of lent) {
          server.ask("ChangeKeyboardMapping", key, wide, Array(wide).fill(letter)).catch(() => {});
        }
        await sent();
        if (lent.size) await pause(KEYS_LEARNT);
        for (const { key, isUpper } of keys) {
          guard?.check();
          tap(key, isUpper ? shift : undefined);
          await sent();
          await pause(10);
        }
        if (lent.size) await pause(KEYS_LEARNT);
        for (const key of lent.values()) {
          server.ask("ChangeKeyboardMapping", key, wide, Array(wide).fill(0)).catch(() => {});
        }
        await sent();
        rest = rest.slice(Math.max(1, keys.length));
      }
    },
  };
}

type Key = { key: number; isUpper: boolean };

/** The keys of as many letters as can be typed at once. Letters that no key has get unused ones for a while. */
function keysFor(letters: readonly string[], map: number[][], unused: readonly number[], least: number) {
  const lent = new Map<number, number>();
  const keys: Key[] = [];
  for (const letter of letters) {
    const code = letter === "\n" ? 0xff0d : letter === "\t" ? 0xff09 : (letter.codePointAt(0) ?? 0);
    const symbol = code < 256 || (code >= 0xff00 && code < 0xff20) ? code : UNICODE + code;
    const plain = map.findIndex((key) => key[0] === symbol);
    const upper = map.findIndex((key) => key[1] === symbol);
    if (plain >= 0) keys.push({ key: least + plain, isUpper: false });
    else if (upper >= 0) keys.push({ key: least + upper, isUpper: true });
    else {
      const key = lent.get(symbol) ?? unused[lent.size];
      if (key === undefined) break;
      lent.set(symbol, key);
      keys.push({ key, isUpper: false });
    }
  }
  return { keys, lent };
}
