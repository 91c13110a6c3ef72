import { desktopUpdateSnapshot, pendingRendererUpdate, updatesSnapshot } from "../desktop-update.ts";
import { flag, optional, record, text } from "../readers.ts";
import { everyWindow, group, mainAndViewers, mainWindow, oneWay, request, subscription } from "./kinds.ts";

/** Updates of the application and of its pages. What acts answers how things stand after it. */
export const updateCalls = group("", {
  getDesktopUpdateSnapshot: request({ answers: updatesSnapshot, from: mainAndViewers }),
  onDesktopUpdateChanged: subscription({ gives: updatesSnapshot, to: mainAndViewers }),
  checkForAppUpdate: request({ answers: desktopUpdateSnapshot, from: mainWindow }),
  downloadAppUpdate: request({ answers: desktopUpdateSnapshot, from: mainWindow }),
  /** With the page's language, and true when running transfers may be interrupted. */
  installAppUpdate: request({
    accepts: [optional(text(35)), optional(flag)],
    answers: desktopUpdateSnapshot,
    from: mainWindow,
  }),
  installAppUpdateOnQuit: request({ answers: desktopUpdateSnapshot, from: mainWindow }),

  getRendererInfo: request({ answers: record({ current: text(64), shell: text(64) }), from: everyWindow }),
  /** The page has drawn itself. Without this word a new version of the pages is taken back. */
  reportStarted: oneWay({ from: mainWindow }),
  getPendingRendererUpdate: request({ answers: pendingRendererUpdate, from: mainAndViewers }),
  onPendingRendererUpdateChanged: subscription({ gives: pendingRendererUpdate, to: mainAndViewers }),
});
