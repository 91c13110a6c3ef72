import type { Native } from "../services.ts";
import type { Look, Platform } from "../shell.ts";

type Service = Exclude<keyof Native, "openOutside" | "reveal" | "updater">;

/** What a shell usually can on each system. */
export const manners: Record<Platform, { looks: readonly Look[]; services: readonly Service[] }> = {
  win32: {
    looks: ["background-effect", "click-through", "frameless", "title-bar-overlay", "transparent"],
    services: ["secrets", "notifications", "idle", "sleep", "keepAwake", "tray", "shortcuts", "addressHandler"],
  },
  darwin: {
    looks: ["background-effect", "click-through", "frameless", "transparent", "window-buttons"],
    services: [
      "secrets",
      "notifications",
      "idle",
      "sleep",
      "keepAwake",
      "tray",
      "shortcuts",
      "addressHandler",
      "applicationMenu",
    ],
  },
  linux: { looks: [], services: ["secrets", "notifications", "idle", "sleep", "keepAwake"] },
};

export type { Service };
