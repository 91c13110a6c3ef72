import { File, FolderPlus, FolderUp, Image } from "lucide-react";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { getUserSpacePath, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { UploadKind } from "#src/stores/device-files/sorted-uploads.ts";
import { desktopTasksAvailable } from "#src/stores/task-center/index.ts";
import { NewFolderRow, useNewFolder } from "#src/components/workspace/picker/new-folder.tsx";

type ContentUploadSheetProps = {
  client: LocalServerClient;
  open: boolean;
  onPick: (kind: UploadKind | "folder") => void;
  onClose: () => void;
  onUploaded: () => void;
};

const WAYS = [
  ["image", Image],
  ["file", File],
  ["folder", FolderUp],
] as const;

/** What can be brought to the device, and where it goes there. */
export function ContentUploadSheet({ client, open, onPick, onClose, onUploaded }: ContentUploadSheetProps) {
  const { t } = useTranslation("content");
  // Only the host can read whole folders of this computer.
  const ways = WAYS.filter(([way]) => way !== "folder" || desktopTasksAvailable());
  const rootOf = async () => getUserSpacePath((await client.getNasSpaces()).spaces, { fallback: true }) ?? "/";
  const folder = useNewFolder(client, rootOf, () => {
    onUploaded();
    onClose();
  });
  const close = () => {
    folder.end();
    onClose();
  };
  const row =
    "flex w-full cursor-pointer items-center gap-3 rounded-control px-3 py-2.5 text-left text-small hover:bg-fill";

  return (
    <Modal open={open} title={t("uploadSheet.title")} width="max-w-100" onClose={close}>
      <div className="-mx-3">
        {ways.map(([way, Icon]) => (
          <button key={way} type="button" className={row} onClick={() => onPick(way)}>
            <Icon className="size-5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
            <span>
              <span className="block font-medium">{t(`uploadSheet.ways.${way}`)}</span>
              <span className="block text-footnote text-secondary">{t(`uploadSheet.goesTo.${way}`)}</span>
            </span>
          </button>
        ))}
        {folder.row ? (
          <NewFolderRow depth={0} {...folder.row} />
        ) : (
          <button type="button" className={row} onClick={folder.begin}>
            <FolderPlus className="size-5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
            <span className="font-medium">{t("contextLibrary.menu.newFolder")}</span>
          </button>
        )}
      </div>
    </Modal>
  );
}
