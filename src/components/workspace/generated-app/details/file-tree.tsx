import { ChevronRight, Folder } from "lucide-react";
import { useMemo, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { buildFileTree, type SourceTreeFile, type TreeNode } from "#src/services/apps/beside/source.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { WorkspaceFileIcon } from "./workspace-file-icon.tsx";

const rowStyle =
  "-mx-2 flex h-[34px] w-[calc(100%+1rem)] cursor-pointer items-center gap-2.5 rounded-control px-2 text-left text-small hover:bg-fill";

type FileTreeProps = { files: readonly SourceTreeFile[]; onOpen: (file: SourceTreeFile) => void };

/** The files of an app by their folders. */
export function FileTree({ files, onOpen }: FileTreeProps) {
  const top = useMemo(() => buildFileTree(files), [files]);
  return <Level nodes={top} depth={0} onOpen={onOpen} />;
}

function Level({
  nodes,
  depth,
  onOpen,
}: { nodes: readonly TreeNode[]; depth: number } & Pick<FileTreeProps, "onOpen">) {
  return (
    <ul>
      {nodes.map((node) => (
        // Rows out of sight cost nothing, however many there are.
        <li
          key={`${node.file ? "file" : "folder"} ${node.path}`}
          className={node.file && "[contain-intrinsic-size:auto_34px] [content-visibility:auto]"}
        >
          {node.file ? (
            <button type="button" className={rowStyle} onClick={() => onOpen(node.file!)}>
              <Indent depth={depth} />
              <WorkspaceFileIcon name={node.name} />
              <span title={node.path} className="min-w-0 flex-1 truncate">
                {node.name}
              </span>
              <span className="text-caption text-tertiary tabular-nums">{formatBytes(node.file.size)}</span>
            </button>
          ) : (
            <FolderRow node={node} depth={depth} onOpen={onOpen} />
          )}
        </li>
      ))}
    </ul>
  );
}

const Indent = ({ depth }: { depth: number }) =>
  depth > 0 && <span aria-hidden className="shrink-0" style={{ width: depth * 14 - 10 }} />;

function FolderRow({ node, depth, onOpen }: { node: TreeNode; depth: number } & Pick<FileTreeProps, "onOpen">) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button" aria-expanded={isOpen} className={rowStyle} onClick={() => setOpen(!isOpen)}>
        <Indent depth={depth} />
        <Folder aria-hidden size={18} strokeWidth={1.5} className="shrink-0 text-rest" />
        <span className="min-w-0 flex-1 truncate">{node.name}</span>
        <ChevronRight
          aria-hidden
          className={cn("size-3.5 text-rest transition-transform", isOpen && "rotate-90")}
          strokeWidth={1.75}
        />
      </button>
      {isOpen && <Level nodes={node.children} depth={depth + 1} onOpen={onOpen} />}
    </>
  );
}
