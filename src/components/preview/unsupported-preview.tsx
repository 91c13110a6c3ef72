import { Download } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { Empty, EmptyTitle } from "#src/components/ui/empty.tsx";
import { FileTypeIcon } from "./file-type-icon.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { KindInputs } from "./kinds/kind-inputs.ts";
import { useDownload } from "./use-download.ts";

type UnsupportedPreviewProps = KindInputs & { reason?: "thisType" | "locked" | "damaged" | "tooLarge" };

/** For files that only other programs can show, if any. */
export function UnsupportedPreview({
  client,
  path,
  filename,
  fileType,
  size,
  reason = "thisType",
}: UnsupportedPreviewProps) {
  const { t } = useTranslation();
  const { isSaving, save } = useDownload(client, path, filename);
  return (
    <Empty className="h-full">
      <FileTypeIcon name={filename} size={64} {...(fileType !== undefined && { fileType })} />
      <EmptyTitle className="mt-4">{t(size === 0 ? "preview.empty" : `preview.unsupported.${reason}`)}</EmptyTitle>
      <Button variant="outline" className="mt-4" busy={isSaving} onClick={save}>
        <Download className="size-4" strokeWidth={1.75} aria-hidden />
        {t("download.label")}
      </Button>
    </Empty>
  );
}
