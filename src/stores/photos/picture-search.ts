import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import { filledText, finite, optional, or, record } from "#shared/readers.ts";
import { trimEnd } from "#shared/trim-end.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { compareMediaItemDesc } from "#src/utils/photos/capture-time.ts";

const MOST_HITS = 200;

const hit = record({
  /** The folder that holds the file. */
  path: filledText(8192),
  name: filledText(1024),
  file_type: finite,
  size: or(finite, 0),
  created_at: or(finite, 0),
  duration: optional(finite),
  uni_key: optional(filledText(512)),
  thumbnail_url: optional(filledText(8192)),
});

function mediumOf(value: unknown): MediaItem | undefined {
  const read = hit(value);
  if (!read || (read.file_type !== FileType.Image && read.file_type !== FileType.Video)) return undefined;
  const { path, name, created_at, duration, ...rest } = read;
  const folder = trimEnd(path, "/");
  return {
    ...rest,
    path: folder.endsWith(`/${name}`) ? folder : `${folder}/${name}`,
    filename: name,
    created_at,
    updated_at: created_at,
    taken_at: created_at,
    thumbnail_ready: true,
    extensions: duration === undefined ? {} : { duration },
    source: "user",
  };
}

/** Finds pictures and films by what they show, the newest first. */
export async function searchPictures(
  client: Pick<LocalServerClient, "aiSearchByIndex">,
  query: string,
): Promise<MediaItem[]> {
  const { hits } = await client.aiSearchByIndex({ q: query, limit: MOST_HITS });
  return hits.flatMap((row) => mediumOf(row) ?? []).toSorted(compareMediaItemDesc);
}
