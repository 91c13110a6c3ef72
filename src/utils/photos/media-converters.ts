import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";

/** A member of an album. */
export type AlbumItem = {
  path: string;
  uniKey?: string | undefined;
  type: "image" | "video";
  /** Seconds; 0 when nobody knows. */
  takenAt?: number | undefined;
  /** Milliseconds. */
  addedAt: number;
  thumbnail?: string | undefined;
};
/** What is sent when media are added to an album. */
export type AlbumPick = { path: string; type: "image" | "video" };

const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1);
const kindOf = (type: string) => (type === "video" ? FileType.Video : FileType.Image);

export const albumPickOf = ({ path, file_type }: Pick<MediaItem, "path" | "file_type">): AlbumPick => ({
  path,
  type: file_type === FileType.Video ? "video" : "image",
});

function medium(path: string, type: string, uniKey: string | undefined, time: number): MediaItem {
  return {
    path,
    ...(uniKey && { uni_key: uniKey }),
    filename: nameOf(path),
    file_type: kindOf(type),
    size: 0,
    created_at: time,
    updated_at: time,
    taken_at: time,
    thumbnail_ready: true,
    source: "user",
  };
}

export const albumItemsToMediaItems = (items: readonly AlbumItem[]): MediaItem[] =>
  items.map(({ path, uniKey, type, takenAt = 0, addedAt, thumbnail }) => ({
    ...medium(path, type, uniKey, takenAt > 0 ? takenAt : Math.floor(addedAt / 1000)),
    thumbnail_ready: thumbnail !== undefined,
  }));

/** Their dates come with the device's timeline. */
export const favoriteItemsToMediaItems = (
  items: readonly { path: string; uniKey?: string | undefined; type: string }[],
): MediaItem[] => items.map(({ path, type, uniKey }) => medium(path, type, uniKey, 0));
