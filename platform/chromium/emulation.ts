import type { Size } from "../shell.ts";
import type { PageCommand } from "./page-command.ts";

/** What a page is made to see of its window and of the system. */
export class Emulation {
  readonly #command: PageCommand;

  constructor(command: PageCommand) {
    this.#command = command;
  }

  /** A window that isn't shown yet is a minimised one, whose page works at its full size as if somebody looked. */
  async seemVisible({ width, height }: Size): Promise<void> {
    await Promise.all([
      this.#command("Emulation.setFocusEmulationEnabled", { enabled: true }),
      this.#command("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 0, mobile: false }),
    ]);
  }

  async beAsItIs(): Promise<void> {
    await Promise.all([
      this.#command("Emulation.setFocusEmulationEnabled", { enabled: false }),
      this.#command("Emulation.clearDeviceMetricsOverride"),
    ]);
  }

  /** The colour behind a page that has none of its own; only hexadecimal colours are understood. */
  async paint(background: string): Promise<void> {
    const color = colorOf(background);
    if (color) await this.#command("Emulation.setDefaultBackgroundColorOverride", { color });
  }

  async follow(theme: "dark" | "light" | "system"): Promise<void> {
    const features = theme === "system" ? [] : [{ name: "prefers-color-scheme", value: theme }];
    await this.#command("Emulation.setEmulatedMedia", { features });
  }
}

function colorOf(css: string): { r: number; g: number; b: number; a: number } | undefined {
  const [, r, g, b, a = "ff"] = /^#(..)(..)(..)(..)?$/.exec(css) ?? [];
  if (r === undefined || g === undefined || b === undefined) return undefined;
  const part = (hex: string) => Number.parseInt(hex, 16);
  return { r: part(r), g: part(g), b: part(b), a: part(a) / 255 };
}
