import { FileType, type NasFileItem } from "#shared/device-files.ts";
import "#src/i18n/content.ts";
import { inferFileType } from "./kinds.ts";

/** The word for the kind of a file, never of a folder. */
export function fileTypeLabel(
  { filename, file_type }: Pick<NasFileItem, "filename" | "file_type">,
  t: (key: FileTypeLabel) => string,
): string {
  return t(LABELS[inferFileType(filename, file_type)] ?? "content:types.file");
}
type FileTypeLabel =
  | `content:types.${"image" | "video" | "audio" | "document" | "code" | "file"}`
  | "content:actions.compress";
const LABELS: Partial<Record<FileType, FileTypeLabel>> = {
  [FileType.Image]: "content:types.image",
  [FileType.Video]: "content:types.video",
  [FileType.Audio]: "content:types.audio",
  [FileType.Document]: "content:types.document",
  [FileType.Archive]: "content:actions.compress",
  [FileType.Application]: "content:types.code",
};
