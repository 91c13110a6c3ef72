import type { MediaItem } from "#shared/media-item.ts";
import {
  downloadFile,
  enqueueDesktopBatchDownload,
  tellDownloadFailure,
} from "#src/components/preview/download-file.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { counted } from "#src/utils/photos/counted.ts";

type Downloadable = Pick<MediaItem, "path" | "filename">;
type Downloaded = {
  completed: number;
  canceled: boolean;
  /** The task center has told the user. */
  notified?: true;
};

/**
 * Saves pictures: one folder and one task for all where there is a task center, else one after the other up to the first
 * that isn't saved. It fails when nobody knows whether the task was taken, so that nothing is downloaded twice.
 */
async function download(client: LocalServerClient, items: readonly Downloadable[]): Promise<Downloaded> {
  if (items.length > 1) {
    const files = items.map(({ path, filename }) => ({ path, filename }));
    const { queued, canceled } = await enqueueDesktopBatchDownload(client, files);
    if (queued) return { completed: items.length, canceled: false };
    if (canceled) return { completed: 0, canceled: true };
  }
  let isQueued = false;
  for (const [completed, { path, filename }] of items.entries()) {
    const { ok, canceled = false, queued = false } = await downloadFile(client, path, filename);
    if (!ok) return { completed, canceled };
    isQueued ||= queued;
  }
  return { completed: items.length, canceled: false, ...(isQueued && { notified: true }) };
}

/** Saves pictures, and tells what became of several. */
export async function downloadMediaItems(client: LocalServerClient, items: readonly Downloadable[]): Promise<void> {
  const count = items.length;
  const downloaded = await download(client, items).catch((cause: unknown) =>
    tellDownloadFailure(cause, t("content:fileOps.batchName", { count })),
  );
  if (!downloaded) return;
  const { completed, canceled, notified } = downloaded;
  if (completed === count && !notified && count > 1) notify.info(t("content:photoAlbum.download.done", counted(count)));
  else if (completed > 0 && completed < count && !canceled)
    notify.warning(t("content:photoAlbum.download.partly", { completed, ...counted(count) }));
}
