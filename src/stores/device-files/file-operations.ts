import type { NasFileItem } from "#shared/device-files.ts";
import { t, uiLocale } from "#src/i18n/content.ts";
import {
  humanizeFileError,
  isNotFound,
  NAME_TAKEN,
  refuseUnusableName,
} from "#src/services/device-files/file-errors.ts";
import { runFileOpTask } from "#src/services/device-files/file-op-task.ts";
import { canAllLeave, isKeptFolder, refuseForbidden } from "#src/services/device-files/place-rights.ts";
import { type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { fileTypeToCategory, inferFileType } from "#src/utils/device-files/kinds.ts";
import { dirnameTaskPath, isWithin, joinDevicePath, nameOnDevice, pathName } from "#src/utils/device-files/paths.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { tellUser } from "#src/utils/notices.ts";
import { workWith } from "../connection/device-work.ts";
import { type FileClipboard, useFileClipboardStore } from "./clipboard.ts";
import { planPaste } from "./paste-plan.ts";

export type ClipboardOutcome =
  | { kind: "noop" }
  | {
      kind: "done";
      ok: boolean;
      /** The device has left nothing where it was. */
      isWhole: boolean;
      mode: FileClipboard["mode"];
      paths: readonly string[];
      /** Those that can be tried again. */
      left: readonly string[];
    };

/** Tells what went wrong with files, in words that fit the failure. */
export const notifyFileOpError = (error: unknown, fallback: string): void =>
  tellUser("error", humanizeFileError(error, fallback), { cause: error });

/** An entry that was listed without its size has none that could be shown. */
export const knownFileSize = ({ size, is_dir, stat_skipped }: NasFileItem): number | undefined =>
  is_dir || stat_skipped ? undefined : size;

function displayOf(items: readonly NasFileItem[]) {
  const [first] = items;
  const size = first && items.length === 1 ? knownFileSize(first) : undefined;
  return {
    name: items.length === 1 && first ? first.filename : t("content:fileOps.batchName", { count: items.length }),
    type: first ? fileTypeToCategory(inferFileType(first.filename, first.file_type)) : "other",
    size: size === undefined ? undefined : formatBytes(size),
  };
}

/** The one way in which entries of the device are copied or moved, by menu, by key or by hand. */
export async function runClipboardOp(
  client: LocalServerClient,
  clipboard: FileClipboard,
  targetDir: string,
): Promise<ClipboardOutcome> {
  const { items, mode } = clipboard;
  if (items.length === 0) return { kind: "noop" };
  const plan = planPaste(clipboard, targetDir);
  if (plan.kind === "reject-into-self") tellUser("error", t("content:files.pasteIntoItself"));
  if (plan.kind === "noop-same-dir") tellUser("info", t("content:files.pasteSameDir"));
  if (plan.kind !== "op") return { kind: "noop" };
  const paths = items.map(({ path }) => path);
  let isWhole = false;
  let left: readonly string[] = [];
  const ok = await runFileOpTask(workWith(client), plan.op, paths, targetDir, displayOf(items), {
    onSettled: (outcome, rest) => {
      isWhole = outcome === "done";
      left = rest;
    },
  });
  return { kind: "done", ok, isWhole, mode, paths, left };
}

/**
 * What was dragged into a folder moves there, as in a file manager. What lies where nothing can be taken away, on a disk
 * for example, stays there, and all of it is copied.
 */
export async function dropInto(
  client: LocalServerClient,
  items: readonly NasFileItem[],
  targetDir: string,
): Promise<ClipboardOutcome> {
  try {
    const canLeave = await canAllLeave(
      client,
      items.map(({ path }) => path),
    );
    return await runClipboardOp(client, { mode: canLeave ? "move" : "copy", items }, targetDir);
  } catch (error) {
    notifyFileOpError(error, t("content:fileOps.failed", displayOf(items)));
    return { kind: "noop" };
  }
}

/** What was cut, and is on its way. */
const moving = new WeakSet<FileClipboard>();

/** What was cut can be pasted once, what was copied as often as one likes. What failed stays to be tried again. */
export async function pasteClipboardInto(client: LocalServerClient, targetDir: string): Promise<ClipboardOutcome> {
  const { clipboard, dropItems } = useFileClipboardStore.getState();
  if (!clipboard || moving.has(clipboard)) return { kind: "noop" };
  if (clipboard.mode === "move") moving.add(clipboard);
  const outcome = await runClipboardOp(client, clipboard, targetDir).finally(() => moving.delete(clipboard));
  if (outcome.kind === "done" && outcome.mode === "move" && useFileClipboardStore.getState().clipboard === clipboard) {
    const left = new Set(outcome.left);
    dropItems(({ path }) => !left.has(path));
  }
  return outcome;
}

/** Whether there is something at the path. */
export async function isTaken(client: Pick<LocalServerClient, "getFileDetail">, path: string): Promise<boolean> {
  return client.getFileDetail(path).then(
    () => true,
    (error: unknown) => {
      if (isNotFound(error)) return false;
      throw error;
    },
  );
}

/** The nearest folder around the path that is still there, up to the outermost of these roots. */
export async function nearestFolder(
  client: Pick<LocalServerClient, "getFileDetail">,
  path: string,
  roots: readonly { path: string }[],
): Promise<string | undefined> {
  let at = dirnameTaskPath(path);
  while (at !== "/" && roots.some((root) => isWithin(at, root.path))) {
    if (await isTaken(client, at)) return at;
    at = dirnameTaskPath(at);
  }
  return undefined;
}

/** Makes a folder whose name was free. It is there also when only the answer got lost. */
async function makeFolder(client: LocalServerClient, dir: string, name: string): Promise<void> {
  await refuseForbidden(client, "put", [dir]);
  await settledIf(
    () => client.createFolder(dir, name),
    () => isTaken(client, joinDevicePath(dir, name)),
  );
}

/**
 * Makes sure of a folder that was there once, with those around it. Of a disk that was taken out, or a whole space, nothing
 * is made.
 */
export async function makeFolderAgain(client: LocalServerClient, dir: string): Promise<void> {
  const { spaces } = await client.getNasSpaces();
  const missing: string[] = [];
  for (let at = dir; !(await isTaken(client, at)); at = dirnameTaskPath(at)) {
    if (isKeptFolder(at, spaces) || !spaces.some(({ path }) => isWithin(at, path))) return;
    missing.unshift(at);
  }
  for (const path of missing) await makeFolder(client, dirnameTaskPath(path), pathName(path));
}

const MOST_TRIES = 100;

/**
 * Makes a folder named after today. A device takes a folder that is there already for a new one, so a free name is found
 * first: renaming it afterwards would rename the old one, with all that lies in it.
 */
export async function createDefaultFolder(client: LocalServerClient, dir: string): Promise<string | null> {
  const today = new Date().toLocaleDateString(uiLocale(), { year: "numeric", month: "short", day: "numeric" });
  const name = t("content:files.newFolderName", { date: today }).replaceAll("/", "-");
  try {
    for (let at = 1; at <= MOST_TRIES; at++) {
      const free = at === 1 ? name : `${name} (${at})`;
      const path = joinDevicePath(dir, free);
      if (await isTaken(client, path)) continue;
      await makeFolder(client, dir, free);
      tellUser("success", t("content:files.folderCreated"));
      return path;
    }
    throw new Error("no free name");
  } catch (error) {
    notifyFileOpError(error, t("content:uploadSheet.newFolderFailed"));
    return null;
  }
}

/** Makes a folder of the name that the user typed. False when the name is taken. */
export async function createNamedFolder(client: LocalServerClient, dir: string, typed: string): Promise<boolean> {
  const name = nameOnDevice(typed);
  refuseUnusableName(name);
  if (await isTaken(client, joinDevicePath(dir, name))) return false;
  await makeFolder(client, dir, name);
  return true;
}

/** Gives an entry another name. Nothing that has the name already is replaced, whatever the device would do. */
export async function renameEntry(client: LocalServerClient, path: string, typed: string): Promise<string> {
  const name = nameOnDevice(typed);
  refuseUnusableName(name);
  const next = joinDevicePath(dirnameTaskPath(path), name);
  await refuseForbidden(client, "take", [path]);
  if (await isTaken(client, next)) throw new LocalServerError(NAME_TAKEN, "the name is taken");
  await settledIf(
    () => client.renameFile(path, name),
    async () => (await isTaken(client, next)) && !(await isTaken(client, path)),
  );
  return next;
}
