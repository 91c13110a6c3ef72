import type { Confirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/content.ts";
import { fileExtensionChange } from "#src/utils/device-files/extension-change.ts";

/** Asks before a new name makes another kind of file of it. False when the user doesn't want that. */
export async function confirmRenameExtensionChange(
  confirm: Confirm | null,
  oldName: string,
  newName: string,
  isDir: boolean,
): Promise<boolean> {
  if (!confirm || !fileExtensionChange(oldName, newName, isDir)) return true;
  return confirm({
    appearance: "standard",
    status: "warning",
    title: t("content:fileRename.extensionChange.title"),
    description: t("content:fileRename.extensionChange.description"),
    confirmLabel: t("content:fileRename.extensionChange.confirm"),
  });
}
