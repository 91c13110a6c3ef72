import { FileType, type NasFileItem, readableName } from "#shared/device-files.ts";
import { pathName } from "./paths.ts";

/** What a file is, told by its name. */
const EXTENSIONS: [FileType, string][] = [
  [FileType.Image, "png jpg jpeg gif webp bmp svg heic heif"],
  [FileType.Video, "mp4 mov webm mkv avi m4v 3gp"],
  [FileType.Audio, "mp3 wav m4a flac aac ogg opus"],
  [
    FileType.Document,
    "pdf doc docx txt rtf odt md markdown mdx xls xlsx csv tsv ppt pptx json xml yaml yml toml html htm css scss less " +
      "ini conf env log lock go rs java kt swift ts tsx js jsx mjs cjs py rb php c h cc cpp hpp sh bash zsh sql vue svelte",
  ],
  [FileType.Archive, "zip 7z tar gz bz2 rar"],
  [FileType.Torrent, "torrent"],
];
const EXT_TO_FILE_TYPE = new Map(
  EXTENSIONS.flatMap(([type, names]) => names.split(" ").map((name) => [name, type] as const)),
);
/** One ending, two kinds of content: "ts" is a script or a film, "ogg" sound or a film. The device has looked inside. */
const AMBIGUOUS_EXTS = new Set(["ts", "ogg", "3gp", "webm"]);

const KNOWN = new Set<number>(Object.values(FileType));
const isKnown = (type: number): type is FileType => KNOWN.has(type);

export function inferFileType(filename: string, fallback: number = FileType.Other): FileType {
  const dot = filename.lastIndexOf(".");
  const extension = dot < 0 ? "" : filename.slice(dot + 1).toLowerCase();
  const known = isKnown(fallback) ? fallback : FileType.Other;
  if (AMBIGUOUS_EXTS.has(extension) && known !== FileType.Other) return known;
  return EXT_TO_FILE_TYPE.get(extension) ?? known;
}

export type FileCategory = "image" | "video" | "audio" | "document" | "archive" | "other";
const CATEGORIES: Partial<Record<number, FileCategory>> = {
  [FileType.Image]: "image",
  [FileType.Video]: "video",
  [FileType.Audio]: "audio",
  [FileType.Document]: "document",
  [FileType.Archive]: "archive",
};
/** The kind as filters and transfers name it. */
export const fileTypeToCategory = (kind: number): FileCategory => CATEGORIES[kind] ?? "other";

/** A row of the device's index, which holds files only and one time of each. */
type FileIndexRow = Pick<NasFileItem, "path"> &
  Partial<
    Pick<NasFileItem, "size" | "file_type" | "created_at" | "uni_key" | "thumbnail_url" | "preview_text" | "tags">
  > & { name: string };

export function toNasFileItemFromIndexItem({ name, ...row }: FileIndexRow): NasFileItem {
  const { size = 0, file_type = FileType.Other, created_at: at = 0 } = row;
  const times = { created_at: at, updated_at: at, ctime: at, mtime: at, btime: at };
  return { ...row, size, file_type, ...times, filename: readableName(name || pathName(row.path)), is_dir: false };
}
