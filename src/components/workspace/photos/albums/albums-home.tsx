import { Clapperboard, Heart, Plus, Shapes, Trash2 } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { SceneCategory } from "#src/services/local-server/domains/photos.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type AiAlbumLanding, useAiAlbumLandingData } from "#src/stores/photos/ai-landing.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";
import { favoriteSummary, usePhotoFavoritesStore } from "#src/stores/photos/favorites.ts";
import { photoCountOf } from "#src/stores/photos/people.ts";
import { usePhotoMapAlbum } from "#src/stores/photos/photo-map.ts";
import { useFilmSummary } from "#src/stores/photos/use-films.ts";
import { useRecentlyDeletedSummary } from "#src/stores/photos/use-recently-deleted.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { PhotoClusterCard } from "../people/face-card.tsx";
import { PhotoMapPreview, PhotoMapPreviewFallback } from "../photo-map/photo-map-preview.tsx";
import type { PhotoScreen } from "../photo-screens.ts";
import { AlbumCard, AlbumCover } from "./album-cover-card.tsx";
import { AlbumNameDialog } from "./album-name-dialog.tsx";
import { AlbumSection } from "./album-section.tsx";
import { categoryLabelById, useSceneCover } from "./scene-page.tsx";

type AlbumsHomeProps = { client: LocalServerClient; refreshKey: number; onOpen: (screen: PhotoScreen) => void };

/** The user's albums, those whom and what the device has found in the pictures, and where they were taken. */
export function AlbumsHome({ client, refreshKey, onOpen }: AlbumsHomeProps) {
  const { t } = useTranslation("content");
  const { albums, phase, fetch, create, addItems } = usePhotoAlbumStore();
  const favorites = usePhotoFavoritesStore();
  const [isNaming, setNaming] = useState(false);
  const [attempt, setAttempt] = useState(0);
  const reading = refreshKey + attempt;
  const deleted = useRecentlyDeletedSummary(client, reading);
  const films = useFilmSummary(client, reading);
  const sorted = useAiAlbumLandingData(client, reading);
  const { load } = favorites;
  useEffect(() => {
    if (reading < 0) return;
    void fetch(client);
    void load(client);
  }, [fetch, load, client, reading]);
  // Another window or computer may have changed them.
  useEffect(() => onFocus(() => setAttempt((before) => before + 1)), []);
  const liked = favoriteSummary(favorites, client.deviceSn);
  const amount = (count: number) => t("photoAlbum.itemCount", counted(count));
  const again = () => setAttempt((before) => before + 1);
  return (
    <div className="@container min-h-0 flex-1 scroll-body pt-3 pb-6">
      <div className="flex flex-col gap-5">
        <AlbumSection
          title={t("photoAlbum.albums.title")}
          action={
            <Button variant="ghost" size="sm" className="-me-2.5 text-secondary" onClick={() => setNaming(true)}>
              <Plus />
              {t("photoAlbum.albums.new")}
            </Button>
          }
        >
          {phase === "error" && !albums.length && (
            <DataUnavailableState availability="failed" onAction={() => void fetch(client)} />
          )}
          <Shelf>
            {albums.map(({ id, title, coverThumbnail, itemCount }) => (
              <AlbumCard
                key={id}
                client={client}
                src={coverThumbnail}
                title={title}
                subtitle={amount(itemCount)}
                onClick={() => onOpen({ kind: "album", id })}
              />
            ))}
            <AlbumCard
              client={client}
              src={liked?.newest && client.getThumbnailUrl(liked.newest, 400)}
              icon={Heart}
              title={t("photoAlbum.albums.favorites")}
              subtitle={liked ? amount(liked.total) : ""}
              onClick={() => onOpen({ kind: "favorites" })}
            />
            <AlbumCard
              client={client}
              src={undefined}
              cover={
                <AlbumCover
                  client={client}
                  src={films?.newest.map(({ path }) => client.getThumbnailUrl(path, 400))}
                  icon={Clapperboard}
                />
              }
              title={t("photoAlbum.albums.videos")}
              subtitle={films ? t("photoAlbum.albums.films", counted(films.total)) : ""}
              onClick={() => onOpen({ kind: "videos" })}
            />
          </Shelf>
        </AlbumSection>
        {sorted?.error && <SortedNotice error={sorted.error} onAgain={again} />}
        {sorted && <Faces client={client} sorted={sorted} onOpen={onOpen} />}
        <div className="grid gap-x-6 gap-y-5 @min-[860px]:grid-cols-[minmax(0,1fr)_412px]">
          <Scenes client={client} categories={sorted?.sceneCategories ?? []} onOpen={onOpen} />
          <AlbumSection
            title={t("photoAlbum.albums.more")}
            // Its place while nobody knows yet what stands before it.
            className={sorted && !sorted.sceneCategories.length ? "" : "@min-[860px]:col-start-2"}
          >
            <Shelf>
              <MapCard client={client} refreshKey={reading} onOpen={onOpen} />
              {deleted !== undefined && (
                <AlbumCard
                  client={client}
                  src={undefined}
                  icon={Trash2}
                  title={t("photoAlbum.bin.title")}
                  subtitle={amount(deleted)}
                  onClick={() => onOpen({ kind: "deleted" })}
                />
              )}
            </Shelf>
          </AlbumSection>
        </div>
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
            onOpen({ kind: "album", id });
          }}
          onClose={() => setNaming(false)}
        />
      )}
    </div>
  );
}

/** Scrolls sideways, also to what lies beyond the edge of the page. It ends at the scrollbar, or the page would scroll as well. */
const Shelf = ({ gap = "gap-3", children }: { gap?: string; children: ReactNode }) => (
  <div
    className={`-me-[calc(24px-var(--scrollbar,0px))] flex scroll-sideways overscroll-x-contain pe-[calc(24px-var(--scrollbar,0px))] [scrollbar-width:none] *:shrink-0 ${gap}`}
  >
    {children}
  </div>
);

function SortedNotice({ error, onAgain }: { error: NonNullable<AiAlbumLanding["error"]>; onAgain: () => void }) {
  const { t } = useTranslation("content");
  return (
    <p role="status" className="flex items-center gap-3 text-footnote text-tertiary">
      {t(`photoAlbum.errors.${error}`)}
      <Button variant="ghost" size="sm" onClick={onAgain}>
        {t("photoAlbum.map.again")}
      </Button>
    </p>
  );
}

type PartProps = { client: LocalServerClient; onOpen: AlbumsHomeProps["onOpen"] };

function Faces({ client, sorted, onOpen }: PartProps & { sorted: AiAlbumLanding }) {
  const { t } = useTranslation("content");
  const { humanClusters, petClusters, hasHiddenClusters } = sorted;
  const faces = [
    ...humanClusters.map((cluster) => ({ cluster, type: "human" as const })),
    ...petClusters.map((cluster) => ({ cluster, type: "pet" as const })),
  ];
  // Where nobody can say whether some are hidden, the way to them stays.
  const mayBeHidden = hasHiddenClusters.human !== false || hasHiddenClusters.pet !== false;
  if (!faces.length && !mayBeHidden) return null;
  return (
    <AlbumSection
      title={t("photoAlbum.people.title")}
      action={
        <Button
          variant="ghost"
          size="sm"
          className="-me-3 text-secondary"
          onClick={() => onOpen({ kind: "faces", showsHidden: false })}
        >
          {t("photoAlbum.albums.all")}
        </Button>
      }
    >
      <Shelf gap="gap-4">
        {faces
          .filter(({ cluster }) => photoCountOf(cluster) > 0)
          .map(({ cluster, type }) => (
            <PhotoClusterCard
              key={`${type} ${cluster.id}`}
              client={client}
              cluster={cluster}
              type={type}
              onClick={() => onOpen({ kind: "person", type, cluster })}
            />
          ))}
      </Shelf>
    </AlbumSection>
  );
}

function Scenes({ client, categories, onOpen }: PartProps & { categories: readonly SceneCategory[] }) {
  const { t } = useTranslation("content");
  if (!categories.length) return null;
  return (
    <AlbumSection title={t("photoAlbum.scene.title")}>
      <div className="grid grid-cols-2 gap-x-4">
        {categories.map((category) => (
          <SceneRow
            key={category.id}
            client={client}
            category={category}
            onClick={() => onOpen({ kind: "scene", category })}
          />
        ))}
      </div>
    </AlbumSection>
  );
}

type SceneRowProps = { client: LocalServerClient; category: SceneCategory; onClick: () => void };
function SceneRow({ client, category, onClick }: SceneRowProps) {
  const cover = useSceneCover(client.deviceSn, category);
  return (
    <button
      type="button"
      data-tooltip-disabled="true"
      className="-ms-1 flex cursor-pointer items-center gap-3 rounded-control p-1 text-start hover:bg-fill"
      onClick={onClick}
    >
      <span className="size-11 shrink-0 overflow-hidden rounded-control">
        <AlbumCover client={client} src={cover ? client.getThumbnailUrl(cover, 250) : undefined} icon={Shapes} small />
      </span>
      <span className="min-w-0">
        <span className="block truncate text-small font-medium">{categoryLabelById(category.id)}</span>
        <span className="block text-caption text-tertiary tabular-nums">{counted(category.count).amount}</span>
      </span>
    </button>
  );
}

function MapCard({ client, refreshKey, onOpen }: PartProps & { refreshKey: number }) {
  const { t } = useTranslation("content");
  const { supported, count, center, tileSource } = usePhotoMapAlbum(client, refreshKey);
  if (!supported) return null;
  return (
    <AlbumCard
      client={client}
      src={undefined}
      cover={
        center && tileSource ? <PhotoMapPreview center={center} tileSource={tileSource} /> : <PhotoMapPreviewFallback />
      }
      title={t("photoAlbum.map.title")}
      subtitle={count === undefined ? "" : t("photoAlbum.itemCount", counted(count))}
      onClick={() => onOpen({ kind: "map", restores: false })}
    />
  );
}
