import { File, FolderPlus, FolderUp, Image } from "lucide-react";
import { useState } from "react";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate, useTranslation } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import { getUserSpacePath, type LocalServerClient } from "#src/services/local-server/index.ts";
import { createNamedFolder } from "#src/stores/device-files/file-operations.ts";
import type { UploadKind } from "#src/stores/device-files/sorted-uploads.ts";
import { desktopTasksAvailable } from "#src/stores/task-center/index.ts";
import { NewFolderRow } from "#src/components/workspace/picker/folder-tree-row.tsx";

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
  const [draft, setDraft] = useState<{ name: string; busy: boolean; error?: string }>();
  // Only the host can read whole folders of this computer.
  const ways = WAYS.filter(([way]) => way !== "folder" || desktopTasksAvailable());
  const close = () => {
    setDraft(undefined);
    onClose();
  };
  const create = async () => {
    const name = draft?.name.trim();
    if (!name || draft?.busy) return;
    setDraft({ name, busy: true });
    try {
      const root = getUserSpacePath((await client.getNasSpaces()).spaces, { fallback: true }) ?? "/";
      if (!(await createNamedFolder(client, root, name)))
        return setDraft({ name, busy: false, error: translate("error:file.nameTaken") });
      notify.success(t("files.folderCreated"));
      onUploaded();
      close();
    } catch (error) {
      setDraft({ name, busy: false, error: humanizeFileError(error, t("uploadSheet.newFolderFailed")) });
    }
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
        {draft ? (
          <NewFolderRow
            depth={0}
            value={draft.name}
            busy={draft.busy}
            error={draft.error}
            placeholder={t("uploadSheet.folderName")}
            createLabel={t("uploadSheet.createFolder")}
            onChange={(name) => setDraft({ name, busy: false })}
            onSubmit={() => void create()}
            onCancel={() => setDraft(undefined)}
          />
        ) : (
          <button type="button" className={row} onClick={() => setDraft({ name: "", busy: false })}>
            <FolderPlus className="size-5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
            <span className="font-medium">{t("contextLibrary.menu.newFolder")}</span>
          </button>
        )}
      </div>
    </Modal>
  );
}
