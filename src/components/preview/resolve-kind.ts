import { FileType } from "#shared/device-files.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

const BY_NAME = {
  pdf: /\.pdf$/i,
  docx: /\.docx$/i,
  workbook: /\.(?:xlsx|xlsm|xlsb|xls|ods)$/i,
  deck: /\.pptx$/i,
  table: /\.(?:csv|tsv)$/i,
  markdown: /\.(?:md|markdown|mdx)$/i,
  page: /\.html?$/i,
} as const;

export type PreviewKind = keyof typeof BY_NAME | "text" | "image" | "video" | "audio";

const NAMED = Object.entries(BY_NAME) as [PreviewKind, RegExp][];
/** Documents that need a program of their own. */
const FORMATTED = /\.(?:doc|rtf|odt|odp|ppt|pages|numbers|key|epub)$/i;

/** How a file can be shown; undefined for what can only be downloaded. What claims to be text may still prove not to be. */
export function resolveKind({ filename, fileType }: { filename: string; fileType?: number | undefined }) {
  const type = inferFileType(filename, fileType);
  if (type === FileType.Image) return "image";
  if (type === FileType.Video) return "video";
  if (type === FileType.Audio) return "audio";
  if ((type !== FileType.Document && type !== FileType.Other) || FORMATTED.test(filename)) return undefined;
  return NAMED.find(([, name]) => name.test(filename))?.[0] ?? "text";
}
