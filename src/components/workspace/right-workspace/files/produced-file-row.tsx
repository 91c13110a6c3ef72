import { Download } from "lucide-react";
import { useId } from "react";
import { FileType } from "#shared/device-files.ts";
import { PictureOr } from "#src/components/preview/device-picture.tsx";
import { useFilePreview } from "#src/components/preview/file-preview-context.ts";
import { useDownload } from "#src/components/preview/use-download.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useDeviceThumbnail } from "#src/components/workspace/chat-content/media/use-device-thumbnail.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { dragItemsToNasItems, writeContextTreeDrag } from "#src/components/workspace/files/index.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatRelativeTime } from "#src/utils/chat/converters/relative-time.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { madeAt, type ProducedFile } from "#src/utils/chat-text/produced-files-view.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { categoryOf } from "./filters.ts";

type ProducedFileRowProps = { client: LocalServerClient; file: ProducedFile };

export function ProducedFileRow({ client, file: { path, name, size, mtime } }: ProducedFileRowProps) {
  const { t } = useTranslation();
  const nameId = useId();
  const preview = useFilePreview();
  const { isSaving, save } = useDownload(client, path, name);
  return (
    <li className="group relative flex items-center rounded-control hover:bg-fill/60">
      <button
        type="button"
        title={path}
        disabled={!preview}
        draggable
        onDragStart={({ dataTransfer }) => {
          const { result } = useConnectionStore.getState();
          const fileType = categoryOf(name) === "image" ? FileType.Image : FileType.Other;
          const dragged = dragItemsToNasItems([{ path, name, isDir: false, fileType }]);
          if (result) writeContextTreeDrag(dataTransfer, result.deviceSn, dragged, false);
        }}
        className="flex min-w-0 flex-1 cursor-pointer items-center gap-3 rounded-control py-1.5 pr-10 pl-2 text-left"
        onClick={() => preview?.openFilePreview(path, { filename: name, size })}
      >
        <Thumbnail client={client} path={path} name={name} mtime={mtime} />
        <span className="grid min-w-0">
          <span id={nameId} className="truncate text-small font-medium">
            {name}
          </span>
          <span className="truncate text-caption text-tertiary tabular-nums">
            {[size > 0 && formatBytes(size), formatRelativeTime(madeAt(mtime))].filter(Boolean).join(" · ")}
          </span>
        </span>
      </button>
      <IconTooltipButton
        label={t("download.label")}
        aria-describedby={nameId}
        busy={isSaving}
        className="absolute right-1.5 grid size-8 cursor-pointer place-items-center rounded-control text-secondary shown-near group-focus-within:opacity-100 group-hover:opacity-100 hover:bg-fill-active hover:text-primary"
        onClick={save}
      >
        <Download className="size-4" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </li>
  );
}

const SMALL = 120;

function Thumbnail({ client, path, name, mtime }: { client: LocalServerClient } & Omit<ProducedFile, "size">) {
  const isPicture = categoryOf(name) === "image";
  const address = useDeviceThumbnail(client, isPicture ? path : undefined, SMALL, mtime);
  return (
    <span className="grid size-10 shrink-0 place-items-center overflow-hidden rounded-control bg-fill">
      <PictureOr
        src={address}
        loading="lazy"
        className="size-full object-cover"
        instead={<FileTypeIcon name={name} size={18} />}
      />
    </span>
  );
}
