import { snKey } from "#shared/device-serial.ts";
import { finite, openRecord, or, text } from "#shared/readers.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { t } from "#src/i18n/content.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import { refuseForbidden } from "#src/services/device-files/place-rights.ts";
import { inPortions, PORTION } from "#src/services/device-files/portions.ts";
import { type LocalServerClient, LocalServerError, makeSessionGuard } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { isInUse } from "#src/stores/task-center/in-use.ts";
import { clearStorageBreakdownCache } from "#src/utils/device-figures/storage-scans.ts";
import { Listeners } from "#shared/listeners.ts";
import { dirnameTaskPath, withinAny } from "#src/utils/device-files/paths.ts";
import { tellUser } from "#src/utils/notices.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { isTaken } from "./file-operations.ts";
import { useDeleteChooserStore } from "./delete-chooser.ts";
import { useDeleteProgressStore } from "./delete-progress.ts";

type Client = Pick<LocalServerClient, "deviceSn" | "deleteFile" | "getNasSpaces" | "getFileDetail">;
export type DeleteBehavior = "trash" | "delete";

const amount = or(finite, 0);
const scan = openRecord({ total_files: amount, total_dirs: amount, total_size: amount });
const progress = openRecord({ deleted_files: amount, deleted_size: amount, current_path: or(text(8192), "") });
const result = openRecord({ deleted_files: amount, skipped_files: amount });
export type DeleteResult = { deleted_files: number; skipped_files: number };

export type DeleteOutcome =
  | { status: "success"; result: DeleteResult }
  /** `left` are those that the device hasn't begun with, or has failed with. */
  | { status: "cancelled"; left: readonly string[] }
  | { status: "error"; error: unknown; left: readonly string[] };

/** A delete that ends sooner has no progress to look at. */
const SHOW_MODAL_DELAY_MS = 800;
const CLOSE_AFTER_SUCCESS_MS = 600;

/** Hears of the device after each deletion, however it has ended: some may have gone all the same. */
export const deletionEnded = new Listeners<[deviceSn: string]>();

type Deleted = (deviceSn: string, paths: readonly string[], ownerSub: string) => void;
const afterwards = new Set<Deleted>();

/**
 * What refers to files by their path tidies up after they were deleted. A failure is told to the user, and changes nothing
 * about the delete. The result takes it back.
 */
export function tidyAfterDeletion(tidy: Deleted): () => void {
  afterwards.add(tidy);
  return () => void afterwards.delete(tidy);
}

function tidyUp(...about: Parameters<Deleted>): void {
  for (const tidy of afterwards) {
    try {
      tidy(...about);
    } catch (cause) {
      tellUser("error", t("content:photoAlbum.errors.saveFailed"), { cause });
    }
  }
}

/** What devices are deleting now. */
const underWay = new Set<string>();
const keyOf = ({ deviceSn }: Pick<Client, "deviceSn">) => {
  const device = snKey(deviceSn);
  return (path: string): string => `${device} ${path}`;
};

const AT_ONCE = 8;

/** Whether all of them are gone after an answer that was lost. Once it has begun, the device may still be at the others. */
async function areGone(client: Client, paths: readonly string[], hasBegun: boolean): Promise<boolean> {
  let left = 0;
  await severalAtOnce(paths, AT_ONCE, async (path) => {
    if (await isTaken(client, path)) left += 1;
  });
  if (left > 0 && (hasBegun || left < paths.length)) throw new Error("the device may still be deleting them");
  return left === 0;
}

type DeleteOptions = {
  behavior?: DeleteBehavior | undefined;
  successText?: string | undefined;
  errorTitle?: string | undefined;
};

/** Deletes with progress that can be watched and stopped. Never rejects. */
export async function runStreamDelete(
  client: Client,
  wanted: readonly string[],
  { behavior = "trash", successText, errorTitle }: DeleteOptions = {},
): Promise<DeleteOutcome> {
  const stop = new AbortController();
  const own = wanted.map(keyOf(client));
  // What lies in a chosen folder goes with it, and a later portion would look for it in vain.
  const isInside = withinAny(wanted);
  const paths = wanted.filter((path) => !isInside(dirnameTaskPath(path)));
  for (const key of own) underWay.add(key);
  const ownerSub = tokenStorage.getUserSub();
  const hasAccountChanged = makeSessionGuard();
  const layer = useDeleteProgressStore.getState().start(() => {
    stop.abort();
    layer.close();
  });
  let isShown = false;
  const timer = setTimeout(() => {
    isShown = true;
    layer.show();
  }, SHOW_MODAL_DELAY_MS);
  let left = paths;
  /** Of all portions so far. `files` are those that it will have been in the end, as far as that is known. */
  let sum = { files: paths.length, folders: 0, bytes: 0, deleted: 0, freed: 0, skipped: 0 };
  const remove = async (portion: readonly string[]) => {
    const before = sum;
    let hasBegun = false;
    const onScan = (data: unknown) => {
      hasBegun = true;
      const counted = scan(data);
      if (!counted) return;
      const { total_files: files, total_dirs: folders, total_size: bytes } = counted;
      sum = {
        ...sum,
        files: before.files - portion.length + files,
        folders: before.folders + folders,
        bytes: before.bytes + bytes,
      };
      layer.applyScan(sum.files, sum.folders, sum.bytes);
    };
    const onProgress = (data: unknown) => {
      const done = progress(data);
      if (!done) return;
      sum = { ...sum, deleted: before.deleted + done.deleted_files, freed: before.freed + done.deleted_size };
      layer.applyProgress(sum.deleted, sum.freed, done.current_path);
    };
    const answer = await settled<unknown>(
      () => client.deleteFile(portion, { behavior, signal: stop.signal, onScan, onProgress }),
      async () =>
        (await areGone(client, portion, hasBegun)) ? { deleted_files: portion.length, skipped_files: 0 } : undefined,
    );
    const { deleted_files: deleted, skipped_files: skipped } = result(answer) ?? { deleted_files: 0, skipped_files: 0 };
    sum = { ...sum, deleted: before.deleted + deleted, skipped: before.skipped + skipped };
    left = left.slice(portion.length);
    if (ownerSub !== undefined && !hasAccountChanged() && deleted > 0 && skipped === 0)
      tidyUp(client.deviceSn, portion, ownerSub);
  };
  try {
    await refuseForbidden(client, "delete", wanted);
    const { error } = await inPortions(paths, remove, { isOver: () => stop.signal.aborted || hasAccountChanged() });
    if (error !== undefined) throw error;
    if (left.length > 0) {
      layer.close();
      return { status: "cancelled", left };
    }
    const { deleted, skipped } = sum;
    if (isShown && skipped === 0) {
      layer.finishSuccess(deleted);
      setTimeout(layer.close, CLOSE_AFTER_SUCCESS_MS);
    } else layer.close();
    if (skipped > 0) tellUser("warning", t("content:deleteProgress.skipped", { count: skipped, deleted }));
    else if (!isShown) {
      // An empty folder holds no files, and is gone all the same.
      const count = deleted > 0 && t("content:deleteProgress.deletedCount", { count: deleted });
      tellUser("success", successText ?? (count || t("content:deleteProgress.deleted")));
    }
    return { status: "success", result: { deleted_files: deleted, skipped_files: skipped } };
  } catch (error) {
    // Of the portion that was stopped, some have gone.
    if (stop.signal.aborted) return { status: "cancelled", left: left.slice(PORTION) };
    const isPart = left.length < paths.length;
    const count = Math.max(sum.files - sum.deleted, 1);
    const message = isPart
      ? t("content:deleteProgress.skipped", { count, deleted: sum.deleted })
      : humanizeFileError(error, t("content:deleteProgress.errorTitle"));
    if (isShown) layer.finishError(message, error instanceof LocalServerError ? String(error.code) : undefined, error);
    else {
      layer.close();
      // What explains the failure doesn't tell how many are left.
      tellUser("error", errorTitle ?? message, isPart ? {} : { cause: error });
    }
    return { status: "error", error, left };
  } finally {
    clearTimeout(timer);
    for (const key of own) underWay.delete(key);
    clearStorageBreakdownCache(client.deviceSn);
    deletionEnded.tell(client.deviceSn);
  }
}

type PolicyOptions = {
  displayName?: string | undefined;
  /** `paths` without those that were being deleted already: of them, whoever does that will hear. */
  onSettled: (outcome: DeleteOutcome, paths: readonly string[]) => void;
  onTrashed?: (() => void) | undefined;
};

/**
 * Asks whether the files go into the recycle bin or for good, and does so. Whoever wants it again while the device is at it
 * isn't asked about the same files.
 */
export function runDeleteWithPolicy(
  client: Client,
  wanted: readonly string[],
  { displayName, onSettled, onTrashed }: PolicyOptions,
): void {
  const key = keyOf(client);
  const paths = wanted.filter((path) => !underWay.has(key(path)));
  if (wanted.length > 0 && paths.length === 0) return;
  const run = async (behavior: DeleteBehavior) => {
    onSettled(await runStreamDelete(client, paths, { behavior }), paths);
    if (behavior === "trash") onTrashed?.();
  };
  useDeleteChooserStore.getState().open({
    mode: "choose",
    count: paths.length,
    name: displayName,
    isInUse: isInUse(client.deviceSn, paths),
    onTrash: () => void run("trash"),
    onDelete: () => void run("delete"),
  });
}
