import { useCallback, useMemo, useState } from "react";
import type { FilePreviewOpener } from "#src/components/preview/file-preview-context.ts";
import { resolveKind } from "#src/components/preview/resolve-kind.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";
import { type NewestQuestion, newestQuestion } from "#src/utils/session/index.ts";

type OpenedFile = { path: string; filename: string; size: number; fileType: number; contentVersion?: number };
/** The reader's place outlives a time without the device. */
type FileInDialog = OpenedFile & { initialReadingPosition?: number };

/** What stands beside the chat, as far as files come there. */
type DocumentTabs = {
  openDocument: (path: string, details: Omit<OpenedFile, "path">) => void;
  updateDocument: (path: string, details: OpenedFile) => void;
};

/** Pictures, films and sounds are looked at by themselves, not read beside something. */
const MEDIA: ReadonlySet<string | undefined> = new Set(["image", "video", "audio"]);
const nameOf = (path: string) => path.split("/").findLast(Boolean) ?? path;

/**
 * Opens files that a conversation names: documents beside it, pictures, films and sounds over it. A file opens at once
 * with what is known of it; the device's answer follows.
 */
export function useOpenFile(tabs: DocumentTabs | undefined) {
  const [dialog, setDialog] = useState<FileInDialog>();
  /** One for each file beside the chat, and one for the dialog. */
  const [questions] = useState(() => new Map<string | undefined, NewestQuestion>());

  const open = useCallback<FilePreviewOpener["openFilePreview"]>(
    (path, { filename = nameOf(path), size = 0 } = {}) => {
      const client = getCurrentLocalServerClient();
      if (!client) return;
      const file = { filename, size, fileType: inferFileType(filename) };
      const inTabs = MEDIA.has(resolveKind(file)) ? undefined : tabs;
      const place = inTabs && path;
      const question = questions.get(place) ?? newestQuestion();
      questions.set(place, question);
      if (inTabs) inTabs.openDocument(path, file);
      else setDialog({ path, ...file });
      const refine = async (isNewest: () => boolean) => {
        const detail = await client.getFileDetail(path);
        if (!isNewest()) return;
        const { path: found, size, file_type: fileType, updated_at: contentVersion } = detail;
        const known = { path: found, filename: detail.filename || filename, size, fileType, contentVersion };
        if (inTabs) inTabs.updateDocument(path, known);
        else setDialog((shown) => shown && { ...shown, ...known });
      };
      question.ask(refine).catch((error: unknown) => console.warn("[ChatPanel] getFileDetail failed:", error));
    },
    [tabs, questions],
  );
  const opener = useMemo(() => ({ openFilePreview: open }), [open]);
  const keepPlace = (initialReadingPosition: number) =>
    setDialog((shown) => shown && { ...shown, initialReadingPosition });
  return { opener, dialog, keepPlace, closeDialog: () => setDialog(undefined) };
}
