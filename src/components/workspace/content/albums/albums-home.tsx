import { Clapperboard, Heart, Plus, Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";
import { useFilmSummary } from "#src/stores/photos/use-films.ts";
import { useRecentlyDeletedSummary } from "#src/stores/photos/use-recently-deleted.ts";
import { favoriteSummary, usePhotoFavoritesStore } from "#src/stores/photos/favorites.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { AlbumCard } from "./album-cover-card.tsx";
import { AlbumNameDialog } from "./album-name-dialog.tsx";

export type OpenAlbum = number | "favorites" | "videos" | "deleted";
type AlbumsHomeProps = { client: LocalServerClient; onOpen: (album: OpenAlbum) => void };

/** The user's albums, and those that the device keeps by itself. */
export function AlbumsHome({ client, onOpen }: AlbumsHomeProps) {
  const { t } = useTranslation("content");
  const { albums, phase, fetch, create, addItems } = usePhotoAlbumStore();
  const favorites = usePhotoFavoritesStore();
  const [isNaming, setNaming] = useState(false);
  const deleted = useRecentlyDeletedSummary(client);
  const films = useFilmSummary(client);
  const { load } = favorites;
  useEffect(() => {
    void fetch(client);
    void load(client);
  }, [fetch, load, client]);
  const liked = favoriteSummary(favorites, client.deviceSn);
  const amount = (count: number) => t("photoAlbum.itemCount", counted(count));
  if (phase === "error" && !albums.length)
    return <DataUnavailableState className="flex-1" availability="failed" onAction={() => void fetch(client)} />;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-6 py-4">
      <header className="mb-3 flex h-8 items-center justify-between">
        <h2 className="text-title font-medium">{t("photoAlbum.albums.title")}</h2>
        <Button variant="ghost" size="sm" className="-me-3 text-secondary" onClick={() => setNaming(true)}>
          <Plus />
          {t("photoAlbum.albums.new")}
        </Button>
      </header>
      <div className="flex flex-wrap gap-3">
        {albums.map(({ id, title, coverThumbnail, itemCount }) => (
          <AlbumCard
            key={id}
            client={client}
            src={coverThumbnail}
            title={title}
            subtitle={amount(itemCount)}
            onClick={() => onOpen(id)}
          />
        ))}
        <AlbumCard
          client={client}
          src={liked?.newest && client.getThumbnailUrl(liked.newest, 400)}
          icon={Heart}
          title={t("photoAlbum.albums.favorites")}
          subtitle={liked ? amount(liked.total) : ""}
          onClick={() => onOpen("favorites")}
        />
        <AlbumCard
          client={client}
          src={films?.newest && client.getThumbnailUrl(films.newest.path, 400)}
          icon={Clapperboard}
          title={t("photoAlbum.albums.videos")}
          subtitle={films ? t("photoAlbum.albums.films", counted(films.total)) : ""}
          onClick={() => onOpen("videos")}
        />
        {deleted !== undefined && (
          <AlbumCard
            client={client}
            src={undefined}
            icon={Trash2}
            title={t("photoAlbum.bin.title")}
            subtitle={amount(deleted)}
            onClick={() => onOpen("deleted")}
          />
        )}
      </div>
      {isNaming && (
        <AlbumNameDialog
          client={client}
          onSubmit={async (name, picks) => {
            const id = await create(client, name);
            if (id === undefined) return;
            const created = t("photoAlbum.toasts.albumCreated", { name: name.trim() });
            try {
              await addItems(client, id, picks);
              notify.success(created);
            } catch (error) {
              // The album is there; what it lacks can be added on its page.
              console.warn("[photos] a new album got no pictures", error);
              const description = photoAlbumErrorText(error, t("photoAlbum.errors.addToAlbumFailed"));
              notify.warning(created, { description });
            }
            onOpen(id);
          }}
          onClose={() => setNaming(false)}
        />
      )}
    </div>
  );
}
