import { Check, ChevronRight, Folder, LoaderCircle } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import type { NasFileItem } from "#shared/device-files.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { useFolders } from "./use-folders.ts";

export type FolderCrumb = { name: string; path: string };

export const indent = (depth: number) => ({ paddingInlineStart: 8 + Math.min(depth, 8) * 16 });

type FolderTreeRowProps = {
  item: Pick<NasFileItem, "path">;
  label: string;
  depth: number;
  crumbs: readonly FolderCrumb[];
  selectedPath: string | undefined;
  tree: ReturnType<typeof useFolders>;
  /** Where something can't go, such as into itself. */
  isDisabled: (path: string) => boolean;
  onSelect: (crumbs: readonly FolderCrumb[]) => void;
  creatingPath: string | undefined;
  renderCreateRow: (depth: number) => ReactNode;
};

/** A folder with the folders in it. */
export function FolderTreeRow(props: FolderTreeRowProps) {
  const { item, label, depth, crumbs, selectedPath, tree, isDisabled, onSelect, creatingPath, renderCreateRow } = props;
  const { path } = item;
  const { t } = useTranslation("content");
  const known = tree.children.get(path);
  const canExpand = known?.entryCount === undefined || known.folders.length > 0;
  const isExpanded = tree.expanded.has(path);
  const isLoading = tree.loading.has(path);
  const isSelected = path === selectedPath;
  const Icon = isLoading ? LoaderCircle : ChevronRight;
  return (
    <li
      role="treeitem"
      aria-selected={isSelected}
      aria-expanded={canExpand ? isExpanded : undefined}
      aria-label={label}
    >
      <div
        className={cn("flex h-9 items-center gap-1 rounded-control pr-3", isSelected ? "bg-fill" : "hover:bg-fill")}
        style={indent(depth)}
      >
        {canExpand ? (
          <button
            type="button"
            aria-label={label}
            aria-expanded={isExpanded}
            className="grid size-6 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:text-primary"
            onClick={() => void tree.toggle(path)}
          >
            <Icon
              size={14}
              strokeWidth={1.75}
              aria-hidden
              className={cn(
                isLoading ? "motion-turn" : "transition-transform",
                isExpanded && !isLoading && "rotate-90",
              )}
            />
          </button>
        ) : (
          <span className="w-6 shrink-0" />
        )}
        <button
          type="button"
          data-folder={path}
          disabled={isDisabled(path)}
          className="flex h-full min-w-0 flex-1 cursor-pointer items-center gap-2 text-left text-small disabled:cursor-not-allowed disabled:text-tertiary"
          onClick={() => onSelect(crumbs)}
          onDoubleClick={() => void tree.toggle(path)}
        >
          <Folder size={16} strokeWidth={1.75} className="shrink-0 text-rest" aria-hidden />
          <span dir="auto" className="min-w-0 flex-1 truncate">
            {label}
          </span>
          {isSelected && <Check size={16} strokeWidth={1.75} className="shrink-0 text-accent" aria-hidden />}
        </button>
      </div>
      {creatingPath === path && renderCreateRow(depth + 1)}
      {creatingPath !== path && known?.folders.length === 0 && known.entryCount !== undefined && (
        <p className="flex h-8 items-center pl-6 text-footnote text-tertiary" style={indent(depth + 2)}>
          {t(known.entryCount > 0 ? "files.noSubfolders" : "files.emptyDir")}
        </p>
      )}
      {isExpanded && known && (
        <ul role="group">
          {known.folders.map((folder) => (
            <FolderTreeRow
              {...props}
              key={folder.path}
              item={folder}
              label={folder.filename}
              depth={depth + 1}
              crumbs={[...crumbs, { name: folder.filename, path: folder.path }]}
            />
          ))}
        </ul>
      )}
    </li>
  );
}
