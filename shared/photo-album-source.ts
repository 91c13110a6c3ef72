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

/** So many bytes of a file tell what it is. */
export const MEDIA_HEADER = 16;
const digitsOf = (bytes: Iterable<number>) => [...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("");
/** Films and newer pictures name their form after four bytes. */
const named = (...words: string[]) => words.map((word) => digitsOf(new TextEncoder().encode(word))).join("|");
/** How files of these kinds begin, as hexadecimal digits. */
const BEGINNINGS: Record<AlbumMediaType, RegExp> = {
  image: new RegExp(`^(ffd8ff|89504e47|49492a00|4d4d002a|${named("GIF8", "BM")}|52494646.{8}57454250|.{8}66747970)`),
  video: new RegExp(
    `^(.{8}(${named("ftyp", "moov", "mdat", "wide", "free", "skip", "pnot")})|1a45dfa3|52494646.{8}415649)`,
  ),
};

/** Whether a file with this beginning is what its name says. */
export const beginsLike = (kind: AlbumMediaType, header: Uint8Array): boolean =>
  BEGINNINGS[kind].test(digitsOf(header));
