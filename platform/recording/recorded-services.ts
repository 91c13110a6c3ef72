import { Listeners } from "#shared/listeners.ts";
import type { Dialogs, Downloads, Native } from "../services.ts";
import type { Service } from "./manners.ts";

type Note = (what: string, value?: unknown) => void;

export type PlayedAnswers = {
  message: number[];
  save: (string | undefined)[];
  choose: string[][];
  folder: (string | undefined)[];
};

type Pressed = { id: string; button?: number };
type RecordedServices = {
  asDriver: { dialogs: Dialogs; downloads: Downloads; native: Native };
  notificationPressed(pressed: Pressed): void;
};

/** Dialogs get the prepared answers, then "cancelled"; everything else is written down. */
export function recordServices(note: Note, answers: PlayedAnswers, offered: readonly Service[]): RecordedServices {
  const nothing = () => {};
  const presses = new Listeners<[pressed: Pressed]>();
  const all: Required<Omit<Native, "updater">> = {
    browserProcesses: () => Promise.resolve([]),
    openOutside: async (address) => {
      note("open outside", address);
      return true;
    },
    reveal: async (path) => {
      note("reveal", path);
      return true;
    },
    // Reversible and visibly not plain text, so that a test notices what was stored unlocked.
    secrets: {
      lock: (text) => Buffer.from(`locked:${Buffer.from(text).toString("base64")}`),
      unlock: (locked) => {
        const [mark, body] = Buffer.from(locked).toString().split(":");
        return mark === "locked" && body !== undefined ? Buffer.from(body, "base64").toString() : undefined;
      },
    },
    notifications: {
      show: async (notification) => {
        note("notify", notification);
        return true;
      },
      refreshFocus: async () => {},
      dismiss: (id) => note("dismiss notification", id),
      onPressed: presses.add,
      onDismissed: () => nothing,
    },
    idle: { state: async () => "active", onLocked: () => nothing },
    sleep: { on: () => nothing },
    sessionEnd: {},
    keepAwake: {
      hold: (what) => {
        note("keep awake", what);
        return () => note("may sleep", what);
      },
    },
    tray: { visible: true, show: (tray) => note("tray", tray), hide: () => note("hide tray") },
    shortcuts: {
      register: async (accelerator, onPressed) => {
        note("register shortcut", { accelerator, onPressed });
        return () => note("release shortcut", accelerator);
      },
    },
    applicationMenu: { set: (items) => note("application menu", items) },
    addressHandler: {
      isDefault: async () => false,
      becomeDefault: async (scheme) => {
        note("become address handler", scheme);
        return true;
      },
    },
    captureRights: {
      accessibility: () => true,
      screenRecording: () => true,
      request: () => {},
      nameInList: () => "Terminal",
    },
    computerSound: {
      isThere: async () => true,
      begin: async () => {
        note("computer sound");
        return { input: "Computer sound", end: async () => note("computer sound ends") };
      },
    },
  };
  const { openOutside, reveal } = all;
  const asDriver: RecordedServices["asDriver"] = {
    native: { openOutside, reveal, ...Object.fromEntries(offered.map((name) => [name, all[name]])) },
    dialogs: {
      message: async (question) => {
        note("message", question);
        const cancel = question.cancel ?? question.buttons.length - 1;
        return question.signal?.aborted ? cancel : (answers.message.shift() ?? cancel);
      },
      save: async (question) => {
        note("save", question);
        return answers.save.shift();
      },
      choose: async (question) => {
        note("choose", question);
        return answers.choose.shift() ?? [];
      },
      chooseFolder: async (question) => {
        note("choose folder", question);
        return answers.folder.shift();
      },
    },
    downloads: { on: () => nothing },
  };
  return {
    asDriver,
    notificationPressed: (pressed) => presses.tell(pressed),
  };
}
