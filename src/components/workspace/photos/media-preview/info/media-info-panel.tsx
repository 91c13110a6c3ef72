import { ArrowRight, ChevronRight } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { isRecord } from "#shared/readers.ts";
import { Button } from "#src/components/ui/button.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { rootLabels } from "#src/utils/device-files/root-labels.ts";
import { formatNasFileDisplayPath } from "#src/utils/device-files/space-paths.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { askWorkspace } from "../../ask-workspace.ts";
import { mediaKindOf } from "../media-kind.ts";
import { type ImageOcrResult, ocrResultText } from "../ocr-blocks.ts";
import { mapAudioMetadata, mapPhotoCaptureMetadata, type MediaMetadataRow, mapVideoMetadata } from "./metadata.ts";

type Detail = {
  path: string;
  exif: Record<string, unknown>;
  size: number;
  /** How far the device is with reading its words. */
  reading: unknown;
};

/** What the device knows of a file beyond its list. */
function useDetail(client: LocalServerClient, path: string): Detail | undefined {
  const [detail, setDetail] = useState<Detail>();
  useEffect(() => {
    const { take, end } = ownLife();
    const read = async (): Promise<Detail> => {
      try {
        const { more, size } = await client.getFileDetail(path, true, true);
        const [exif, stages] = [more?.["exif"], more?.["pipeline"]];
        const reading = isRecord(stages) ? stages["ocr"] : undefined;
        return { path, exif: isRecord(exif) ? exif : {}, size, reading };
      } catch (error) {
        console.warn("[photos] the details of a file can't be read", error);
        return { path, exif: {}, size: 0, reading: undefined };
      }
    };
    void read().then((found) => take(found, setDetail));
    return end;
  }, [client, path]);
  return detail?.path === path ? detail : undefined;
}

type MediaInfoPanelProps = {
  client: LocalServerClient;
  item: MediaItem;
  loadImageOcr: (path: string) => Promise<ImageOcrResult>;
  /** The workspace shows the file now. */
  onContextOpened: () => void;
};

/** What is known of the picture, film or sound in view. */
export function MediaInfoPanel({ client, item, loadImageOcr, onContextOpened }: MediaInfoPanelProps) {
  const { t } = useTranslation("content");
  const kind = mediaKindOf(item);
  const detail = useDetail(client, item.path);
  const photo = mapPhotoCaptureMetadata(detail?.exif);
  const folder = formatNasFileDisplayPath(
    item.path.slice(0, item.path.lastIndexOf("/")) || "/",
    undefined,
    rootLabels(),
  );
  // The lists of some pages don't tell it.
  const bytes = item.size || (detail?.size ?? 0);
  const size = bytes > 0 ? formatBytes(bytes) : undefined;
  const { width, height } = item.extensions ?? {};
  const measures = photo.dimensions ?? (width && height ? `${width} × ${height}` : undefined);
  const rows =
    kind === "video"
      ? mapVideoMetadata(detail?.exif ?? {})
      : kind === "audio"
        ? mapAudioMetadata(detail?.exif ?? {})
        : [];
  return (
    <aside
      aria-label={t("mediaInfo.title")}
      className="flex w-70 shrink-0 flex-col gap-5 overflow-y-auto bg-surface p-5 text-footnote select-text"
    >
      <section>
        <h2 className="mb-2 text-small font-semibold">{t(`mediaInfo.about.${kind}`)}</h2>
        <dl>
          {kind === "image" && <MediaInfoRow label={t("mediaInfo.taken")} value={photo.capturedAt} />}
          <MediaInfoRow
            label={t("mediaInfo.size")}
            value={[kind === "image" ? measures : undefined, size].filter(Boolean).join(" · ") || "-"}
          />
          <MediaInfoRow label={t("mediaInfo.folder")} value={folder.replace(/^\/(?=.)/, "").replaceAll("/", " / ")} />
          {rows.map((row) => (
            <MetadataRow key={row.key} row={row} />
          ))}
        </dl>
      </section>
      {kind === "image" && <PhotoCaptureDetails key={`camera ${item.path}`} rows={photo.cameraRows} />}
      {kind === "image" && (
        <PhotoText key={`text ${item.path}`} path={item.path} load={loadImageOcr} reading={detail?.reading} />
      )}
      {(kind === "image" || kind === "video") && (
        <PhotoContextLink
          key={`link ${client.deviceSn} ${item.path}`}
          client={client}
          item={item}
          onOpened={onContextOpened}
        />
      )}
    </aside>
  );
}

const MediaInfoRow = ({ label, value }: { label: string; value: string }) => (
  <div className="flex gap-3 py-1">
    <dt className="w-20 shrink-0 text-tertiary">{label}</dt>
    <dd className="min-w-0 flex-1 text-right wrap-anywhere tabular-nums" title={value}>
      {value}
    </dd>
  </div>
);

function MetadataRow({ row: { key, value = "-", valueKey } }: { row: MediaMetadataRow }) {
  const { t } = useTranslation("content");
  return (
    <MediaInfoRow label={t(`mediaInfo.facts.${key}`)} value={valueKey ? t(`mediaInfo.words.${valueKey}`) : value} />
  );
}

function PhotoCaptureDetails({ rows }: { rows: readonly MediaMetadataRow[] }): ReactNode {
  const { t } = useTranslation("content");
  const [isOpen, setOpen] = useState(false);
  return (
    <section className="border-b border-line pb-2">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-8 w-full cursor-pointer items-center justify-between text-secondary hover:text-primary"
        onClick={() => setOpen(!isOpen)}
      >
        {t("mediaInfo.camera")}
        <ChevronRight className={`size-3.5 transition-transform ${isOpen ? "rotate-90" : ""}`} aria-hidden />
      </button>
      {isOpen && (
        <dl>
          {rows.map((row) => (
            <MetadataRow key={row.key} row={row} />
          ))}
        </dl>
      )}
    </section>
  );
}

type Text = { status: "loading" | "failed" } | { status: "ready"; text: string; isDone: boolean };

type PhotoTextProps = { path: string; load: MediaInfoPanelProps["loadImageOcr"]; reading: Detail["reading"] };

/** The words that the device has read in a photo. */
function PhotoText({ path, load, reading }: PhotoTextProps) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const [attempt, setAttempt] = useState({});
  const [answer, setAnswer] = useState<{ attempt: object; text: Text }>();
  useEffect(() => {
    const { isOver, end } = ownLife();
    const read = async (): Promise<Text> => {
      try {
        const result = await load(path);
        return { status: "ready", text: ocrResultText(result), isDone: (result.ocr_at ?? 0) > 0 };
      } catch (error) {
        console.warn("[photos] the text of a picture can't be read", error);
        return { status: "failed" };
      }
    };
    void read().then((text) => !isOver() && setAnswer({ attempt, text }));
    return end;
  }, [load, path, attempt]);
  const told: Text = answer?.attempt === attempt ? answer.text : { status: "loading" };
  const isUnread = told.status === "ready" && !told.text && !told.isDone && reading === "failed";
  const text: Text = isUnread ? { status: "failed" } : told;
  // Older devices don't say when they read a picture, and some kinds are never read.
  const isOver = reading === "done" || reading === "na";
  return (
    <section>
      <h2 className="mb-2 text-small font-semibold">{t("mediaInfo.text")}</h2>
      {text.status === "loading" && <SkeletonText lines={3} />}
      {text.status === "failed" && (
        <div className="flex items-center gap-2 text-secondary">
          {t("mediaInfo.textFailed")}
          <Button variant="outline" size="sm" onClick={() => setAttempt({})}>
            {common("retry")}
          </Button>
        </div>
      )}
      {text.status === "ready" && (
        <p className="wrap-anywhere whitespace-pre-line text-secondary">
          {text.text || t(text.isDone || isOver ? "mediaInfo.noText" : "mediaInfo.textPending")}
        </p>
      )}
    </section>
  );
}

type PhotoContextLinkProps = { client: LocalServerClient; item: MediaItem; onOpened: () => void };

/** Shows the file in its folder, in the workspace of whatever window has one. */
function PhotoContextLink({ client, item, onOpened }: PhotoContextLinkProps) {
  const { t } = useTranslation("content");
  const [isAsking, setAsking] = useState(false);
  const open = async () => {
    setAsking(true);
    const isShown = await askWorkspace(client, "context", [item]);
    setAsking(false);
    if (isShown) onOpened();
    else if (isShown === false) notify.error(t("mediaInfo.folderFailed"));
  };
  return (
    <Button
      variant="outline"
      size="sm"
      busy={isAsking}
      className="mt-auto w-full justify-between"
      onClick={() => void open()}
    >
      {t("mediaInfo.showInFolder")}
      <ArrowRight aria-hidden />
    </Button>
  );
}
