import { SAME_NAME_MODES, type SameNamePolicy } from "#shared/device-files.ts";
import { snMatches } from "#shared/device-serial.ts";
import { t, uiLocale } from "#src/i18n/content.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import { type LocalServerClient, LocalServerError, LocalTransportError } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { fileTypeToCategory, inferFileType } from "#src/utils/device-files/kinds.ts";
import { joinDevicePath } from "#src/utils/device-files/paths.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { tellUser } from "#src/utils/notices.ts";
import { isTaken, notifyFileOpError } from "./file-operations.ts";
import { resolveFileConflictPolicy } from "./name-conflicts.ts";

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
async function hasArrived(client: LocalServerClient, dir: string, file: File, wasFree: boolean): Promise<boolean> {
  if (!wasFree) return false;
  const found = await client.getFileDetail(joinDevicePath(dir, file.name)).catch(() => undefined);
  return found?.is_dir === false && found.size === file.size;
}

/**
 * Uploads files one after the other through the page. The user is asked about names that are taken, and hears of each
 * file that didn't get there. True when at least one did.
 */
export async function uploadBrowserFiles(
  client: LocalServerClient,
  dir: string,
  files: readonly File[],
): Promise<boolean> {
  if (files.length === 0) return false;
  let policies: Awaited<ReturnType<typeof resolveFileConflictPolicy>>;
  try {
    policies = await resolveFileConflictPolicy(client, dir, files);
  } catch (error) {
    notifyFileOpError(error, t("content:uploadSheet.uploadFailed"));
    return false;
  }
  if (!policies) return false;
  const { addTransferItem, updateTransferItem } = useWorkspaceStore.getState();
  const seen = new Set<string>();
  let count = 0;
  for (const [at, file] of files.entries()) {
    const policy = policies[at] ?? "keep_both";
    if (policy === "skip") continue;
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
    const way = currentClientOf(client);
    const isFree = () =>
      isTaken(way, joinDevicePath(dir, file.name))
        .then((taken) => !taken)
        .catch(() => false);
    const wasFree = !seen.has(file.name) && (await isFree());
    seen.add(file.name);
    try {
      const onUploadProgress = (part: number) => updateTransferItem(id, { progress: Math.round(part * 100) });
      await way.uploadFile(dir, file, { mod: uploadModOfSameNamePolicy(policy), onUploadProgress });
    } catch (error) {
      const isLost = error instanceof LocalTransportError && error.requestMayHaveReachedServer;
      if (!isLost || !(await hasArrived(currentClientOf(client), dir, file, wasFree))) {
        const told = describeUploadError(error);
        updateTransferItem(id, { status: "failed", ...told });
        tellUser("error", `${file.name}: ${told.errorMsg}`, { cause: error });
        continue;
      }
    }
    updateTransferItem(id, { status: "completed", progress: 100 });
    count++;
  }
  return count > 0;
}

/** A connection that was made anew meanwhile leads to the same device. */
function currentClientOf(client: LocalServerClient): LocalServerClient {
  const now = getCurrentLocalServerClient();
  return now && snMatches(now.deviceSn, client.deviceSn) ? now : client;
}
