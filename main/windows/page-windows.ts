import type { Log, Shell, ShellWindow, WindowOptions } from "#platform/shell.ts";
import type { PageFacts, WindowRole } from "#shared/bridge/kinds.ts";
import type { PageClouds } from "#shared/cloud-addresses.ts";
import type { RefreshLock } from "../auth/refresh-lock.ts";
import { addressWithoutContent } from "../log/address-without-content.ts";

export type PageWindowOptions = Omit<WindowOptions, "role" | "start"> & {
  role: WindowRole;
  facts?: Partial<PageFacts>;
};

/** Opens windows with the application's pages and lets none go while its page refreshes the session's tokens. */
export class PageWindows {
  readonly #shell: Shell;
  readonly #lock: RefreshLock;
  readonly #clouds: PageClouds;
  readonly #log: Log;

  constructor(shell: Shell, lock: RefreshLock, clouds: PageClouds, log: Log) {
    this.#shell = shell;
    this.#lock = lock;
    this.#clouds = clouds;
    this.#log = log;
  }

  open({ role, facts, ...options }: PageWindowOptions): ShellWindow {
    const start: PageFacts = {
      role,
      platform: this.#shell.platform,
      nativeWindowControls: false,
      onboardingShadow: false,
      clouds: this.#clouds,
      ...facts,
    };
    const window = this.#shell.open({ ...options, role, start });
    window.on("close", (close) => {
      const safe = this.#lock.waitForSafeClose(window.page);
      if (!safe) return;
      close.refuse();
      window.hide();
      void safe.then(() => closeHidden(window));
    });
    window.on("load-failed", ({ address, error }) =>
      this.#log("error", `[${role}-window] a page didn't load: ${error}`, addressWithoutContent(address)),
    );
    return window;
  }

  /** Takes the window away at once; it ends without asking its page as soon as nothing can be lost. */
  destroySafely(window: ShellWindow): void {
    const safe = this.#lock.waitForSafeClose(window.page);
    if (safe) {
      window.hide();
      void safe.then(() => window.destroy());
    } else window.destroy();
  }
}

async function closeHidden(window: ShellWindow): Promise<void> {
  if (!(await window.close()) && !window.closed) window.show();
}
