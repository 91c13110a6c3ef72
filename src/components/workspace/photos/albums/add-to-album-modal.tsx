import { Plus } from "lucide-react";
import { useEffect, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { addAlbumPicksWithCount } from "#src/stores/photos/album-membership.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { albumPickOf } from "#src/utils/photos/media-converters.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { AlbumCover } from "./album-cover-card.tsx";
import { AlbumNameDialog } from "./album-name-dialog.tsx";
import { PlainButton } from "#src/components/ui/plain-button.tsx";

type AddToAlbumModalProps = {
  client: LocalServerClient;
  items: readonly MediaItem[];
  onAdded: () => void;
  onClose: () => void;
};

/** Puts pictures into an album that there is, or into a new one. */
export function AddToAlbumModal({ client, items, onAdded, onClose }: AddToAlbumModalProps) {
  const { t } = useTranslation("content");
  const { albums, phase, fetch, create, addItems } = usePhotoAlbumStore();
  const [isNaming, setNaming] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const isThere = useIsThere();
  useEffect(() => void fetch(client), [fetch, client]);

  const add = async (albumId: number) => {
    setBusy(true);
    try {
      const submit = (picks: Parameters<typeof addItems>[2]) => addItems(client, albumId, picks);
      const count = await addAlbumPicksWithCount(client, albumId, items.map(albumPickOf), submit, isThere);
      notify.success(
        count === undefined ? t("photoAlbum.toasts.added") : t("photoAlbum.toasts.addedToAlbumCount", counted(count)),
      );
      onAdded();
      onClose();
    } catch (cause) {
      if (!isThere()) return;
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.addToAlbumFailed")), { cause });
      setBusy(false);
    }
  };
  const createAndAdd = async (name: string) => {
    const id = await create(client, name);
    if (id === undefined) throw new Error(t("photoAlbum.errors.createAlbumFailed"));
    await add(id);
  };

  if (isNaming) return <AlbumNameDialog onSubmit={createAndAdd} onClose={() => setNaming(false)} />;
  return (
    <Modal open onClose={() => !isBusy && onClose()} title={t("photoAlbum.actions.addToAlbum")} width="max-w-100">
      <Button variant="outline" className="mb-3 w-full" disabled={isBusy} onClick={() => setNaming(true)}>
        <Plus />
        {t("photoAlbum.albums.new")}
      </Button>
      {!albums.length && phase === "loading" && <SkeletonText lines={3} />}
      {!albums.length && phase === "error" && (
        <DataUnavailableState availability="failed" onAction={() => void fetch(client)} />
      )}
      <ul className="-mx-2 max-h-72 overflow-y-auto">
        {albums.map(({ id, title, coverThumbnail, itemCount }) => (
          <li key={id}>
            <PlainButton
              disabled={isBusy}
              className="flex w-full cursor-pointer items-center gap-3 rounded-control p-2 text-start hover:bg-fill disabled:opacity-50"
              onClick={() => void add(id)}
            >
              <span className="size-11 shrink-0 overflow-hidden rounded-control">
                <AlbumCover client={client} src={coverThumbnail} />
              </span>
              <span className="min-w-0 flex-1 truncate text-small font-medium">{title}</span>
              <span className="text-footnote text-tertiary tabular-nums">{counted(itemCount).amount}</span>
            </PlainButton>
          </li>
        ))}
      </ul>
    </Modal>
  );
}
