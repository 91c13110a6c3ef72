import { FileType } from "#shared/device-files.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

export type PreviewKind = "text" | "markdown" | "page" | "image" | "video" | "audio";

const MARKDOWN = /\.(?:md|markdown|mdx)$/i;
const PAGE = /\.html?$/i;
/** Documents that need a program of their own. */
const FORMATTED = /\.(?:pdf|docx?|rtf|odt|ods|odp|xlsx?|pptx?|pages|numbers|key|epub)$/i;

/** How a file can be shown; undefined for what can only be downloaded. What claims to be text may still prove not to be. */
export function resolveKind({ filename, fileType }: { filename: string; fileType?: number | undefined }) {
  const kinds: Partial<Record<FileType, PreviewKind>> = {
    [FileType.Image]: "image",
    [FileType.Video]: "video",
    [FileType.Audio]: "audio",
    [FileType.Document]: MARKDOWN.test(filename) ? "markdown" : PAGE.test(filename) ? "page" : "text",
    [FileType.Other]: "text",
  };
  return FORMATTED.test(filename) ? undefined : kinds[inferFileType(filename, fileType)];
}
