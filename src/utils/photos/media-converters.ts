import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import { filledText, finite, optional, or, record, text } from "#shared/readers.ts";
import { trimEnd } from "#shared/trim-end.ts";
import { compareMediaItemDesc } from "./capture-time.ts";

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

const isAbsolute = (path: string) => path.startsWith("/");

/** What the device tells of a picture with a face in it. */
export type FacePhotoRecord = {
  face_id: number;
  path: string;
  name: string;
  taken_at: number;
  face_bboxes: NonNullable<MediaItem["personBoxes"]>;
};
export type FacePhotoEntry = { faceId: number; photo: FacePhotoRecord; media: MediaItem };

/** The newest first. A picture is chosen by the face in it, as the same one may show several people. */
export const facePhotosToItems = (photos: readonly FacePhotoRecord[]): FacePhotoEntry[] =>
  photos
    .filter(({ path }) => isAbsolute(path))
    .map((photo) => {
      const { path, name, taken_at, face_bboxes: personBoxes } = photo;
      const media = { ...medium(path, "image", undefined, Math.max(taken_at, 0)), personBoxes };
      return { faceId: photo.face_id, photo, media: name ? { ...media, filename: name } : media };
    })
    .toSorted((a, b) => compareMediaItemDesc(a.media, b.media));

const sceneItem = record({
  path: or(text(8192), ""),
  file_path: optional(filledText(8192)),
  file_name: optional(filledText(1024)),
  name: optional(filledText(1024)),
  file_type: or(finite, FileType.Image),
  created_at: or(finite, 0),
});

/** Pictures of a scene, the newest first. */
export const sceneItemsToMediaItems = (rows: readonly unknown[]): MediaItem[] =>
  rows
    .flatMap((row) => {
      const read = sceneItem(row);
      const path = joinMediaPath(read?.file_path ?? read?.path, read?.file_name ?? read?.name);
      return read && isAbsolute(path) ? [medium(path, "image", undefined, Math.max(read.created_at, 0))] : [];
    })
    .toSorted(compareMediaItemDesc);

const mapRow = record({
  path: filledText(8192),
  name: optional(filledText(1024)),
  uni_key: optional(filledText(512)),
  file_type: finite,
  size: or(finite, 0),
  created_at: or(finite, 0),
  modified_at: optional(finite),
  thumbnail_url: optional(filledText(8192)),
  width: optional(finite),
  height: optional(finite),
  duration: optional(finite),
});

/** A picture as the lists of the map tell it. */
export function mapPhotoItemToMediaItem(row: unknown): MediaItem | undefined {
  const read = mapRow(row);
  if (!read || (read.file_type !== FileType.Image && read.file_type !== FileType.Video)) return undefined;
  const { path, name, uni_key, file_type, size, created_at, modified_at, thumbnail_url, ...extensions } = read;
  return {
    path,
    ...(uni_key && { uni_key }),
    filename: name ?? nameOf(path),
    file_type,
    size,
    created_at,
    updated_at: modified_at ?? created_at,
    taken_at: created_at,
    ...(thumbnail_url && { thumbnail_url }),
    thumbnail_ready: true,
    extensions,
    source: "user",
  };
}

/** Where a file lies whose folder and name come apart, or whose folder names the file already. */
export function joinMediaPath(basePath = "", fileName = ""): string {
  if (!basePath || !fileName) return basePath || fileName;
  const [base, name] = [trimEnd(basePath, "/"), fileName.replace(/^\/+/, "")];
  return base === name || base.endsWith(`/${name}`) ? base : `${base}/${name}`;
}

/** The cover of a scene, which devices name in several ways. */
export function sceneCategoryCoverPath(category: Readonly<Record<string, unknown>> | undefined): string {
  const first = (...names: string[]) =>
    names.map((name) => category?.[name]).find((value): value is string => typeof value === "string" && value !== "");
  return joinMediaPath(
    first("cover_file_path", "cover_path", "file_path", "path"),
    first("cover_file_name", "file_name", "filename"),
  );
}
