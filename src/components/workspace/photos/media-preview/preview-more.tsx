import { BookImage, Copy, Ellipsis, FolderInput, Images } from "lucide-react";
import { useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isTaken, runClipboardOp } from "#src/stores/device-files/file-operations.ts";

const AddToAlbumModal = laterComponent(async () => (await import("../albums/add-to-album-modal.tsx")).AddToAlbumModal);
const FolderPickerModal = laterComponent(
  async () => (await import("#src/components/workspace/picker/folder-picker-modal.tsx")).FolderPickerModal,
);
const PhotoSimilarResultsModal = laterComponent(
  async () => (await import("../similar/photo-similar-results-modal.tsx")).PhotoSimilarResultsModal,
);

type PreviewMoreProps = {
  client: LocalServerClient;
  item: MediaItem;
  /** The device finds what looks like it. */
  canSearch: boolean;
  /** It lies in another folder now. */
  onMoved: () => void;
};

/** What else can be done with the picture in view. */
export function PreviewMore({ client, item, canSearch, onMoved }: PreviewMoreProps) {
  const { t } = useTranslation("content");
  const [open, setOpen] = useState<string>();
  const close = () => setOpen(undefined);
  const entries: MenuItem[] = [
    ...(canSearch ? [{ key: "search", label: t("mediaPreview.similar"), icon: <Images /> }] : []),
    { key: "addToAlbum", label: t("photoAlbum.actions.addToAlbum"), icon: <BookImage /> },
    { key: "move", label: t("mediaPreview.move"), icon: <FolderInput /> },
    { key: "copy", label: t("mediaPreview.copy"), icon: <Copy /> },
  ];
  const mode = open === "move" || open === "copy" ? open : undefined;
  const pick = async (folder: string) => {
    close();
    if (!mode) return;
    const outcome = await runClipboardOp(client, { mode, items: [{ ...item, is_dir: false }] }, folder);
    if (outcome.kind !== "done" || !outcome.ok || mode !== "move") return;
    // Where the folder has a file of that name, a device may leave the picture where it was.
    if (!(await isTaken(client, item.path).catch(() => true))) onMoved();
  };
  return (
    <>
      <Dropdown placement="bottomRight" items={entries} onSelect={setOpen}>
        <button
          type="button"
          aria-label={t("mediaPreview.more")}
          className="grid size-9 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary"
        >
          <Ellipsis className="size-4.5" strokeWidth={1.75} aria-hidden />
        </button>
      </Dropdown>
      {open === "addToAlbum" && <AddToAlbumModal client={client} items={[item]} onAdded={() => {}} onClose={close} />}
      {mode && (
        <FolderPickerModal
          open
          takes
          client={client}
          title={t(mode === "move" ? "contextLibrary.move.title" : "mediaPreview.copyTitle")}
          confirmLabel={t(mode === "move" ? "contextLibrary.move.action" : "mediaPreview.copyAction")}
          onClose={close}
          onPick={(folder) => void pick(folder)}
        />
      )}
      {open === "search" && <PhotoSimilarResultsModal client={client} source={item} onClose={close} />}
    </>
  );
}
