import { keyCode } from "../desktop/key-codes.ts";
import type { Shortcuts } from "../services.ts";
import type { Log } from "../shell.ts";
import { XServer } from "./x-server.ts";

/** The server numbers keys from here on; eight had another use once. */
export const X_KEY_OFFSET = 8;
const modifiers: Record<string, number> = { Shift: 1, Control: 4, CommandOrControl: 4, Alt: 8, Super: 64 };
const ALL_MODIFIERS = 1 | 4 | 8 | 64;
/** Caps lock and number lock count as held keys: without a claim for each way they can stand, nothing is heard. */
const LOCKS = [0, 2, 16, 2 | 16];
const ASYNCHRONOUS = 1;

/** Keys that the application hears whatever program is in front. */
export class XShortcuts implements Shortcuts {
  readonly #log: Log;
  readonly #pressed = new Map<string, () => void>();
  #server: Promise<XServer> | undefined;

  constructor(log: Log) {
    this.#log = log;
  }

  async register(accelerator: string, onPressed: () => void): ReturnType<Shortcuts["register"]> {
    const key = keyOf(accelerator);
    if (!key) return undefined;
    const name = `${key.code} ${key.held}`;
    if (this.#pressed.has(name)) return undefined;
    const server = await this.#connected().catch((error: unknown) => {
      this.#log("warning", "[shortcuts] keys can't be heard here", error);
    });
    if (!server) return undefined;
    const release = () => {
      for (const lock of LOCKS) server.ask("UngrabKey", server.root, key.code, key.held | lock).catch(() => {});
    };
    const claim = (lock: number) =>
      server.ask("GrabKey", server.root, 0, key.held | lock, key.code, ASYNCHRONOUS, ASYNCHRONOUS);
    const claimed = await Promise.allSettled(LOCKS.map(claim));
    if (claimed.some(({ status }) => status === "rejected")) {
      // Another program has it.
      release();
      return undefined;
    }
    this.#pressed.set(name, onPressed);
    return () => {
      this.#pressed.delete(name);
      release();
    };
  }

  #connected(): Promise<XServer> {
    this.#server ??= XServer.connect().then((server) => {
      server.on(({ name, keycode, buttons }) => {
        if (name === "KeyPress") this.#pressed.get(`${keycode as number} ${(buttons as number) & ALL_MODIFIERS}`)?.();
      });
      server.life.add(() => {
        this.#server = undefined;
        this.#pressed.clear();
      });
      return server;
    });
    // The next one tries again.
    this.#server.catch(() => (this.#server = undefined));
    return this.#server;
  }
}

function keyOf(accelerator: string): { code: number; held: number } | undefined {
  const parts = accelerator.split("+");
  const code = keyCode(parts.pop() ?? "");
  const held = parts.map((part) => modifiers[part]);
  if (code === undefined || held.includes(undefined)) return undefined;
  return { code: code + X_KEY_OFFSET, held: held.reduce<number>((all, one) => all | (one ?? 0), 0) };
}
