import { Images } from "lucide-react";
import { useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { photoAlbumErrorText, type PhotoAlbum } from "#src/stores/photos/album-records.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";
import { useMediaTimeline } from "#src/stores/photos/use-media-timeline.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { albumPickOf } from "#src/utils/photos/media-converters.ts";
import { useTimelineSelection } from "../selection/use-timeline-selection.ts";
import { MediaTimelineGrid } from "../timeline/media-timeline-grid.tsx";

type AlbumPhotoPickerModalProps = { client: LocalServerClient; album: PhotoAlbum; onClose: () => void };

const TILE = 112;

/** Chooses photos and films of the library for an album. What is in it already stays so. */
export function AlbumPhotoPickerModal({ client, album, onClose }: AlbumPhotoPickerModalProps) {
  const { t } = useTranslation("content");
  const { source, moved, phase, refresh } = useMediaTimeline(client, 0);
  const { selected, setSelected, load } = useTimelineSelection(source, moved);
  const { itemsByAlbum, itemMetaByAlbum, addItems } = usePhotoAlbumStore();
  const [isBusy, setBusy] = useState(false);
  const members = itemsByAlbum.get(album.id);
  const existing = useMemo(() => new Set(members?.map(({ path }) => path)), [members]);
  const shown = useMemo(() => new Set([...existing, ...selected]), [existing, selected]);
  const isLocked = isBusy || itemMetaByAlbum.get(album.id)?.hasMore !== false;

  const select = (ids: ReadonlySet<string>) => {
    if (!isLocked) setSelected(new Set([...ids].filter((id) => !existing.has(id))));
  };
  const add = async () => {
    setBusy(true);
    try {
      // Of what wasn't loaded when it was chosen, some may be in the album.
      const items = (await load()).filter(({ path }) => !existing.has(path));
      await addItems(client, album.id, items.map(albumPickOf));
      notify.success(t("photoAlbum.toasts.addedToAlbumCount", counted(items.length)));
      onClose();
    } catch (cause) {
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.addToAlbumFailed")), { cause });
      setBusy(false);
    }
  };

  return (
    <Modal
      open
      title={t("photoAlbum.albums.pickTitle", { name: album.title })}
      width="max-w-200"
      bodyClassName="flex h-[60vh] ps-0 pe-4 pt-3"
      maskClosable={!isBusy && !selected.size}
      keyboard={!isBusy}
      closable={!isBusy}
      onClose={onClose}
      footer={
        <>
          <p role="status" className="flex-1 self-center text-footnote text-tertiary">
            {selected.size > 0 && t("photoAlbum.selected", counted(selected.size))}
          </p>
          <Button size="dialog" disabled={isLocked || !selected.size} onClick={() => void add()}>
            {t("photoAlbum.actions.addToAlbum")}
          </Button>
        </>
      }
    >
      {phase === "failed" ? (
        <DataUnavailableState className="flex-1" availability="failed" onAction={() => void refresh()} />
      ) : phase === "ready" && !source.total ? (
        <EmptyState className="flex-1" icon={Images} title={t("photoAlbum.empty.title")} />
      ) : (
        <MediaTimelineGrid
          client={client}
          source={source}
          moved={moved}
          listKey="picker"
          mode="day"
          tileSize={TILE}
          selected={shown}
          fixed={existing}
          onSelect={select}
        />
      )}
    </Modal>
  );
}
