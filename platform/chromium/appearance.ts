import { flag, record } from "#shared/readers.ts";
import type { Appearance, Log } from "../shell.ts";
import { type JsonStateFile, jsonStateFile } from "../state-file.ts";

const readAppearance = record({ dark: flag, highContrast: flag, reducedTransparency: flag });
const light: Appearance = { dark: false, highContrast: false, reducedTransparency: false };

/**
 * How the system looks. Only a page can tell, so the last answer is kept for the colour of the next start's first
 * window.
 */
export class SystemAppearance {
  theme: "dark" | "light" | "system" = "system";
  readonly #file: JsonStateFile<Appearance>;
  #system: Appearance;

  constructor(path: string, log: Log) {
    this.#file = jsonStateFile(path, readAppearance, log);
    this.#system = this.#file.read() ?? light;
  }

  get now(): Appearance {
    return this.theme === "system" ? this.#system : { ...this.#system, dark: this.theme === "dark" };
  }

  /** Answers whether anything changed. A page under a chosen theme sees that theme and not the system's. */
  reported({ dark, highContrast, reducedTransparency }: Appearance): boolean {
    const next = { dark: this.theme === "system" ? dark : this.#system.dark, highContrast, reducedTransparency };
    if (JSON.stringify(next) === JSON.stringify(this.#system)) return false;
    this.#system = next;
    try {
      this.#file.write(next);
    } catch {
      // Then the next start begins light.
    }
    return true;
  }
}
