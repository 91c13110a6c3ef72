import { displayOf } from "#platform/displays.ts";
import type { ShellWindow } from "#platform/shell.ts";
import { permissionGuideCalls } from "#shared/bridge/permission-guide-calls.ts";
import type { MemoryPermissions, MemoryRight } from "#shared/memory/snapshot.ts";
import type { Host } from "../../host.ts";

const PAGE = "/permission-guide.html";
const SIZE = { width: 320, height: 116 };
const MARGIN = 24;
const LOOK_EVERY = 1000;

type Around = Pick<Host, "serve" | "shell" | "windows"> & {
  /** Asks the system anew; who hears of a change tells `follow`. */
  refresh: () => void;
};

type Shown = { right: MemoryRight; window?: ShellWindow; looking?: NodeJS.Timeout };

/** Stands above the system's settings, and says what to do there until it is done. */
export class PermissionGuide {
  readonly #around: Around;
  #shown: Shown | undefined;

  constructor(around: Around) {
    this.#around = around;
    around.serve(permissionGuideCalls, {
      right: () => this.#shown?.right ?? null,
      program: () => around.shell.native.captureRights?.nameInList() ?? "",
    });
  }

  /** False where windows can't stay on top. */
  async show(right: MemoryRight, above: ShellWindow): Promise<boolean> {
    this.close();
    const { windows, shell, refresh } = this.#around;
    const shown: Shown = { right };
    this.#shown = shown;
    const window = await windows.openOnTop(above, "permission-guide", PAGE, SIZE).catch(() => undefined);
    if (!window) return false;
    if (this.#shown !== shown) {
      window.destroy();
      return false;
    }
    // The system opens its settings in the middle.
    const { workArea } = displayOf(shell.displays, above.state.normalBounds);
    const x = workArea.x + workArea.width - SIZE.width - MARGIN;
    window.setBounds({ x, y: Math.round(workArea.y + (workArea.height - SIZE.height) / 2) });
    shown.window = window;
    shown.looking = setInterval(refresh, LOOK_EVERY).unref();
    window.on("closed", () => clearInterval(shown.looking));
    return true;
  }

  follow(permissions: MemoryPermissions): void {
    if (this.#shown && permissions[this.#shown.right] === "granted") this.close();
  }

  close(): void {
    const { window } = this.#shown ?? {};
    this.#shown = undefined;
    if (window && !window.closed) window.destroy();
  }
}
