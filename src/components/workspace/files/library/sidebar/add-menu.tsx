import { FolderPlus, FolderUp, Mic, Plus, SquareTerminal, Upload } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { useTranslation as useMeetingTexts } from "#src/i18n/meeting.ts";
import { isAvailable } from "#src/stores/agent-context/state.ts";
import { openWizard } from "#src/stores/agent-context/wizard.ts";
import { recorderActions, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { desktop } from "#src/utils/desktop.ts";
import { usePlaceWords } from "#src/components/workspace/notification-task-center/place-words.ts";
import { pathName } from "#src/utils/device-files/paths.ts";
import { formatTaskDisplayPath } from "#src/utils/device-files/space-paths.ts";
import { useContextConnectionStatus } from "../../connection-state.tsx";

type AddMenuProps = {
  /** Where things go; nothing when nothing can be put there. */
  dir: string | undefined;
  onUpload: (dir: string) => void;
  /** Absent where folders can't be uploaded. */
  onUploadFolder?: ((dir: string) => void) | undefined;
  onNewFolder: (dir: string) => void;
  /** The one main action of the page. */
  isMain?: boolean;
};

/** What can come into the library. */
export function ContextUploadMenu({ dir, onUpload, onUploadFolder, onNewFolder, isMain = false }: AddMenuProps) {
  const { t } = useTranslation("content");
  const { t: meeting } = useMeetingTexts("meeting");
  const isFree = useMeetingRecorder(({ phase }) => phase === "idle" || phase === "error");
  const canRecord = desktop()?.recordings?.start !== undefined;
  const disabled = dir === undefined;
  const words = usePlaceWords();
  // The tree may have it folded away.
  const group = dir && t("contextLibrary.menu.into", { name: pathName(formatTaskDisplayPath(dir, ...words)) });
  const isConnected = useContextConnectionStatus() === "connected";
  const elsewhere: MenuItem[] = [
    ...(canRecord ? [{ key: "recording", label: meeting("start"), icon: <Mic />, disabled: !isFree }] : []),
    ...(isAvailable()
      ? [
          {
            key: "sessions",
            label: t("contextLibrary.menu.bringSessions"),
            icon: <SquareTerminal />,
            disabled: !isConnected,
          },
        ]
      : []),
  ];
  const items: MenuItem[] = [
    { key: "upload-file", label: t("contextLibrary.menu.upload"), icon: <Upload />, disabled, group },
    ...(onUploadFolder
      ? [{ key: "upload-folder", label: t("contextLibrary.menu.uploadFolder"), icon: <FolderUp />, disabled, group }]
      : []),
    { key: "new-folder", label: t("contextLibrary.menu.newFolder"), icon: <FolderPlus />, disabled, group },
    ...(elsewhere.length ? [{ type: "divider", key: "elsewhere" } as const, ...elsewhere] : []),
  ];
  const onSelect = (key: string) => {
    if (key === "sessions") return openWizard();
    if (key === "recording") return void recorderActions().start();
    if (dir === undefined) return;
    if (key === "upload-file") onUpload(dir);
    else if (key === "upload-folder") onUploadFolder?.(dir);
    else onNewFolder(dir);
  };
  return (
    <Dropdown items={items} onSelect={onSelect} placement="bottomRight">
      {isMain ? (
        <Button size="sm" disabled={disabled}>
          <Plus className="size-4" strokeWidth={1.75} aria-hidden />
          <span className="@max-[26rem]/module-header:sr-only">{t("files.add")}</span>
        </Button>
      ) : (
        <Button variant="ghost" size="toolbar-icon" className="text-rest" aria-label={t("contextLibrary.add")}>
          <Plus className="size-4" strokeWidth={1.75} aria-hidden />
        </Button>
      )}
    </Dropdown>
  );
}
