import { FileType } from "#shared/device-files.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

/** The kinds that the list can be narrowed to, as the device knows them. */
export const FILTERS = [
  { id: "all", labelKey: "filesHeader.all" },
  { id: "document", labelKey: "filesHeader.documents" },
  { id: "image", labelKey: "filesHeader.images" },
  { id: "video", labelKey: "filesHeader.videos" },
  { id: "audio", labelKey: "filesHeader.sounds" },
  { id: "other", labelKey: "filesHeader.others" },
] as const;
export type FileFilter = (typeof FILTERS)[number]["id"];

const CATEGORIES: Partial<Record<FileType, FileFilter>> = {
  [FileType.Document]: "document",
  [FileType.Image]: "image",
  [FileType.Video]: "video",
  [FileType.Audio]: "audio",
};
export const categoryOf = (name: string): Exclude<FileFilter, "all"> =>
  (CATEGORIES[inferFileType(name)] as Exclude<FileFilter, "all"> | undefined) ?? "other";

const plain = (text: string) => text.normalize().toLowerCase();

/** Whether the device would have listed the file, too. */
export const fileMatchesLocalFilter = ({ name }: { name: string }, query: string, filter: FileFilter): boolean =>
  plain(name).includes(plain(query.trim())) && (filter === "all" || categoryOf(name) === filter);
