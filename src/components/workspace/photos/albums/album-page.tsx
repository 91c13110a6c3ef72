import { BookImage, Ellipsis, Images, ImageUp, Pencil, Plus, Trash2 } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";
import { listSource } from "#src/stores/photos/media-timeline.ts";
import { compareMediaItemDesc } from "#src/utils/photos/capture-time.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { albumItemsToMediaItems } from "#src/utils/photos/media-converters.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { type DetailPageProps, PhotoDetail } from "../detail/photo-detail.tsx";
import { AlbumCover } from "./album-cover-card.tsx";
import { PhotoPickerOf } from "../photo-picker.tsx";
import { AlbumPhotoPickerModal } from "./album-photo-picker-modal.tsx";
import { AlbumNameDialog } from "./album-name-dialog.tsx";
import { useAlbumNews } from "./use-album-news.ts";
import { usePhotoUpload } from "./use-photo-upload.tsx";

type AlbumPageProps = DetailPageProps & { albumId: number };

/** One album: its pictures by day, and what can be done with it. */
export function AlbumPage({ client, albumId, tileSize, refreshKey = 0, onBack, ...page }: AlbumPageProps) {
  const { t } = useTranslation("content");
  const confirm = useConfirm();
  const isThere = useIsThere();
  const store = usePhotoAlbumStore();
  const { ensureAllAlbumItems, fetch } = store;
  const album = store.albums.find(({ id }) => id === albumId);
  /** Another window or computer has deleted it. */
  const isGone = !album && store.phase === "idle" && store.itemCacheDeviceSn === client.deviceSn;
  // They come as they were added, not by their day: one by one they would push away what is looked at.
  const isWhole = store.itemMetaByAlbum.get(albumId)?.hasMore === false;
  const members = isWhole ? store.itemsByAlbum.get(albumId) : undefined;
  const [isRenaming, setRenaming] = useState(false);
  const [isPicking, setPicking] = useState(false);
  const [isChoosingCover, setChoosingCover] = useState(false);
  const [failure, setFailure] = useState<{ attempt: number; isOver: boolean }>({ attempt: 0, isOver: true });
  const source = useMemo(
    () => listSource(albumItemsToMediaItems(members ?? []).toSorted(compareMediaItemDesc)),
    [members],
  );
  const { attempt } = failure;
  useEffect(() => {
    const { isOver, end } = ownLife(() => attempt + refreshKey >= 0);
    // Something may have come since it was last looked at.
    ensureAllAlbumItems(client, albumId, { anew: true }).catch((error: unknown) => {
      console.warn("[photos] an album can't be read", error);
      if (!isOver()) setFailure({ attempt, isOver: false });
    });
    return end;
  }, [ensureAllAlbumItems, client, albumId, attempt, refreshKey]);
  // Another window or computer may have changed it.
  useAlbumNews(client, albumId);

  const tell = (cause: unknown) =>
    notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.operationFailed")), { cause });
  const reload = () => {
    void fetch(client);
    ensureAllAlbumItems(client, albumId, { anew: true }).catch(tell);
  };
  const setCover = (item: MediaItem) =>
    store
      .setCover(client, albumId, item.path, item.file_type === 2 ? "video" : "image")
      .then(() => notify.success(t("photoAlbum.toasts.coverSet")), tell);
  const upload = usePhotoUpload({ client, albumId, onUploaded: reload });
  const act = async (key: string) => {
    if (key === "rename") return setRenaming(true);
    if (key === "cover") return setChoosingCover(true);
    const isWanted = await confirm({
      title: t("photoAlbum.albums.deleteTitle", { name: album?.title }),
      description: t("photoAlbum.albums.deleteDescription"),
      confirmLabel: t("photoAlbum.albums.delete"),
      tone: "destructive",
    });
    // Whoever has gone on to something else meanwhile stays there.
    if (isWanted) await store.remove(client, albumId).then(() => isThere() && onBack(), tell);
    return undefined;
  };

  const cover = album?.coverThumbnailLarge ?? album?.coverThumbnail;
  const adding = (
    <Dropdown
      placement="bottomRight"
      items={[
        { key: "library", label: t("photoAlbum.albums.fromLibrary"), icon: <Images /> },
        { key: "computer", label: t("photoAlbum.albums.fromComputer"), icon: <ImageUp /> },
      ]}
      onSelect={(key) => (key === "library" ? setPicking(true) : upload.choose())}
    >
      <Button variant="outline" size="sm">
        <Plus />
        {t("photoAlbum.upload.title")}
      </Button>
    </Dropdown>
  );
  const instead = isGone ? (
    <EmptyState className="flex-1" icon={Images} title={t("photoAlbum.errors.albumGone")} />
  ) : source.total ? undefined : !failure.isOver ? (
    <DataUnavailableState
      className="flex-1"
      availability="failed"
      onAction={() => setFailure({ attempt: attempt + 1, isOver: true })}
    />
  ) : members ? (
    <EmptyState
      className="flex-1"
      icon={Images}
      title={t("photoAlbum.albums.empty")}
      description={t("photoAlbum.albums.emptyDescription")}
      action={adding}
    />
  ) : undefined;
  return (
    <>
      <PhotoDetail
        {...page}
        client={client}
        onBack={onBack}
        renderPortrait={() => <AlbumCover client={client} src={cover} />}
        backdrop={cover}
        name={album?.title ?? ""}
        onRename={isGone ? undefined : () => setRenaming(true)}
        subtitle={album ? t("photoAlbum.itemCount", counted(album.itemCount)) : ""}
        actions={
          !isGone && (
            <>
              {(source.total > 0 || !members) && adding}
              <Dropdown
                placement="bottomRight"
                items={[
                  { key: "rename", label: t("photoAlbum.albums.rename"), icon: <Pencil /> },
                  ...(source.total > 0
                    ? [{ key: "cover", label: t("photoAlbum.albums.cover"), icon: <BookImage /> }]
                    : []),
                  { key: "delete", label: t("photoAlbum.albums.delete"), icon: <Trash2 />, danger: true },
                ]}
                onSelect={(key) => void act(key)}
              >
                <Button variant="ghost" size="icon-sm" aria-label={t("photoAlbum.albums.actions")}>
                  <Ellipsis className="size-4.5" />
                </Button>
              </Dropdown>
            </>
          )
        }
        instead={instead}
        grid={{
          source,
          listKey: `album ${albumId}`,
          mode: "day",
          tileSize,
          onChanged: reload,
          onRemoveFromAlbum: async (items) => {
            try {
              const paths = items.map(({ path }) => path);
              await store.removeItems(client, albumId, paths);
              return true;
            } catch (cause) {
              tell(cause);
              return false;
            }
          },
          onSetCover: setCover,
        }}
      />
      {upload.element}
      {isPicking && album && (
        <AlbumPhotoPickerModal
          client={client}
          album={album}
          onClose={() => {
            setPicking(false);
            reload();
          }}
        />
      )}
      {isChoosingCover && (
        <PhotoPickerOf
          client={client}
          title={t("photoAlbum.albums.cover")}
          source={source}
          onPick={(item) => {
            setChoosingCover(false);
            void setCover(item);
          }}
          onClose={() => setChoosingCover(false)}
        />
      )}
      {isRenaming && (
        <AlbumNameDialog
          name={album?.title}
          onSubmit={(name) => store.rename(client, albumId, name)}
          onClose={() => setRenaming(false)}
        />
      )}
    </>
  );
}
