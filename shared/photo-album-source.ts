/** What an album can hold. Page and host ask the same questions about a file of this computer. */
export type AlbumMediaType = "image" | "video";

/** With this message page and host refuse files that aren't the pictures or films that they claim to be. */
export const INVALID_MEDIA_UPLOAD_ERROR_CODE = "INVALID_MEDIA_UPLOAD";

type Source = { name: string; type: string };

const ENDINGS: Record<string, AlbumMediaType> = Object.fromEntries([
  ...["jpg", "jpeg", "png", "gif", "webp", "heic", "heif", "bmp", "tif", "tiff", "avif"].map((end) => [end, "image"]),
  ...["mp4", "mov", "m4v", "webm", "mkv", "avi", "3gp"].map((end) => [end, "video"]),
]);

/** The name decides: systems know no type for many pictures of telephones. */
export function photoAlbumMediaType({ name, type }: Source): AlbumMediaType | undefined {
  const ending = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const named = ENDINGS[ending];
  const told = /^(image|video)\//.exec(type)?.[1];
  return named && (!told || told === named) ? named : undefined;
}

export const isPhotoAlbumSource = (source: Source): boolean => photoAlbumMediaType(source) !== undefined;
