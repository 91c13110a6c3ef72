import { X } from "lucide-react";
import { useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Drawer, DrawerClose, DrawerContent, DrawerTitle } from "#src/components/ui/drawer.tsx";
import { t as translate, uiLocale, useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { fileTypeLabel } from "#src/utils/device-files/kind-label.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { PIPELINE_STAGES } from "./pipeline-status.ts";
import { mediaKindOf, MetadataSection } from "#src/components/workspace/photos/index.ts";
import { useShownPlace } from "../shown-place.ts";
import { DetailLoadError, DocumentRetryButton, PipelineSection, Row } from "./detail-sections.tsx";
import { useFileDetail } from "./use-file-detail.ts";
import { momentText } from "#src/utils/moment-text.ts";

type FileDetailDrawerProps = { item: NasFileItem | null; client: LocalServerClient | null; onClose: () => void };

/** Everything about one entry, beside the list that it comes from. */
export function FileDetailDrawer({ item, client, onClose }: FileDetailDrawerProps) {
  const [shown, setShown] = useState(item);
  if (item && item !== shown) setShown(item);
  return (
    <Drawer open={item !== null && client !== null} onOpenChange={(open) => !open && onClose()} direction="right">
      <DrawerContent className="flex w-90 max-w-full flex-col gap-6 overflow-y-auto p-6">
        {shown && client && <FileDetails key={shown.path} item={shown} client={client} />}
      </DrawerContent>
    </Drawer>
  );
}

function FileDetails({ item, client }: { item: NasFileItem; client: LocalServerClient }) {
  const { t } = useTranslation(["content", "common"]);
  const { detail, pipeline, location, exif, loading, degraded, folderStat, folderStatFailed, retry } = useFileDetail(
    item,
    client,
  );
  const kind = mediaKindOf(detail);
  const { spaces } = useNasSpaces();
  const shownPlace = useShownPlace(spaces);
  const date = (seconds: number | undefined) => (seconds ? momentText(seconds * 1000) : undefined);
  const amount = (count: number) => ({ count, shown: count.toLocaleString(uiLocale()) });
  const size = detail.is_dir
    ? folderStat && formatBytes(folderStat.stat.total_size)
    : !detail.stat_skipped && formatBytes(detail.size);
  const content =
    folderStat &&
    t("fileDetail.holds", {
      files: t("fileDetail.files", amount(folderStat.stat.total_files)),
      folders: t("fileDetail.folders", amount(folderStat.stat.total_dirs)),
    });
  const rows = [
    [t("fileDetail.kind"), detail.is_dir ? t("types.folder") : fileTypeLabel(detail, translate)],
    [t("fileDetail.size"), folderStatFailed ? t("fileDetail.notCounted") : size || t("fileDetail.counting")],
    [t("fileDetail.content"), content],
    [t("fileDetail.place"), shownPlace(detail.path)],
    [t("fileDetail.address"), location.address],
    [t("fileDetail.coordinates"), location.coordinates],
    [t("fileDetail.changed"), date(detail.mtime || detail.updated_at)],
    [t("fileDetail.created"), date(detail.btime || detail.created_at)],
  ] as const;
  const stages = PIPELINE_STAGES.filter((stage) => pipeline?.[stage] !== undefined);
  return (
    <>
      <header className="-my-1.5 flex items-start gap-2.5">
        <span className="grid h-8 shrink-0 place-items-center text-rest">
          <FileTypeIcon name={detail.filename} fileType={detail.file_type} size={16} />
        </span>
        <DrawerTitle className="min-w-0 flex-1 py-1.5">{detail.filename}</DrawerTitle>
        <DrawerClose asChild>
          <Button variant="ghost" size="toolbar-icon" className="-mr-2" aria-label={t("common:close")}>
            <X />
          </Button>
        </DrawerClose>
      </header>
      <dl aria-busy={loading}>
        {rows.map(([label, value]) => value && <Row key={label} label={label} value={value} />)}
      </dl>
      {degraded && <DetailLoadError onRetry={retry} />}
      {exif && kind !== "file" && !detail.is_dir && <MetadataSection kind={kind} exif={exif} Row={Row} />}
      {pipeline && stages.length > 0 && <PipelineSection stages={stages} pipeline={pipeline} />}
      {pipeline?.["retryable"] === true && (
        <DocumentRetryButton client={client} path={detail.path} onAccepted={retry} />
      )}
    </>
  );
}
