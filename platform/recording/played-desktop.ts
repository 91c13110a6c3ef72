import { Listeners } from "#shared/listeners.ts";
import type { Desktop, Focus, KeyEvent, OtherWindow, Picture, WindowElement, WindowText } from "../desktop/desktop.ts";
import { keyCode } from "../desktop/key-codes.ts";

type Part = Exclude<keyof Desktop, "end">;

/** What stands in a window of the played desktop. */
export type PlayedWindow = OtherWindow & {
  shows?: Partial<WindowText>;
  elements?: readonly WindowElement[];
  picture?: Picture;
  /** Absent for a program that tells assistive ones nothing. */
  focus?: Focus;
  /** What stands in its field. */
  written?: string;
};

export type PlayedDesktop = {
  desktop: Desktop;
  /** What was done to other programs, in its order. */
  done: { what: string; value?: unknown }[];
  /** What the user does. */
  user: {
    /** Keys are pressed and let go, one after the other. */
    types(...codes: number[]): void;
    turnsWheel(): void;
    /** Holds a key, or lets go of it. */
    holds(code: number, isDown: boolean): void;
    /** Types text with the keys of an American keyboard. */
    writes(text: string): void;
    /** Goes to another field of the window in front. */
    goesTo(focus: Focus | undefined): void;
    /** Something takes every key, as a locked screen does. */
    losesKeyboard(isTaken: boolean): void;
    /** Looks at a window, which exists from then on; nothing is in front while a window closes. */
    looksAt(window: PlayedWindow | undefined): void;
    closes(window: OtherWindow): void;
    copies(copied: { text?: string; png?: Uint8Array }): void;
    /** Was last active so many milliseconds ago. */
    rests(ms: number): void;
  };
  /** The system takes the keyboard away. */
  keysFail(): void;
};

/** Other programs without any system below them, for tests of what looks at them or steers them. */
export function playDesktop({ without = [] }: { without?: readonly Part[] } = {}): PlayedDesktop {
  const done: PlayedDesktop["done"] = [];
  const act = (what: string) => async (value?: unknown) => void done.push({ what, value });
  const hearing = new Set<{ hear: (event: KeyEvent | { kind: "wheel" | "click" }) => void; failed: () => void }>();
  const fronts = new Listeners<[window: OtherWindow | undefined]>();
  const focuses = new Listeners<[focus: Focus | undefined]>();
  const taken = new Listeners<[isTaken: boolean]>();
  const copying = new Listeners();
  const accelerators = new Map<string, () => void>();
  let windows: PlayedWindow[] = [];
  let front: PlayedWindow | undefined;
  let copied: { text?: string; png?: Uint8Array } = {};
  let copies = 0;
  let rests = 0;

  const played = (window: OtherWindow) => windows.find(({ id }) => id === window.id);
  const lookAt = (window: PlayedWindow | undefined) => {
    if (window) windows = [window, ...windows.filter(({ id }) => id !== window.id)];
    front = window;
    fronts.tell(window);
    focuses.tell(window?.focus);
  };
  const copy = (next: typeof copied) => {
    copied = next;
    copies++;
    copying.tell();
  };
  const hear = (event: KeyEvent | { kind: "wheel" | "click" }) => {
    rests = 0;
    for (const listener of hearing) listener.hear(event);
  };

  const parts: Required<Omit<Desktop, "end">> = {
    keys: {
      start: (listener, failed) => {
        const one = { hear: listener, failed };
        hearing.add(one);
        return () => void hearing.delete(one);
      },
    },
    windows: {
      front: async () => front,
      onFront: (listener) => {
        let isOver = false;
        queueMicrotask(() => isOver || listener(front));
        const off = fronts.add(listener);
        return () => {
          isOver = true;
          off();
        };
      },
      onKeyboardTaken: taken.add,
      all: async () => windows,
      bringForward: async (window) => {
        const found = played(window);
        if (found) lookAt(found);
        return found !== undefined;
      },
    },
    texts: {
      onFocus: focuses.add,
      focus: async (window) => played(window)?.focus,
      written: async (window) => {
        const { id, written: text, focus } = played(window) ?? {};
        return text === undefined || focus?.secure ? undefined : { field: String(id), text };
      },
      read: async (window) => ({
        window: window.title,
        text: "",
        complete: true,
        secure: false,
        ...played(window)?.shows,
      }),
      elements: async (window, most) => {
        const all = played(window)?.elements ?? [];
        return { elements: all.slice(0, most), complete: all.length <= most };
      },
      press: async (element) => {
        done.push({ what: "press", value: element.name });
        return windows.some(({ elements }) => elements?.includes(element));
      },
    },
    pictures: { take: async (window) => (window ? played(window) : front)?.picture },
    clipboard: {
      revision: () => copies,
      onChanged: copying.add,
      text: async () => copied.text,
      png: async () => copied.png,
      write: async (text) => {
        copy({ text });
        return true;
      },
    },
    input: {
      click: async (at, button, count) => void done.push({ what: "click", value: { at, button, count } }),
      drag: async (from, to) => void done.push({ what: "drag", value: { from, to } }),
      wheel: async (at, steps) => void done.push({ what: "wheel", value: { at, steps } }),
      press: act("keys"),
      type: act("type"),
    },
    lastInput: async () => rests,
    shortcuts: {
      register: async (accelerator, onPressed) => {
        if (accelerators.has(accelerator)) return undefined;
        accelerators.set(accelerator, onPressed);
        return () => void accelerators.delete(accelerator);
      },
    },
  };
  const desktop: Desktop = {
    ...Object.fromEntries(Object.entries(parts).filter(([part]) => !without.includes(part as Part))),
    end: () => hearing.clear(),
  };
  return {
    desktop,
    done,
    user: {
      types: (...codes) => {
        for (const code of codes) for (const kind of ["down", "up"] as const) hear({ kind, code });
      },
      holds: (code, isDown) => hear({ kind: isDown ? "down" : "up", code }),
      writes: (text) => {
        for (const letter of text) {
          const code = keyCode(letter === " " ? "Space" : letter === "\n" ? "Enter" : letter) ?? 0;
          const isText = letter !== "\n";
          hear({ kind: "down", code, ...(isText && { text: letter }) });
          hear({ kind: "up", code });
        }
      },
      goesTo: (focus) => focuses.tell(focus),
      losesKeyboard: (isTaken) => taken.tell(isTaken),
      turnsWheel: () => hear({ kind: "wheel" }),
      looksAt: lookAt,
      closes: (window) => {
        windows = windows.filter(({ id }) => id !== window.id);
        if (front?.id === window.id) lookAt(undefined);
      },
      copies: copy,
      rests: (ms) => void (rests = ms),
    },
    keysFail: () => {
      for (const { failed } of hearing) failed();
      hearing.clear();
    },
  };
}
