import { ChevronRight, Folder } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { heightOfRows, useWindowOfRows } from "#src/components/workspace/layout/feed/use-window-of-rows.ts";
import { buildFileTree, type SourceTreeFile, type TreeNode } from "#src/services/apps/beside/source.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { WorkspaceFileIcon } from "./workspace-file-icon.tsx";

/** Marks what scrolls the files of an app. */
export const FILES_SCROLL = "data-app-files";
const ROW_HEIGHT = 34;

type Row = { node: TreeNode; depth: number };

/** The rows in view: what lies in folders that are open. */
const rowsOf = (nodes: readonly TreeNode[], open: ReadonlySet<string>, depth = 0): Row[] =>
  nodes.flatMap((node) => [
    { node, depth },
    ...(!node.file && open.has(node.path) ? rowsOf(node.children, open, depth + 1) : []),
  ]);

type FileTreeProps = { files: readonly SourceTreeFile[]; onOpen: (file: SourceTreeFile) => void };

/** The files of an app by their folders. */
export function FileTree({ files, onOpen }: FileTreeProps) {
  const list = useRef<HTMLUListElement>(null);
  const top = useMemo(() => buildFileTree(files), [files]);
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set());
  const rows = useMemo(() => rowsOf(top, open), [top, open]);
  const { from, to } = useWindowOfRows(list, rows.length, ROW_HEIGHT, FILES_SCROLL);
  const toggle = (path: string) => {
    const next = new Set(open);
    if (!next.delete(path)) next.add(path);
    setOpen(next);
  };
  return (
    <ul
      ref={list}
      style={{ height: heightOfRows(rows.length, ROW_HEIGHT), paddingTop: heightOfRows(from, ROW_HEIGHT) }}
    >
      {rows.slice(from, to).map(({ node, depth }) => (
        <li key={`${node.file ? "file" : "folder"} ${node.path}`}>
          <button
            type="button"
            {...(!node.file && { "aria-expanded": open.has(node.path) })}
            className="-mx-2 flex h-8.5 w-[calc(100%+1rem)] cursor-pointer items-center gap-2.5 rounded-control px-2 text-left text-small hover:bg-fill"
            onClick={() => (node.file ? onOpen(node.file) : toggle(node.path))}
          >
            {depth > 0 && <span aria-hidden className="shrink-0" style={{ width: depth * 14 - 10 }} />}
            {node.file ? (
              <WorkspaceFileIcon name={node.name} />
            ) : (
              <Folder aria-hidden size={18} strokeWidth={1.5} className="shrink-0 text-rest" />
            )}
            <span title={node.path} className="min-w-0 flex-1 truncate">
              {node.name}
            </span>
            {node.file ? (
              <span className="text-caption text-tertiary tabular-nums">{formatBytes(node.file.size)}</span>
            ) : (
              <ChevronRight
                aria-hidden
                className={cn("size-3.5 text-rest transition-transform", open.has(node.path) && "rotate-90")}
                strokeWidth={1.75}
              />
            )}
          </button>
        </li>
      ))}
    </ul>
  );
}
