import { readFileSync } from "node:fs";
import type { ShortcutBinding } from "#shared/shortcut-binding.ts";
import { writeJsonAtomic } from "../../files/atomic-file.ts";
import {
  checkHotkey,
  effectiveHotkeyBindings,
  effectiveHotkeyPlan,
  type HotkeyIntent,
  type HotkeyPlan,
  readStoredHotkeys,
  type StoredHotkeys,
} from "../hotkeys.ts";

export type KeyChange = {
  success: boolean;
  binding: ShortcutBinding | null;
  error?: "invalid" | "missing-modifier" | "conflict";
};

/** The keys that pause the memory and keep something on purpose. They belong to this computer, not to an account. */
export class MemoryKeys {
  readonly #file: string;
  readonly #platform: NodeJS.Platform;
  #stored: StoredHotkeys;

  constructor(file: string, platform: NodeJS.Platform) {
    this.#file = file;
    this.#platform = platform;
    this.#stored = this.#read();
  }

  get bindings() {
    return effectiveHotkeyBindings(this.#platform, this.#stored);
  }

  get plan(): HotkeyPlan {
    return effectiveHotkeyPlan(this.#platform, this.#stored);
  }

  async set(intent: HotkeyIntent, value: unknown): Promise<KeyChange> {
    const { binding, error } = checkHotkey(this.#platform, this.#stored, intent, value);
    if (error) return { success: false, binding: null, error };
    const { [intent]: _, ...others } = this.#stored;
    const next: StoredHotkeys = binding ? { ...others, [intent]: binding } : others;
    try {
      await writeJsonAtomic(this.#file, next);
    } catch {
      return { success: false, binding: null, error: "invalid" };
    }
    this.#stored = next;
    return { success: true, binding: this.bindings[intent] };
  }

  #read(): StoredHotkeys {
    try {
      return readStoredHotkeys(JSON.parse(readFileSync(this.#file, "utf8")));
    } catch {
      return {};
    }
  }
}
