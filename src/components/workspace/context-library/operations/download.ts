import type { NasFileItem } from "#shared/device-files.ts";
import { downloadFile } from "#src/components/preview/download-file.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

/** Saves files of the device on this computer, one after the other. */
export async function downloadItems(client: LocalServerClient, items: readonly NasFileItem[]): Promise<void> {
  if (items.some(({ is_dir }) => is_dir)) notify.info(t("content:files.folderDownloadUnavailable"));
  for (const { path, filename, is_dir } of items) if (!is_dir) await downloadFile(client, path, filename);
}
