import {
  Archive,
  ClipboardPaste,
  Copy,
  Download,
  FolderInput,
  FolderOpen,
  FolderPlus,
  Info,
  ListChecks,
  Pencil,
  RefreshCw,
  Scissors,
  Tag,
  Trash2,
  Upload,
} from "lucide-react";
import type { NasFileItem } from "#shared/device-files.ts";
import type { MenuItem } from "#src/components/ui/menu/items.ts";
import { deleteKeys } from "#src/components/ui/menu/row-keys.ts";
import { t } from "#src/i18n/content.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";
import { keysInMenu } from "#src/stores/shortcuts/binding.ts";
import type { useContextItemActions } from "../operations/use-item-actions.ts";

type MenuActions = {
  actions: ReturnType<typeof useContextItemActions>;
  /** The folder that is shown, if something can be put there. */
  folder: string | undefined;
  tagMenu: (items: readonly NasFileItem[]) => readonly MenuItem[];
  onCompress: (items: readonly NasFileItem[], folder: string) => void;
  onOpen: (item: NasFileItem) => void;
  onMoveTo: (items: readonly NasFileItem[]) => void;
  onPaste: (folder: string) => void;
  onUpload: (folder: string) => void;
  onNewFolder: (folder: string) => void;
  onRefresh: () => void;
  onSelectAll: () => void;
};

const words = (
  name: "upload" | "newFolder" | "paste" | "download" | "copy" | "cut" | "moveTo" | "details" | "delete",
): string => t(`content:contextLibrary.menu.${name}`);
const line = (key: string): MenuItem => ({ type: "divider", key });

/** What can be done with entries; without any, with the list itself. */
export function entryMenu(items: readonly NasFileItem[], on: MenuActions): readonly MenuItem[] {
  const { actions, folder } = on;
  const into = (act: (to: string) => void) => ({
    disabled: folder === undefined,
    onClick: () => folder !== undefined && act(folder),
  });
  const paste: MenuItem = {
    key: "paste",
    label: words("paste"),
    icon: <ClipboardPaste />,
    extra: keysInMenu("V"),
    ...into(on.onPaste),
    ...(!useFileClipboardStore.getState().clipboard && { disabled: true }),
  };
  if (items.length === 0)
    return [
      { key: "upload", label: words("upload"), icon: <Upload />, ...into(on.onUpload) },
      { key: "new-folder", label: words("newFolder"), icon: <FolderPlus />, ...into(on.onNewFolder) },
      paste,
      line("d1"),
      { key: "refresh", label: t("content:files.refresh"), icon: <RefreshCw />, onClick: on.onRefresh },
      {
        key: "select-all",
        label: t("content:files.selectAll"),
        icon: <ListChecks />,
        extra: keysInMenu("A"),
        onClick: on.onSelectAll,
      },
    ];
  const only = items.length === 1 ? items[0] : undefined;
  const { canTake, canDelete } = actions.accessTo(items);
  const open: MenuItem[] = only
    ? [{ key: "open", label: t("content:files.open"), icon: <FolderOpen />, onClick: () => on.onOpen(only) }]
    : [];
  const cut: MenuItem = {
    key: "cut",
    label: words("cut"),
    icon: <Scissors />,
    extra: keysInMenu("X"),
    onClick: () => actions.cut(items),
  };
  const moveTo: MenuItem = {
    key: "move-to",
    label: words("moveTo"),
    icon: <FolderInput />,
    onClick: () => on.onMoveTo(items),
  };
  const about: MenuItem[] = only
    ? [{ key: "details", label: words("details"), icon: <Info />, onClick: () => actions.openDetails(only) }]
    : [];
  const rename: MenuItem[] =
    only && canTake
      ? [
          {
            key: "rename",
            label: t("content:actions.rename"),
            icon: <Pencil />,
            extra: "F2",
            onClick: () => actions.rename.start(only.path, only.is_dir),
          },
        ]
      : [];
  const away: MenuItem = {
    key: "delete",
    label: words("delete"),
    icon: <Trash2 />,
    danger: true,
    extra: deleteKeys(),
    onClick: () => actions.requestDelete(items),
  };
  return [
    ...open,
    { key: "download", label: words("download"), icon: <Download />, onClick: () => actions.download(items) },
    line("d0"),
    { key: "copy", label: words("copy"), icon: <Copy />, extra: keysInMenu("C"), onClick: () => actions.copy(items) },
    ...(canTake ? [cut] : []),
    paste,
    ...(canTake ? [moveTo] : []),
    {
      key: "compress",
      label: t("content:files.compress"),
      icon: <Archive />,
      ...into((to) => on.onCompress(items, to)),
    },
    {
      key: "tags",
      label: t("content:tags.title"),
      icon: <Tag />,
      // Folders have none.
      ...(items.every(({ is_dir }) => is_dir) ? { disabled: true } : { children: on.tagMenu(items) }),
    },
    ...(only || canDelete ? [line("d1")] : []),
    ...about,
    ...rename,
    ...(canDelete ? [away] : []),
  ];
}
