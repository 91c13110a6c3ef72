import { t } from "#src/i18n/content.ts";
import { isRecord } from "#shared/readers.ts";
import {
  changeFailureText,
  isMissingRouteError,
  LocalHttpError,
  type LocalServerClient,
  LocalServerError,
  LocalTransportError,
} from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import type { AlbumRow } from "#src/services/local-server/domains/photos.ts";

/** An album as the screens have it. */
export type PhotoAlbum = {
  id: number;
  title: string;
  createdAt: number;
  coverPath?: string | undefined;
  coverUniKey?: string | undefined;
  /** For cards, and for the head of its own page. */
  coverThumbnail?: string | undefined;
  coverThumbnailLarge?: string | undefined;
  coverType?: "image" | "video" | undefined;
  itemCount: number;
};

export const LONGEST_ALBUM_TITLE = 30;
const [COVER_THUMBNAIL_SIZE, COVER_THUMBNAIL_LARGE_SIZE] = [400, 640];

type Covers = Pick<LocalServerClient, "getThumbnailUrl">;

export function coverOf(client: Covers | undefined, path: string | undefined) {
  if (!client || !path) return {};
  return {
    coverPath: path,
    coverThumbnail: client.getThumbnailUrl(path, COVER_THUMBNAIL_SIZE),
    coverThumbnailLarge: client.getThumbnailUrl(path, COVER_THUMBNAIL_LARGE_SIZE),
  };
}

export function toPhotoAlbum(row: AlbumRow, client: Covers | undefined): PhotoAlbum {
  const { cover_type: type } = row;
  return {
    id: row.id,
    title: row.title,
    createdAt: row.created_at,
    coverUniKey: row.cover_uni_key,
    coverType: type === "image" || type === "video" ? type : undefined,
    itemCount: row.item_count,
    ...coverOf(client, row.cover_path),
  };
}

const ALBUM_ERROR_TEXT_KEYS = {
  66_001: "content:photoAlbum.errors.nameMissing",
  66_002: "content:photoAlbum.errors.nameTooLong",
  66_003: "content:photoAlbum.errors.nameTaken",
  66_004: "content:photoAlbum.errors.albumGone",
} as const;

/** What went wrong with photos and albums, in the user's words. `fallback` is for what nobody can explain. */
export function photoAlbumErrorText(error: unknown, fallback: string): string {
  if (isUnclear(error) || isMissingRouteError(error)) return changeFailureText(error, fallback);
  if (error instanceof LocalServerError) {
    if (isRecord(error.data) && error.data["reason"] === "relationship_self_taken")
      return t("content:photoAlbum.errors.relationshipSelfTaken");
    const key = ALBUM_ERROR_TEXT_KEYS[error.code as keyof typeof ALBUM_ERROR_TEXT_KEYS];
    if (key) return t(key, { max: LONGEST_ALBUM_TITLE });
    const told = error.message.trim() && !error.message.startsWith("code=") ? error.message : fallback;
    return `${told} (code=${error.code})`;
  }
  // A browser's own words, such as "Failed to fetch", tell the user nothing.
  const isOfNetwork = error instanceof LocalTransportError || error instanceof LocalHttpError;
  if (isOfNetwork || error instanceof TypeError || error instanceof DOMException) return fallback;
  return error instanceof Error && error.message.trim() ? error.message : fallback;
}
