import { Check, CircleAlert, LoaderCircle } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";
import { addUploaded, type PhotoUploadRow, uploadPhotoFiles } from "#src/stores/photos/photo-uploads.ts";
import type { AlbumPick } from "#src/utils/photos/media-converters.ts";
import { isInvalidMediaUploadError } from "#src/utils/task-center-errors/index.ts";

type Run = {
  files: readonly File[];
  rows: readonly PhotoUploadRow[];
  isBusy: boolean;
  failure?: unknown;
};

/** An upload by the page. It ends with what asked for it. */
export function usePageUpload(client: LocalServerClient, albumId: number | undefined) {
  const { addItems } = usePhotoAlbumStore();
  const [run, setRun] = useState<Run>();
  const stop = useRef<AbortController>(undefined);
  useEffect(() => () => stop.current?.abort(), []);

  const change = (part: Partial<Run>) => setRun((before) => before && { ...before, ...part });
  const onRow = (at: number, row: PhotoUploadRow) =>
    setRun((before) => before && { ...before, rows: before.rows.with(at, row) });
  const add = albumId === undefined ? undefined : (pick: AlbumPick) => addItems(client, albumId, [pick]);

  const end = () => {
    stop.current?.abort();
    setRun(undefined);
  };
  const start = async (files: readonly File[]) => {
    const own = new AbortController();
    stop.current = own;
    const { signal } = own;
    setRun({ files, rows: files.map(() => ({ phase: "waiting" })), isBusy: true });
    try {
      await uploadPhotoFiles(client, { files, signal, add, onRow, cancel: end, again: (left) => void start(left) });
    } catch (failure) {
      if (!signal.aborted) change({ failure });
    }
    if (!signal.aborted) change({ isBusy: false });
  };

  return {
    run,
    start,
    /** Only the last step of those that are on the device. */
    again: async () => {
      const signal = stop.current?.signal;
      if (!signal || !run || run.isBusy) return;
      change({ isBusy: true });
      for (const [at, { phase, pick }] of run.rows.entries())
        if (phase === "member-error" && pick && !signal.aborted) await addUploaded(pick, { signal, onRow }, at, add);
      if (!signal.aborted) change({ isBusy: false });
    },
    end,
  };
}

const MARKS = { done: Check, "upload-error": CircleAlert, "member-error": CircleAlert };

type PhotoUploadModalProps = Run & { onAgain: () => Promise<void>; onClose: () => void };

/** Says of each file what became of it. */
export function PhotoUploadModal({ files, rows, isBusy, failure, onAgain, onClose }: PhotoUploadModalProps) {
  const { t } = useTranslation("content");
  const tell = (error: unknown) =>
    isInvalidMediaUploadError(error)
      ? t("photoAlbum.upload.notMedia")
      : photoAlbumErrorText(error, t("photoAlbum.errors.operationFailed"));

  return (
    <Modal
      open
      title={t("photoAlbum.upload.title")}
      width="max-w-110"
      maskClosable={!isBusy}
      keyboard={!isBusy}
      closable={!isBusy}
      onClose={onClose}
      footer={
        <div className="flex justify-end gap-2">
          {rows.some(({ phase }) => phase === "member-error") && (
            <Button variant="outline" size="dialog" disabled={isBusy} onClick={() => void onAgain()}>
              {t("photoAlbum.upload.again")}
            </Button>
          )}
          <Button variant={isBusy ? "outline" : "default"} size="dialog" onClick={onClose}>
            {t(isBusy ? "photoAlbum.upload.stop" : "photoAlbum.upload.close")}
          </Button>
        </div>
      }
    >
      {failure !== undefined && <p className="mb-3 text-small text-error">{tell(failure)}</p>}
      <ul className="max-h-72 overflow-y-auto">
        {rows.map(({ phase, error }, at) => {
          const Mark = phase in MARKS ? MARKS[phase as keyof typeof MARKS] : LoaderCircle;
          return (
            <li key={at} className="flex items-center gap-3 py-2 text-small">
              <Mark
                aria-hidden
                className={phase === "waiting" ? "invisible size-4" : "size-4 shrink-0 text-secondary"}
              />
              <span className="min-w-0 flex-1">
                <span dir="auto" className="block truncate">
                  {files[at]?.name}
                </span>
                {error !== undefined && <span className="block text-footnote text-error">{tell(error)}</span>}
              </span>
              <span className="text-footnote text-tertiary">{t(`photoAlbum.upload.${phase}`)}</span>
            </li>
          );
        })}
      </ul>
    </Modal>
  );
}
