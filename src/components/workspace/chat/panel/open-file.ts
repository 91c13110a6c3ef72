import { useCallback, useMemo, useRef, useState } from "react";
import type { FilePreviewOpener } from "#src/components/preview/file-preview-context.ts";
import { resolveKind } from "#src/components/preview/resolve-kind.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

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
  const requests = useRef({ last: 0, byPath: new Map<string, number>() });

  const open = useCallback<FilePreviewOpener["openFilePreview"]>(
    (path, { filename = nameOf(path), size = 0 } = {}) => {
      const client = getCurrentLocalServerClient();
      if (!client) return;
      const file = { filename, size, fileType: inferFileType(filename) };
      const inTabs = MEDIA.has(resolveKind(file)) ? undefined : tabs;
      const { current: asked } = requests;
      const request = ++asked.last;
      if (inTabs) {
        asked.byPath.set(path, request);
        inTabs.openDocument(path, file);
      } else setDialog({ path, ...file });
      const refine = async () => {
        const detail = await client.getFileDetail(path);
        if ((inTabs ? asked.byPath.get(path) : asked.last) !== request) return;
        const { path: found, size, file_type: fileType, updated_at: contentVersion } = detail;
        const known = { path: found, filename: detail.filename || filename, size, fileType, contentVersion };
        if (inTabs) inTabs.updateDocument(path, known);
        else setDialog((shown) => shown && { ...shown, ...known });
      };
      refine().catch((error: unknown) => console.warn("[ChatPanel] getFileDetail failed:", error));
    },
    [tabs],
  );
  const opener = useMemo(() => ({ openFilePreview: open }), [open]);
  const keepPlace = (initialReadingPosition: number) =>
    setDialog((shown) => shown && { ...shown, initialReadingPosition });
  return { opener, dialog, keepPlace, closeDialog: () => setDialog(undefined) };
}
