import {
  ClipboardPaste,
  Copy,
  CopyPlus,
  Download,
  FolderInput,
  FolderPlus,
  FolderUp,
  Info,
  LogOut,
  MessageSquarePlus,
  Pencil,
  Scissors,
  SquareCheck,
  SquareTerminal,
  Trash2,
  Upload,
} from "lucide-react";
import type { NasFileItem } from "#shared/device-files.ts";
import type { MenuItem } from "#src/components/ui/menu/items.ts";
import { deleteKeys } from "#src/components/ui/menu/row-keys.ts";
import { t } from "#src/i18n/content.ts";
import { resolvePathAccess } from "#src/services/device-files/roots.ts";
import { isAvailable } from "#src/stores/agent-context/state.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";
import { keysInMenu } from "#src/stores/shortcuts/binding.ts";
import { desktopTasksAvailable } from "#src/stores/task-center/index.ts";
import { dirnameTaskPath } from "#src/utils/device-files/paths.ts";
import { groupOfRow } from "../../operations/group.ts";
import type { useContextItemActions } from "../../operations/use-item-actions.ts";
import { type NodeRow, selectionOfRow } from "../tree/rows.ts";

export type RowMenuActions = {
  actions: ReturnType<typeof useContextItemActions>;
  onNewFolder: (dir: string) => void;
  onUpload: (dir: string) => void;
  onUploadFolder: ((dir: string) => void) | undefined;
  onMoveTo: (row: NodeRow) => void;
  onAddToChat: (items: readonly NasFileItem[]) => void;
  onEject: (row: NodeRow) => void;
  /** Shows what of this computer's coding sessions is kept there. */
  onFootprints: () => void;
};

const label = (name: Parameters<typeof item>[0]) => t(`content:contextLibrary.menu.${name}`);
const item = (
  name:
    | "newFolder"
    | "upload"
    | "uploadFolder"
    | "select"
    | "addToChat"
    | "download"
    | "copy"
    | "cut"
    | "paste"
    | "moveTo"
    | "duplicate"
    | "duplicateToMine"
    | "details"
    | "footprints"
    | "delete"
    | "eject",
  icon: React.ReactNode,
  onClick: () => void,
  more: { extra?: string; danger?: boolean; disabled?: boolean } = {},
): MenuItem => ({ key: name, label: label(name), icon, onClick, ...more });

/**
 * What can be done with an entry. Only what its place allows is offered: a root can be looked into, but never renamed, moved
 * or deleted, since that would take everything in it.
 */
export function rowMenuItems(row: NodeRow, on: RowMenuActions): MenuItem[] {
  const { actions } = on;
  const { roots, consented, startCheckingWith } = useContextTreeStore.getState();
  const { readOnly, readable } = resolvePathAccess(roots, row.path, consented);
  const isPlain = !row.isRoot && !row.fixed;
  const group = groupOfRow(row);
  const { canRead, canTake, canDelete } = actions.accessTo(group);
  const folder = row.isDir ? row.path : dirnameTaskPath(row.path);
  const [first] = group;

  const into = [
    ...(row.isDir && !readOnly
      ? [
          item("newFolder", <FolderPlus />, () => on.onNewFolder(row.path)),
          item("upload", <Upload />, () => on.onUpload(row.path)),
          ...(on.onUploadFolder ? [item("uploadFolder", <FolderUp />, () => on.onUploadFolder?.(row.path))] : []),
        ]
      : []),
    ...(!actions.readOnlyFor(folder) && useFileClipboardStore.getState().clipboard
      ? [item("paste", <ClipboardPaste />, () => void actions.paste(folder), { extra: keysInMenu("V") })]
      : []),
  ];
  const take = isPlain
    ? [
        ...(canRead ? [item("addToChat", <MessageSquarePlus />, () => on.onAddToChat(group))] : []),
        ...(row.isDir && !desktopTasksAvailable()
          ? []
          : [item("download", <Download />, () => actions.download(group))]),
        item("copy", <Copy />, () => actions.copy(group), { extra: keysInMenu("C") }),
        ...(canTake ? [item("cut", <Scissors />, () => actions.cut(group), { extra: keysInMenu("X") })] : []),
        ...(canTake
          ? [
              item("duplicate", <CopyPlus />, () => void actions.duplicate(group)),
              item("moveTo", <FolderInput />, () => on.onMoveTo(row)),
            ]
          : [item("duplicateToMine", <CopyPlus />, () => void actions.duplicateToMine(group))]),
      ]
    : [];
  const rename: MenuItem = {
    key: "rename",
    label: t("content:actions.rename"),
    icon: <Pencil />,
    extra: "F2",
    onClick: () => actions.rename.start(row.path, row.isDir),
  };
  const about = [
    ...(isPlain && !readOnly ? [rename] : []),
    ...(isPlain ? [item("select", <SquareCheck />, () => startCheckingWith(selectionOfRow(row)))] : []),
    ...(readable && first ? [item("details", <Info />, () => actions.openDetails(first))] : []),
  ];
  const own =
    row.isRoot && row.root.kind === "local-context" && isAvailable()
      ? [item("footprints", <SquareTerminal />, on.onFootprints)]
      : [];
  const away = [
    ...(isPlain && canDelete
      ? [
          item("delete", <Trash2 />, () => actions.requestDelete(group), {
            danger: true,
            extra: deleteKeys(),
          }),
        ]
      : []),
    ...(row.isRoot && row.root.kind === "external" ? [item("eject", <LogOut />, () => on.onEject(row))] : []),
  ];
  return [own, into, take, about, away]
    .filter((items) => items.length > 0)
    .flatMap((items, at) => [...(at > 0 ? [{ type: "divider" as const, key: `line-${at}` }] : []), ...items]);
}
