import {
  AppWindow,
  File,
  FileArchive,
  FileDown,
  FileText,
  Film,
  Folder,
  Image,
  type LucideIcon,
  Music,
  Table,
} from "lucide-react";
import { FileType } from "#shared/device-files.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

const FILE_TYPE_CONFIG: Record<FileType, { icon: LucideIcon; color: string }> = {
  [FileType.Dir]: { icon: Folder, color: "var(--text-tertiary)" },
  [FileType.Image]: { icon: Image, color: "var(--text-tertiary)" },
  [FileType.Video]: { icon: Film, color: "var(--text-tertiary)" },
  [FileType.Audio]: { icon: Music, color: "var(--text-tertiary)" },
  [FileType.Document]: { icon: FileText, color: "var(--text-tertiary)" },
  [FileType.Archive]: { icon: FileArchive, color: "var(--text-tertiary)" },
  [FileType.Application]: { icon: AppWindow, color: "var(--text-tertiary)" },
  [FileType.Torrent]: { icon: FileDown, color: "var(--text-tertiary)" },
  [FileType.Other]: { icon: File, color: "var(--text-tertiary)" },
};
export const getFileTypeConfig = (type: FileType) => FILE_TYPE_CONFIG[type];
const TABLE = { icon: Table, color: "var(--text-tertiary)" };

/** What a file is, told by its name or, where that says nothing, by the device's number. */
export const getFileConfig = (name: string, fileType: number = FileType.Other) =>
  /\.(?:xlsx?|csv|tsv)$/i.test(name) ? TABLE : getFileTypeConfig(inferFileType(name, fileType));

type FileTypeIconProps = { name: string; fileType?: number; size?: number };

export function FileTypeIcon({ name, fileType, size = 16 }: FileTypeIconProps) {
  const { icon: Icon, color } = getFileConfig(name, fileType);
  // Lines grow with the icon; large ones would look bold.
  return <Icon size={size} strokeWidth={size < 32 ? 1.75 : 36 / size} color={color} className="shrink-0" aria-hidden />;
}
