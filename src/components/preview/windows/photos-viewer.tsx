import { Images, Play } from "lucide-react";
import { useEffect, useState } from "react";
import { FileType } from "#shared/device-files.ts";
import { type MediaItem, mediaItem } from "#shared/media-item.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { FileTypeIcon } from "#src/components/workspace/content/file-type-icon.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { DevicePicture } from "../device-picture.tsx";
import { useWayToDevice } from "./use-way-to-device.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

type Photos = MediaItem[];
const NEWEST = 500;
const SMALL = 250;
const TILES = "grid grid-cols-[repeat(auto-fill,minmax(160px,1fr))] gap-2 p-5";
const TILE = "relative aspect-square overflow-hidden rounded-control bg-fill";

/** The newest pictures and films of a device. Each opens in the window for media. */
export function PhotosViewer({ title, client: opened }: { title: string; client: LocalServerClient }) {
  const client = useWayToDevice(opened);
  const [attempt, setAttempt] = useState(0);
  return (
    <ViewerFrame title={title}>
      <Newest key={attempt} client={client} onRetry={() => setAttempt(attempt + 1)} />
    </ViewerFrame>
  );
}

function Newest({ client, onRetry }: { client: LocalServerClient; onRetry: () => void }) {
  const { t } = useTranslation();
  const [photos, setPhotos] = useState<Photos | "failed">();
  useEffect(() => {
    let isWanted = true;
    const list = async () => {
      await client.ensureAuth();
      const { items } = await client.getMediaTimeline({ types: [FileType.Image, FileType.Video], size: NEWEST });
      return items.flatMap((item) => mediaItem(item) ?? []);
    };
    const fail = (error: unknown) => {
      console.warn("[preview] the photos can't be listed", error);
      return "failed" as const;
    };
    void list()
      .catch(fail)
      .then((found) => isWanted && setPhotos(found));
    return () => {
      isWanted = false;
    };
  }, [client]);

  if (photos === "failed") return <DataUnavailableState className="h-full" availability="failed" onAction={onRetry} />;
  if (photos?.length === 0) return <EmptyState className="h-full" icon={Images} title={t("preview.noPhotos")} />;
  return (
    <ul className={`h-full content-start overflow-y-auto ${TILES}`}>
      {photos
        ? photos.map((photo, at) => <Photo key={photo.path} client={client} photos={photos} at={at} />)
        : Array.from({ length: 24 }, (_, at) => <Skeleton key={at} className={TILE} />)}
    </ul>
  );
}

function Photo({ client, photos, at }: { client: LocalServerClient; photos: Photos; at: number }) {
  const photo = photos[at];
  /** Without a small picture of it, its name has to do. */
  const [broken, setBroken] = useState<string>();
  if (!photo) return null;
  const { baseUrl, deviceSn } = client;
  const thumbnail = client.getThumbnailUrl(photo.path, SMALL);
  const open = () => {
    const media = { mode: "media" as const, baseUrl, deviceSn, items: photos, initialIndex: at };
    void desktop()?.previewWindow?.open?.(media);
  };
  return (
    <li style={{ contentVisibility: "auto" }}>
      <button
        type="button"
        aria-label={photo.filename}
        className={`block w-full cursor-pointer ${TILE}`}
        onClick={open}
      >
        {broken === thumbnail ? (
          <span className="grid size-full place-items-center content-center gap-2 px-3 text-footnote text-secondary">
            <FileTypeIcon name={photo.filename} fileType={photo.file_type} size={20} />
            <span className="max-w-full truncate">{photo.filename}</span>
          </span>
        ) : (
          <DevicePicture
            src={thumbnail}
            client={client}
            loading="lazy"
            className="size-full object-cover"
            onError={() => setBroken(thumbnail)}
          />
        )}
        {photo.file_type === FileType.Video && broken !== thumbnail && (
          <Play className="absolute right-2 bottom-2 size-5 fill-current text-on-brand" aria-hidden />
        )}
      </button>
    </li>
  );
}
