import type { Shell, ShellWindow } from "#platform/shell.ts";
import type { dialogCalls } from "#shared/bridge/task-calls.ts";
import { hostTexts } from "#shared/host-texts/host-texts.ts";
import type { Handlers } from "../bridge/serve.ts";
import type { GivenPaths } from "../files/given-paths.ts";
import type { MainWindow } from "../windows/main-window.ts";
import type { TaskDownloadSenderGate } from "./download-gate.ts";

type Around = {
  shell: Shell;
  main: MainWindow;
  gate: TaskDownloadSenderGate;
  given: GivenPaths;
  tray: { locale: string };
};

const PHOTO_ENDINGS = ["jpg", "jpeg", "png", "gif", "heic", "heif", "webp", "mp4", "mov", "m4v", "webm"];
const answerOf = (paths: readonly string[]) => ({ canceled: paths.length === 0, paths: [...paths] });

/** Lets the user choose files and folders of this computer. */
export function uploadDialogs({ shell, main, gate, given, tray }: Around): Handlers<(typeof dialogCalls)["members"]> {
  const { dialogs } = shell;
  const texts = () => hostTexts(tray.locale).transfers;
  const parentOf = (window?: ShellWindow) => {
    const parent = [window, main.current].find((one) => one && !one.closed);
    return parent ? { parent } : {};
  };
  const chooseFolder = async (title: string, window?: ShellWindow) =>
    answerOf([(await dialogs.chooseFolder?.({ title, ...parentOf(window) })) ?? []].flat());
  const chooseFiles = async (kinds?: { name: string; endings: readonly string[] }[]) =>
    answerOf(await dialogs.choose({ what: "files", ...(kinds && { kinds }), ...parentOf() }));

  /** What the user chooses to be sent, the window may send. */
  const toSend = async (window: ShellWindow, choosing: ReturnType<typeof chooseFolder>) => {
    const chosen = await choosing;
    given.give(window, chosen.paths);
    return chosen;
  };

  return {
    selectDownloadDirectory: async ({ window }) => {
      if (!gate.kindOf(window)) return answerOf([]);
      const chosen = await chooseFolder(texts().saveTo, window);
      for (const path of chosen.paths) gate.rememberPickedFolder(window, path);
      return chosen;
    },
    selectUploadFiles: (photosOnly, { window }) =>
      toSend(window, chooseFiles(photosOnly ? [{ name: texts().photosAndVideos, endings: PHOTO_ENDINGS }] : undefined)),
    selectUploadItems: async ({ title, files, folder, cancel }, { window }) => {
      const question = { kind: "question", title, message: title, buttons: [files, folder, cancel] } as const;
      const chosen = await dialogs.message({ ...question, preferred: 0, cancel: 2, ...parentOf() });
      if (chosen === 0) return toSend(window, chooseFiles());
      return chosen === 1 ? toSend(window, chooseFolder(title)) : answerOf([]);
    },
    selectUploadFolder: ({ window }) => toSend(window, chooseFolder(texts().folderToUpload)),
  };
}
