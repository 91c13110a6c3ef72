import { SAME_NAME_MODES, type SameNamePolicy } from "#shared/device-files.ts";
import { MOST_NAMED } from "#shared/transfer/account.ts";
import { t, uiLocale } from "#src/i18n/content.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import { type LocalServerClient, LocalServerError, LocalTransportError } from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { askBeforeLeaving } from "#src/services/page/ask-before-leaving.ts";
import { type DeviceWork, workWith } from "#src/stores/connection/device-work.ts";
import { pageUploads } from "#src/stores/task-center/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { fileTypeToCategory, inferFileType } from "#src/utils/device-files/kinds.ts";
import { joinDevicePath, nameOnDevice } from "#src/utils/device-files/paths.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { tellUser } from "#src/utils/notices.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { isTaken, notifyFileOpError } from "./file-operations.ts";
import { resolveFileConflictPolicy } from "./name-conflicts.ts";
import { prepareOnce } from "./preparing.ts";

export const uploadModOfSameNamePolicy = (policy: SameNamePolicy): number => SAME_NAME_MODES[policy];

/** What the list of transfers says of an upload that has failed. */
export function describeUploadError(error: unknown): { errorCode: string; errorMsg: string } {
  const errorCode = error instanceof LocalServerError ? String(error.code) : "UPLOAD_FAILED";
  return { errorCode, errorMsg: humanizeFileError(error, t("content:uploadSheet.uploadFailed")) };
}

/**
 * Whether the file has arrived although its answer got lost. Under a name that was free, what lies there now is this
 * file; under any other nobody can tell it from what was there before.
 */
async function hasArrived(work: DeviceWork, place: string, file: File, wasFree: boolean): Promise<boolean> {
  if (!wasFree) return false;
  const found = await work.through((way) => way.getFileDetail(place)).catch(() => undefined);
  return found?.is_dir === false && found.size === file.size;
}

type UploadOptions = Parameters<LocalServerClient["uploadFile"]>[2];

/**
 * Sends one file, and answers its path. What was cut off is sent again once the device answers, unless it might then lie
 * there twice. `isFirst` says that no other file of its name has just been sent.
 */
export async function bringFile(
  client: LocalServerClient,
  dir: string,
  file: File,
  options: UploadOptions,
  isFirst = true,
): Promise<string> {
  const place = joinDevicePath(dir, nameOnDevice(file.name));
  const signal = options?.signal;
  const work = workWith(client, signal);
  const isFree = () =>
    work
      .through((way) => isTaken(way, place))
      .then((taken) => !taken)
      .catch(() => false);
  const wasFree = isFirst && (await isFree());
  const isOnlyCut = work.overCuts();
  for (;;) {
    try {
      return (await work.now().uploadFile(dir, file, options)).path;
    } catch (error) {
      const isBack = await isOnlyCut(error);
      if (signal?.aborted) throw error;
      const mayBeThere = isUnclear(error);
      if (mayBeThere && (await hasArrived(work, place, file, wasFree))) return place;
      if (!isBack || (mayBeThere && !wasFree)) throw error;
    }
  }
}

/**
 * Uploads files one after the other through the page. The user is asked about names that are taken, and hears of each
 * file that didn't get there. True when at least one did; `onUploaded` gets the paths of those.
 */
export const uploadBrowserFiles = (
  client: LocalServerClient,
  dir: string,
  files: readonly File[],
  onUploaded?: (paths: readonly string[]) => void,
): Promise<boolean> => askBeforeLeaving(carry(client, dir, files, onUploaded));

/** The list of transfers says why, file by file. */
function tellFailed(failed: readonly { name: string; text: string; cause: unknown }[]): void {
  const [first] = failed;
  if (!first) return;
  if (failed.length === 1) return tellUser("error", `${first.name}: ${first.text}`, { cause: first.cause });
  const names = withCommas(
    [...failed.slice(0, MOST_NAMED).map(({ name }) => name), ...(failed.length > MOST_NAMED ? ["…"] : [])],
    "names",
  );
  tellUser("error", t("content:uploadSheet.someFailed", { count: failed.length, names }));
}

async function carry(
  client: LocalServerClient,
  dir: string,
  files: readonly File[],
  onUploaded: ((paths: readonly string[]) => void) | undefined,
): Promise<boolean> {
  if (files.length === 0) return false;
  const chosen = files.map(({ name, size, lastModified }) => `${name} ${size} ${lastModified}`);
  let policies: Awaited<ReturnType<typeof resolveFileConflictPolicy>> | undefined;
  try {
    policies = await prepareOnce(`${client.deviceSn} ${dir}`, chosen, () =>
      workWith(client).through((way) => resolveFileConflictPolicy(way, dir, files)),
    );
  } catch (error) {
    notifyFileOpError(error, t("content:uploadSheet.uploadFailed"));
    return false;
  }
  if (!policies) return false;
  const { addTransferItem, updateTransferItem } = useWorkspaceStore.getState();
  const life = new AbortController();
  const carried = files.filter((_, at) => policies[at]);
  if (carried.length === 0) return false;
  const tell = pageUploads.begin({
    deviceSn: client.deviceSn,
    targetPath: dir,
    files: carried,
    cancel: () => life.abort(),
    again: (failed) => void uploadBrowserFiles(client, dir, failed, onUploaded),
  });
  const failed: { name: string; text: string; cause: unknown }[] = [];
  const seen = new Set<string>();
  const paths: string[] = [];
  for (const [at, file] of files.entries()) {
    const policy = policies[at];
    if (!policy) continue;
    const row = carried.indexOf(file);
    if (life.signal.aborted) {
      tell(row, { status: "cancelled" });
      continue;
    }
    tell(row, { status: "running" });
    const id = `upload-${Date.now()}-${at}-${file.name}`;
    const category = fileTypeToCategory(inferFileType(file.name));
    const time = { month: "2-digit", day: "2-digit", hour: "2-digit", minute: "2-digit" } as const;
    addTransferItem({
      id,
      name: file.name,
      type: category === "other" ? "document" : category,
      direction: "upload",
      status: "in-progress",
      progress: 0,
      size: formatBytes(file.size),
      createdAt: new Date().toLocaleString(uiLocale(), time),
    });
    const isFirst = !seen.has(file.name);
    seen.add(file.name);
    try {
      const onUploadProgress = (part: number) => {
        const progress = Math.round(part * 100);
        updateTransferItem(id, { progress });
        tell(row, { status: "running", progress });
      };
      const options = { mod: uploadModOfSameNamePolicy(policy), onUploadProgress, signal: life.signal };
      paths.push(await bringFile(client, dir, file, options, isFirst));
    } catch (error) {
      const told = describeUploadError(error);
      updateTransferItem(id, { status: "failed", ...told });
      if (life.signal.aborted) {
        tell(row, { status: "cancelled" });
        continue;
      }
      const errorCode = error instanceof LocalTransportError ? "NETWORK_ERROR" : told.errorCode;
      tell(row, { status: "failed", errorCode, errorMessage: told.errorMsg });
      failed.push({ name: file.name, text: told.errorMsg, cause: error });
      continue;
    }
    updateTransferItem(id, { status: "completed", progress: 100 });
    tell(row, { status: "completed", progress: 100 });
  }
  tellFailed(failed);
  if (paths.length > 0) onUploaded?.(paths);
  return paths.length > 0;
}
