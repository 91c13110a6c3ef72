import { Bot, Folder, HardDrive, History, type LucideIcon, NotebookText, SquareTerminal, Trash2 } from "lucide-react";
import { memo, type ReactElement, useEffect, useState } from "react";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import type { SystemNote, TreeRoot } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { FileThumb, hasPicture } from "../../file-thumb.tsx";
import type { NodeRow } from "./rows.ts";

const NOTE_ICONS: Record<SystemNote["view"], LucideIcon> = { snapshot: History, recycle: Trash2 };

const look = { size: 16, strokeWidth: 1.75, "aria-hidden": true, className: "shrink-0 text-rest" } as const;

/** Finished, so that a folder that opens or closes keeps its own untouched. */
const FOLDER = <Folder {...look} />;
const ROOT_ICONS: Record<TreeRoot["kind"], ReactElement> = {
  "local-context": <SquareTerminal {...look} />,
  "agent-space": <Bot {...look} />,
  "portable-memory": <NotebookText {...look} />,
  external: <HardDrive {...look} />,
  user: FOLDER,
};

export function NoteIcon({ view }: { view: SystemNote["view"] }) {
  const Icon = NOTE_ICONS[view];
  return <Icon {...look} />;
}

const THUMBNAIL = 120;
const RESTING_MS = 150;

type RowIconProps = { row: NodeRow; client: LocalServerClient | null };

export const RowIcon = memo(function RowIcon({ row, client }: RowIconProps) {
  if (row.isDir) return row.isRoot ? ROOT_ICONS[row.root.kind] : FOLDER;
  return hasPicture(row.item) && client ? <SmallPicture row={row} client={client} /> : <FileIcon row={row} />;
});

const FileIcon = ({ row: { item } }: Pick<RowIconProps, "row">) => (
  <FileTypeIcon name={item.filename} fileType={item.file_type} />
);

/** The picture itself, as soon as it is there; its place has the same size before. */
function SmallPicture({ row, client }: { row: NodeRow; client: LocalServerClient }) {
  const [isResting, setResting] = useState(false);
  // Rows that only scroll by would keep the device busy for nothing.
  useEffect(() => {
    const timer = setTimeout(() => setResting(true), RESTING_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <span className="grid size-4 shrink-0 place-items-center overflow-hidden rounded-xs bg-fill">
      {isResting && <FileThumb item={row.item} client={client} size={THUMBNAIL} />}
    </span>
  );
}
