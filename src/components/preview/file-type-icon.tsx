import AppWindow, { __iconData as appWindow } from "lucide-react/icons/app-window";
import File, { __iconData as file } from "lucide-react/icons/file";
import FileArchive, { __iconData as fileArchive } from "lucide-react/icons/file-archive";
import FileDown, { __iconData as fileDown } from "lucide-react/icons/file-down";
import FileText, { __iconData as fileText } from "lucide-react/icons/file-text";
import Film, { __iconData as film } from "lucide-react/icons/film";
import Folder, { __iconData as folder } from "lucide-react/icons/folder";
import Image, { __iconData as image } from "lucide-react/icons/image";
import Music, { __iconData as music } from "lucide-react/icons/eighth-notes";
import Table, { __iconData as table } from "lucide-react/icons/table";
import type { LucideIconData } from "lucide-react/types";
import { createElement, type ReactElement } from "react";
import { FileType } from "#shared/device-files.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

declare module "lucide-react/icons/*" {
  export const __iconData: LucideIconData;
}

const color = "var(--text-tertiary)";
const FILE_TYPE_CONFIG = {
  [FileType.Dir]: { icon: Folder, lines: folder, color },
  [FileType.Image]: { icon: Image, lines: image, color },
  [FileType.Video]: { icon: Film, lines: film, color },
  [FileType.Audio]: { icon: Music, lines: music, color },
  [FileType.Document]: { icon: FileText, lines: fileText, color },
  [FileType.Archive]: { icon: FileArchive, lines: fileArchive, color },
  [FileType.Application]: { icon: AppWindow, lines: appWindow, color },
  [FileType.Torrent]: { icon: FileDown, lines: fileDown, color },
  [FileType.Other]: { icon: File, lines: file, color },
};
export const getFileTypeConfig = (type: FileType) => FILE_TYPE_CONFIG[type];
const TABLE = { icon: Table, lines: table, color };

/** What a file is, told by its name or, where that says nothing, by the device's number. */
export const getFileConfig = (name: string, fileType: number = FileType.Other) =>
  /\.(?:xlsx?|csv|tsv)$/i.test(name) ? TABLE : getFileTypeConfig(inferFileType(name, fileType));

/** All paths of an icon as one, each from its own beginning. */
function drawnLines({ node }: LucideIconData): ReactElement[] {
  const paths = node.flatMap(([tag, { d }]) => (tag === "path" ? `M0 0${d}` : []));
  const others = node.filter(([tag]) => tag !== "path");
  return [<path key="path" d={paths.join("")} />, ...others.map(([tag, attributes]) => createElement(tag, attributes))];
}

type FileTypeIconProps = { name: string; fileType?: number; size?: number };

const drawn = new Map<LucideIconData, Map<number, ReactElement>>();

/**
 * Lists draw hundreds of these while they open and scroll. So each is a finished element with few parts: as the package
 * draws it, an icon would cost as much as the rest of its row.
 */
export function FileTypeIcon({ name, fileType, size = 16 }: FileTypeIconProps) {
  const { lines } = getFileConfig(name, fileType);
  const sizes = drawn.get(lines) ?? new Map<number, ReactElement>();
  drawn.set(lines, sizes);
  const known = sizes.get(size);
  if (known) return known;
  const icon = (
    <svg
      viewBox="0 0 24 24"
      width={size}
      height={size}
      // Lines grow with the icon; large ones would look bold.
      strokeWidth={size < 32 ? 1.75 : 36 / size}
      className="shrink-0 fill-none stroke-tertiary [stroke-linecap:round] [stroke-linejoin:round]"
      aria-hidden
    >
      {drawnLines(lines)}
    </svg>
  );
  sizes.set(size, icon);
  return icon;
}
