import type { NasFileItem } from "#shared/device-files.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { useContextItemActions } from "./use-item-actions.ts";

const FolderPickerModal = laterComponent(
  async () => (await import("#src/components/workspace/picker/folder-picker-modal.tsx")).FolderPickerModal,
);

type MoveToProps = {
  client: LocalServerClient | null;
  /** What is to be moved. Without any, nobody is asked. */
  items: readonly NasFileItem[];
  actions: Pick<ReturnType<typeof useContextItemActions>, "move">;
  onClose: () => void;
};

/** Asks for the folder that entries move into. */
export function MoveTo({ client, items, actions, onClose }: MoveToProps) {
  const { t } = useTranslation("content");
  if (!client || items.length === 0) return null;
  return (
    <FolderPickerModal
      open
      takes
      client={client}
      title={t("contextLibrary.move.title")}
      confirmLabel={t("contextLibrary.move.action")}
      disabledPaths={items.filter(({ is_dir }) => is_dir).map(({ path }) => path)}
      onClose={onClose}
      onPick={(folder) => {
        onClose();
        void actions.move(items, folder);
      }}
    />
  );
}
