import { anything, flag, oneOf, optional, record } from "../readers.ts";
import { shortcutOrNone } from "../shortcut-binding.ts";
import { group, mainWindow, request } from "./kinds.ts";

/** The one shortcut that works everywhere in the system. It can do nothing but show and hide the window. */
export const shortcutCalls = group("shortcuts", {
  /** False where the system offers no such shortcuts. */
  isGlobalShortcutSupported: request({ answers: flag, refused: false, from: mainWindow }),
  getGlobalShortcut: request({ answers: shortcutOrNone, refused: null, from: mainWindow }),
  setGlobalShortcut: request({
    accepts: anything,
    answers: record({
      success: flag,
      /** What is in force after the call. */
      binding: shortcutOrNone,
      error: optional(oneOf("invalid", "occupied", "persist-failed")),
    }),
    from: mainWindow,
  }),
});
