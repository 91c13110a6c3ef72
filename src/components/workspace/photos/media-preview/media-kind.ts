import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import { resolveKind } from "#src/components/preview/resolve-kind.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

export type MediaKind = "image" | "video" | "audio" | "file";

/** What an item is, told by the device and, where that says nothing, by its name. */
export function mediaKindOf({ filename, file_type }: Pick<MediaItem, "filename" | "file_type">): MediaKind {
  if (file_type === FileType.Image) return "image";
  if (file_type === FileType.Video) return "video";
  if (file_type === FileType.Audio) return "audio";
  const kind = resolveKind({ filename, fileType: file_type });
  return kind === "image" || kind === "video" || kind === "audio" ? kind : "file";
}

/** The address of an item's small picture; none for what has no picture. */
export function getPreviewThumbnailUrl(
  client: Pick<LocalServerClient, "getThumbnailUrl">,
  item: MediaItem,
  size: number,
): string | undefined {
  const kind = mediaKindOf(item);
  if (kind !== "image" && kind !== "video") return undefined;
  return client.getThumbnailUrl(item.path, size, item.updated_at || undefined);
}
