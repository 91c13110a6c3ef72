import { ChevronLeft, ChevronRight } from "lucide-react";
import { useEffect, useState } from "react";
import type { ViewerPayload } from "#shared/bridge/preview-calls.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { DownloadButton } from "../download-button.tsx";
import { FileHeading, FilePreviewContent } from "../file-preview-content.tsx";
import { ViewerFrame } from "./viewer-frame.tsx";

type MediaViewerProps = Extract<ViewerPayload, { mode: "media" }> & { client: LocalServerClient };

/** Pictures, films and sound of a list, one at a time. */
export function MediaViewer({ client, items, initialIndex }: MediaViewerProps) {
  const { t } = useTranslation();
  const [at, setAt] = useState(Math.min(initialIndex, items.length - 1));
  useEffect(() => {
    const turn = ({ key, target }: KeyboardEvent) => {
      const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
      // A player moves within its own film.
      if (step && !(target instanceof HTMLMediaElement))
        setAt((now) => Math.max(0, Math.min(now + step, items.length - 1)));
    };
    addEventListener("keydown", turn);
    return () => removeEventListener("keydown", turn);
  }, [items]);

  const item = items[at];
  if (!item) return <ViewerFrame title="Morvane Tolv">{null}</ViewerFrame>;
  const file = { client, path: item.path, filename: item.filename, size: item.size, fileType: item.file_type };
  const stepTo = (to: number, label: string, Icon: typeof ChevronLeft) => (
    <Button variant="ghost" size="toolbar-icon" aria-label={label} disabled={!items[to]} onClick={() => setAt(to)}>
      <Icon aria-hidden />
    </Button>
  );
  return (
    <ViewerFrame
      title={file.filename}
      heading={<FileHeading {...file} />}
      actions={
        <>
          {items.length > 1 && (
            <>
              {stepTo(at - 1, t("preview.previous"), ChevronLeft)}
              <span className="text-footnote text-secondary tabular-nums">{`${at + 1} / ${items.length}`}</span>
              {stepTo(at + 1, t("preview.next"), ChevronRight)}
            </>
          )}
          <DownloadButton key={file.path} {...file} />
        </>
      }
    >
      <FilePreviewContent bare {...file} />
    </ViewerFrame>
  );
}
