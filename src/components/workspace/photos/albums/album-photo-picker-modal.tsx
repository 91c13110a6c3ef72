import { Images } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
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
import { type AlbumPick, albumPickOf } from "#src/utils/photos/media-converters.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { withoutThose } from "#src/utils/without-those.ts";
import { useTimelineSelection } from "../selection/use-timeline-selection.ts";
import { MediaTimelineGrid } from "../timeline/media-timeline-grid.tsx";

type AlbumPhotoPickerModalProps = {
  client: LocalServerClient;
  onClose: () => void;
} & ({ album: PhotoAlbum } | { album?: undefined; onPick: (picks: AlbumPick[]) => void });

const TILE = 112;
const NOBODY: ReadonlySet<string> = new Set();

/**
 * Chooses photos and films of the library for an album. What is in it already stays so. For an album that is still being
 * made, whoever makes it gets what was chosen.
 */
export function AlbumPhotoPickerModal(props: AlbumPhotoPickerModalProps) {
  const { client, album, onClose } = props;
  const { t } = useTranslation("content");
  const { source, moved, phase, refresh } = useMediaTimeline(client, 0);
  const { selected, setSelected, load } = useTimelineSelection(source, moved);
  const { itemsByAlbum, itemMetaByAlbum, addItems, ensureAllAlbumItems } = usePhotoAlbumStore();
  const [isBusy, setBusy] = useState(false);
  const [reading, setReading] = useState({ attempt: 0, hasFailed: false });
  const albumId = album?.id;
  const { attempt } = reading;
  useEffect(() => {
    if (albumId === undefined) return undefined;
    const { take, end } = ownLife(() => attempt >= 0);
    // Nobody can choose before it is known what the album has.
    ensureAllAlbumItems(client, albumId).catch((error: unknown) => {
      console.warn("[photos] an album can't be read", error);
      take({ attempt, hasFailed: true }, setReading);
    });
    return end;
  }, [ensureAllAlbumItems, client, albumId, attempt]);
  const members = album && itemsByAlbum.get(album.id);
  const existing = useMemo(() => (members ? new Set(members.map(({ path }) => path)) : NOBODY), [members]);
  const shown = useMemo(() => new Set([...existing, ...selected]), [existing, selected]);
  const isLocked = isBusy || (album !== undefined && itemMetaByAlbum.get(album.id)?.hasMore !== false);

  const select = (ids: ReadonlySet<string>) => {
    if (!isLocked) setSelected(withoutThose(ids, existing));
  };
  const add = async () => {
    setBusy(true);
    try {
      // Of what wasn't loaded when it was chosen, some may be in the album.
      const items = (await load()).filter(({ path }) => !existing.has(path));
      const picks = items.map(albumPickOf);
      if (props.album) {
        await addItems(client, props.album.id, picks);
        notify.success(t("photoAlbum.toasts.addedToAlbumCount", counted(items.length)));
      } else props.onPick(picks);
      onClose();
    } catch (cause) {
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.addToAlbumFailed")), { cause });
      setBusy(false);
    }
  };

  return (
    <Modal
      open
      title={album ? t("photoAlbum.albums.pickTitle", { name: album.title }) : t("photoAlbum.albums.choose")}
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
            {t(album ? "photoAlbum.actions.addToAlbum" : "photoAlbum.albums.take")}
          </Button>
        </>
      }
    >
      {phase === "failed" || reading.hasFailed ? (
        <DataUnavailableState
          className="flex-1"
          availability="failed"
          onAction={() => {
            if (phase === "failed") void refresh();
            setReading({ attempt: attempt + 1, hasFailed: false });
          }}
        />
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
