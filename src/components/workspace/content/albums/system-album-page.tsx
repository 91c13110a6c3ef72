import { Images } from "lucide-react";
import type { ReactNode } from "react";
import { FileType } from "#shared/device-files.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useFavoriteTimeline } from "#src/stores/photos/use-favorite-timeline.ts";
import { useMediaTimeline } from "#src/stores/photos/use-media-timeline.ts";
import { BackToAlbums } from "./back-to-albums.tsx";
import { PhotoGrid } from "../photo-grid.tsx";

type SystemAlbumPageProps = { client: LocalServerClient; tileSize: number; onBack: () => void };

const VIDEOS = [FileType.Video];

function SystemAlbum({ title, onBack, children }: { title: string; onBack: () => void; children: ReactNode }) {
  return (
    <>
      <header className="flex shrink-0 items-center gap-4 px-6 pt-4 pb-1">
        <BackToAlbums onBack={onBack} />
        <h2 className="truncate text-page font-semibold">{title}</h2>
      </header>
      <div className="flex min-h-0 flex-1 pe-6">{children}</div>
    </>
  );
}

function NothingHere({ title }: { title: string }) {
  return <EmptyState className="flex-1" icon={Images} title={title} />;
}

/** All films of the device. */
export function VideosPage({ client, tileSize, onBack }: SystemAlbumPageProps) {
  const { t } = useTranslation("content");
  const { source, moved, phase, refresh } = useMediaTimeline(client, 0, VIDEOS);
  const again = () => void refresh();
  return (
    <SystemAlbum title={t("photoAlbum.albums.videos")} onBack={onBack}>
      {phase === "failed" ? (
        <DataUnavailableState className="flex-1" availability="failed" onAction={again} />
      ) : phase === "ready" && !source.total ? (
        <NothingHere title={t("photoAlbum.albums.empty")} />
      ) : (
        <PhotoGrid
          client={client}
          source={source}
          moved={moved}
          listKey="videos"
          mode="day"
          tileSize={tileSize}
          onChanged={again}
        />
      )}
    </SystemAlbum>
  );
}

/** What the user has marked. */
export function FavoritesPage({ client, tileSize, onBack }: SystemAlbumPageProps) {
  const { t } = useTranslation("content");
  const { source, isRead, refresh } = useFavoriteTimeline(client);
  return (
    <SystemAlbum title={t("photoAlbum.albums.favorites")} onBack={onBack}>
      {isRead && !source.total ? (
        <NothingHere title={t("photoAlbum.albums.noFavorites")} />
      ) : (
        <PhotoGrid
          client={client}
          source={source}
          listKey="favorites"
          mode="day"
          tileSize={tileSize}
          onChanged={refresh}
        />
      )}
    </SystemAlbum>
  );
}
