import { shortcutOrNone } from "../shortcut-binding.ts";
import { captureLine, portableMemorySnapshot } from "../memory/snapshot.ts";
import { anything, flag, list, oneOf, optional, plainRecord, record, text, wordOf } from "../readers.ts";
import { group, mainWindow, request as anyRequest, subscription } from "./kinds.ts";

/** The window may be asked for by another one, or a frame in it. Neither hears more than this. */
const stranger = "portable-memory: untrusted sender";
const request: typeof anyRequest = (call) => anyRequest({ ...call, stranger });

const owner = text(200);
const from = mainWindow;
const snapshot = { answers: portableMemorySnapshot, from };
const hotkeyIntent = oneOf("pause", "explicit");
const exclusionType = oneOf("process", "title");

const exclusionsView = record({
  processes: list(text(1000)),
  titleTerms: list(text(1000)),
  forcedProcesses: list(text(1000)),
  forcedTitleTerms: list(text(1000)),
  processesEnabled: flag,
  titleTermsEnabled: flag,
});

/** What the user does on this computer, as far as they let it be written down. `owner` is whom the page takes for them. */
export const memoryCalls = group("portableMemory", {
  getSnapshot: request(snapshot),
  onSnapshot: subscription({ gives: portableMemorySnapshot, to: mainWindow }),
  setEnabled: request({ accepts: [flag, optional(owner)], ...snapshot }),
  setPrivacy: request({ accepts: flag, ...snapshot }),
  setCapture: request({ accepts: [captureLine, flag, owner], ...snapshot }),
  resumeForAccount: request({ accepts: anything, ...snapshot }),
  shutdownForLogout: request({ from }),
  getTodayTail: request({ accepts: anything, answers: list(plainRecord, 100), from }),
  getExclusions: request({ accepts: owner, answers: exclusionsView, from }),
  changeExclusion: request({
    accepts: [exclusionType, oneOf("add", "remove"), text(1000), owner],
    answers: exclusionsView,
    from,
  }),
  setExclusionsEnabled: request({ accepts: [anything, owner], answers: exclusionsView, from }),
  setExclusionGroupEnabled: request({ accepts: [anything, anything, owner], answers: exclusionsView, from }),
  getHotkeys: request({ answers: record({ pause: shortcutOrNone, explicit: shortcutOrNone }), from }),
  setHotkeyBinding: request({
    accepts: [hotkeyIntent, anything],
    answers: record({
      success: flag,
      binding: shortcutOrNone,
      error: optional(wordOf("invalid", "missing-modifier", "conflict")),
    }),
    from,
  }),
});
