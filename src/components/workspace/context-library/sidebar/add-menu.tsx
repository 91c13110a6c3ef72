import { FolderPlus, Plus, Upload } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/content.ts";

type AddMenuProps = {
  /** Where things go; nothing when nothing can be put there. */
  dir: string | undefined;
  onUpload: (dir: string) => void;
  onNewFolder: (dir: string) => void;
};

/** What can come into the library. */
export function ContextUploadMenu({ dir, onUpload, onNewFolder }: AddMenuProps) {
  const { t } = useTranslation("content");
  const disabled = dir === undefined;
  const items = [
    { key: "upload-file", label: t("contextLibrary.menu.upload"), icon: <Upload />, disabled },
    { key: "new-folder", label: t("contextLibrary.menu.newFolder"), icon: <FolderPlus />, disabled },
  ];
  const onSelect = (key: string) => {
    if (dir === undefined) return;
    if (key === "upload-file") onUpload(dir);
    else onNewFolder(dir);
  };
  return (
    <Dropdown items={items} onSelect={onSelect} placement="bottomRight">
      <Button variant="ghost" size="toolbar-icon" className="text-rest" aria-label={t("contextLibrary.add")}>
        <Plus className="size-4" strokeWidth={1.75} aria-hidden />
      </Button>
    </Dropdown>
  );
}
