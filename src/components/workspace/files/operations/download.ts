import type { NasFileItem } from "#shared/device-files.ts";
import {
  downloadFile,
  enqueueDesktopBatchDownload,
  tellDownloadFailure,
} from "#src/components/preview/download-file.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { knownFileSize } from "#src/stores/device-files/file-operations.ts";
import { desktopTasksAvailable } from "#src/stores/task-center/index.ts";

/** Saves entries of the device on this computer: with the application all at once, in a browser file by file. */
export async function downloadItems(client: LocalServerClient, items: readonly NasFileItem[]): Promise<void> {
  if (items.length === 0) return;
  if (desktopTasksAvailable()) {
    const files = items.map((item) => {
      const size = knownFileSize(item);
      return {
        path: item.path,
        filename: item.filename,
        isDirectory: item.is_dir,
        ...(size !== undefined && { size }),
      };
    });
    try {
      const { queued } = await enqueueDesktopBatchDownload(client, files);
      if (queued) notify.info(t("content:files.downloadQueued", { count: items.length }));
    } catch (error) {
      tellDownloadFailure(error, t("content:fileOps.batchName", { count: items.length }));
    }
    return;
  }
  if (items.some(({ is_dir }) => is_dir)) notify.info(t("content:files.folderDownloadUnavailable"));
  for (const { path, filename, is_dir } of items) if (!is_dir) await downloadFile(client, path, filename);
}
