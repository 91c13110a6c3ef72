import { type MeetingExportFormat, MIME_TYPES } from "#src/utils/meetings/export/model.ts";
import { desktop } from "#src/utils/desktop.ts";
import { offerDownload } from "#src/utils/offer-download.ts";

export type ExportFile = { format: MeetingExportFormat; basename: string; bytes: Uint8Array<ArrayBuffer> };
export type SaveOutcome = "saved" | "downloaded" | "canceled" | "failed";

/** The application is older than its pages and has other rules for names and sizes. */
const OLDER: readonly string[] = ["invalid_request", "too_large"];

const blobOf = ({ bytes, format }: ExportFile) => new Blob([bytes], { type: `${MIME_TYPES[format]};charset=utf-8` });

const download = (file: ExportFile): SaveOutcome =>
  offerDownload(blobOf(file), `${file.basename}.${file.format}`) ? "downloaded" : "failed";

/** Where the user wants it. A file that couldn't be written is never said to be there. */
export async function saveMeetingFile(file: ExportFile): Promise<SaveOutcome> {
  const { saveGeneratedFile, supportsGeneratedFileFormat } = desktop() ?? {};
  if (!saveGeneratedFile || !supportsGeneratedFileFormat?.(file.format)) return download(file);
  try {
    const answer = await saveGeneratedFile(file);
    if (answer.ok) return "saved";
    if ("canceled" in answer) return "canceled";
    return OLDER.includes(answer.error) ? download(file) : "failed";
  } catch (error) {
    console.warn("[meeting] an export couldn't be saved:", error);
    return "failed";
  }
}

const asFile = (file: ExportFile) =>
  new File([blobOf(file)], `${file.basename}.${file.format}`, { type: MIME_TYPES[file.format] });

export const canShare = (file: ExportFile): boolean =>
  typeof navigator.canShare === "function" && navigator.canShare({ files: [asFile(file)] });

export const shareMeetingFile = (file: ExportFile): Promise<"shared" | "canceled" | "failed"> =>
  navigator.share({ files: [asFile(file)] }).then(
    () => "shared",
    (error: Error) => (error.name === "AbortError" ? "canceled" : "failed"),
  );
