import { join } from "node:path";
import type { Shortcuts } from "#platform/services.ts";
import type { Log, Off } from "#platform/shell.ts";
import { type JsonStateFile, jsonStateFile } from "#platform/state-file.ts";
import { shortcutCalls } from "#shared/bridge/shortcut-calls.ts";
import { InTurn } from "#shared/in-turn.ts";
import { type ReadBy, record } from "#shared/readers.ts";
import {
  MODIFIERS,
  sameBinding,
  type ShortcutBinding,
  shortcutOrNone,
  TOGGLE_WINDOW_BINDING,
} from "#shared/shortcut-binding.ts";
import type { Feature } from "../host.ts";

/** What the application once came with. */
const OLDER_DEFAULT: ShortcutBinding = { code: "Space", primary: true, shift: true };

const parts = { primary: "CommandOrControl", control: "Control", alt: "Alt", shift: "Shift" };
const keys: Record<string, string> = { Space: "Space", Comma: ",", F11: "F11" };

/** The system's name for a combination; null for one that can't work everywhere. */
export function toAccelerator(binding: ShortcutBinding): string | null {
  const modifiers = MODIFIERS.filter((flag) => binding[flag]).map((flag) => parts[flag]);
  const key = Object.hasOwn(keys, binding.code)
    ? keys[binding.code]
    : /^(?:Key([A-Z])|Digit(\d))$/.exec(binding.code)?.slice(1).find(Boolean);
  return modifiers.length > 0 && key ? [...modifiers, key].join("+") : null;
}

const storedBinding = record({ binding: shortcutOrNone });
type Stored = ReadBy<typeof storedBinding>;
type BindingFile = Pick<JsonStateFile<Stored>, "read" | "write">;
type Replaced = {
  success: boolean;
  binding: ShortcutBinding | null;
  error?: "invalid" | "occupied" | "persist-failed";
};

/** Keeps one combination registered. The one before works until the next is both registered and stored. */
export class GlobalShortcut {
  readonly #shortcuts: Shortcuts;
  readonly #file: BindingFile;
  readonly #onPressed: () => void;
  readonly #inTurn = new InTurn();
  #active: ShortcutBinding | null = null;
  #release: Off | undefined;
  #isOver = false;

  constructor(shortcuts: Shortcuts, file: BindingFile, onPressed: () => void) {
    this.#shortcuts = shortcuts;
    this.#file = file;
    this.#onPressed = onPressed;
  }

  start(): Promise<unknown> {
    return this.#inTurn.run("", async () => {
      // Nothing usable stored means the default; a stored null was the user's own wish.
      const { binding } = this.#file.read() ?? { binding: TOGGLE_WINDOW_BINDING };
      return this.#replaceBinding(sameBinding(binding, OLDER_DEFAULT) ? TOGGLE_WINDOW_BINDING : binding);
    });
  }

  /** Answers once what was asked before has been done. */
  active(): Promise<ShortcutBinding | null> {
    return this.#inTurn.run("", async () => this.#active);
  }

  replace(value: unknown): Promise<Replaced> {
    return this.#inTurn.run("", async () => {
      const binding = shortcutOrNone(value);
      return binding === undefined ? this.#refused("invalid") : this.#replaceBinding(binding);
    });
  }

  end(): void {
    this.#isOver = true;
    this.#release?.();
    this.#release = undefined;
  }

  async #replaceBinding(binding: ShortcutBinding | null): Promise<Replaced> {
    if (sameBinding(binding, this.#active)) return { success: true, binding: this.#active };
    const accelerator = binding && toAccelerator(binding);
    if (binding && !accelerator) return this.#refused("invalid");
    const release = accelerator ? await this.#shortcuts.register(accelerator, this.#onPressed) : undefined;
    if (accelerator && !release) return this.#refused("occupied");
    try {
      // What stands there needs no room: a full disk mustn't take the chosen keys away at the next start.
      const stored = this.#file.read();
      if (!stored || !sameBinding(stored.binding, binding)) this.#file.write({ binding });
    } catch {
      release?.();
      return this.#refused("persist-failed");
    }
    this.#release?.();
    this.#release = release;
    this.#active = binding;
    if (this.#isOver) this.end();
    return { success: true, binding };
  }

  #refused(error: NonNullable<Replaced["error"]>): Replaced {
    return { success: false, binding: this.#active, error };
  }
}

/** Keeps a copy of what it replaces, for a start that finds the file damaged. */
function bindingFile(path: string, log: Log): BindingFile {
  const file = jsonStateFile(path, storedBinding, log);
  const copy = jsonStateFile(`${path}.bak`, storedBinding, log);
  return {
    read: () => file.read() ?? copy.read(),
    write(stored) {
      const before = file.read();
      if (before) copy.write(before);
      file.write(stored);
    },
  };
}

export const globalShortcut: Feature = ({ serve, shell, main, folder, quit, log }) => {
  const { shortcuts, notifications } = shell.native;
  const toggle = async () => {
    // A window that only seems to be in front would be hidden from somebody who wants to see it.
    await notifications?.refreshFocus();
    main.toggle();
  };
  const file = bindingFile(join(folder, "global-shortcut.json"), log);
  const shortcut = shortcuts && new GlobalShortcut(shortcuts, file, () => void toggle());
  serve(shortcutCalls, {
    isGlobalShortcutSupported: () => shortcut !== undefined,
    getGlobalShortcut: () => shortcut?.active() ?? null,
    setGlobalShortcut: (value) => shortcut?.replace(value) ?? { success: false, binding: null, error: "occupied" },
  });
  if (!shortcut) return;
  void shortcut.start();
  quit.addStep("others", () => shortcut.end());
};
