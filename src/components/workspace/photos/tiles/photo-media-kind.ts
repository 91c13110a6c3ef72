import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";

export type PhotoMediaKind = "image" | "video" | "live" | "animated";

/** Live photos have no mark of their own; the names that phones give them tell. */
const LIVE = /\.livp$|^MVIMG_|\.MP\.jpe?g$/i;

export function photoMediaKind({ filename, file_type }: Pick<MediaItem, "filename" | "file_type">): PhotoMediaKind {
  if (file_type === FileType.Video) return "video";
  if (LIVE.test(filename)) return "live";
  return /\.gif$/i.test(filename) ? "animated" : "image";
}

/** "01:05", or "1:00:00" from an hour on. */
export function photoMediaDuration(ms: number | undefined): string | undefined {
  if (ms === undefined || !Number.isFinite(ms) || ms < 0) return undefined;
  const seconds = Math.floor(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  const two = (value: number) => String(value).padStart(2, "0");
  const rest = `${two(minutes % 60)}:${two(seconds % 60)}`;
  return minutes < 60 ? rest : `${Math.floor(minutes / 60)}:${rest}`;
}
