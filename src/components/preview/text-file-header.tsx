import { FileTypeIcon } from "./file-type-icon.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { DownloadButton } from "./download-button.tsx";
import type { KindInputs } from "./kinds/kind-inputs.ts";

type TextFileHeaderProps = Pick<KindInputs, "path" | "filename" | "size" | "client"> & {
  /** In seconds. */
  createdAt?: number | undefined;
};

/** Names a text above its first line, where nothing else around it does. */
export function TextFileHeader({ createdAt, size = 0, ...file }: TextFileHeaderProps) {
  return (
    <header data-preview-find-ignore="" className="mb-6 flex items-center gap-3 border-b border-line pb-4">
      <FileTypeIcon name={file.filename} size={32} />
      <div className="min-w-0 flex-1">
        <p className="truncate text-small font-medium" title={file.filename}>
          {file.filename}
        </p>
        <p className="flex gap-1.5 text-footnote text-tertiary tabular-nums">
          {formatBytes(size)}
          <Created at={createdAt} />
        </p>
      </div>
      <DownloadButton {...file} />
    </header>
  );
}

function Created({ at = 0 }: { at: number | undefined }) {
  const { t } = useTranslation();
  const time = new Date(at * 1000);
  if (!(at > 0) || Number.isNaN(time.getTime())) return null;
  const label = t("preview.created", { time: momentText(time) });
  return (
    <>
      <span aria-hidden>·</span>
      <time dateTime={time.toISOString()} title={label}>
        {label}
      </time>
    </>
  );
}
