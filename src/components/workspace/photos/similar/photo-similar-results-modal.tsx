import { SearchX } from "lucide-react";
import { useEffect, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { listSource, type MediaSource } from "#src/stores/photos/media-timeline.ts";
import { compareMediaItemDesc } from "#src/utils/photos/capture-time.ts";
import { similarHitsToItems } from "#src/utils/photos/similar.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { PhotoGrid } from "../photo-grid.tsx";

const MOST_HITS = 200;
const TILE = 128;

type PhotoSimilarResultsModalProps = { client: LocalServerClient; source: MediaItem; onClose: () => void };

/** Photos that look like another one, by their days. */
export function PhotoSimilarResultsModal({ client, source: { path }, onClose }: PhotoSimilarResultsModalProps) {
  const { t } = useTranslation("content");
  const [attempt, setAttempt] = useState(0);
  const [found, setFound] = useState<MediaSource | "failed">();
  useEffect(() => {
    const { take, end } = ownLife(() => attempt >= 0);
    const search = async () => {
      const { hits, distance_max } = await client.searchSimilarImages({ path, limit: MOST_HITS });
      take(hits, () =>
        setFound(listSource(similarHitsToItems(hits, path, distance_max).toSorted(compareMediaItemDesc))),
      );
    };
    search().catch((error: unknown) => {
      console.warn("[photos] the device can't search for what looks alike", error);
      take("failed" as const, setFound);
    });
    return end;
  }, [client, path, attempt]);

  const content = () => {
    if (found === "failed")
      return (
        <DataUnavailableState
          className="flex-1"
          availability="failed"
          onAction={() => {
            setFound(undefined);
            setAttempt(attempt + 1);
          }}
        />
      );
    if (found?.total === 0)
      return <EmptyState className="flex-1" icon={SearchX} title={t("photoAlbum.similar.none")} />;
    if (!found) return <p className="sr-only">{t("photoAlbum.similar.searching")}</p>;
    return (
      <PhotoGrid
        client={client}
        source={found}
        listKey={`similar ${path}`}
        mode="day"
        tileSize={TILE}
        onChanged={() => setAttempt((before) => before + 1)}
      />
    );
  };
  return (
    <Modal
      open
      title={t("photoAlbum.similar.title")}
      width="max-w-200"
      bodyClassName="relative flex h-[60vh] ps-0 pe-4 pt-3"
      onClose={onClose}
    >
      {content()}
    </Modal>
  );
}
