import type { MediaItem } from "#shared/media-item.ts";
import { downloadFile } from "#src/components/preview/download-file.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

/** Saves pictures one after the other. It stops at the first that isn't saved, and says how many were. */
export async function downloadMediaItems(
  client: LocalServerClient,
  items: readonly Pick<MediaItem, "path" | "filename">[],
): Promise<{ completed: number; canceled: boolean }> {
  for (const [completed, { path, filename }] of items.entries()) {
    const { ok, canceled = false } = await downloadFile(client, path, filename);
    if (!ok) return { completed, canceled };
  }
  return { completed: items.length, canceled: false };
}
