import { Check, ChevronRight, Folder, FolderPlus, LoaderCircle } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { endingKey } from "#src/components/ui/ending-key.ts";
import { Input } from "#src/components/ui/input.tsx";
import type { NasFileItem } from "#shared/device-files.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { useFolders } from "./use-folders.ts";

export type FolderCrumb = { name: string; path: string };

const indent = (depth: number) => ({ paddingInlineStart: 8 + Math.min(depth, 8) * 16 });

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

type NewFolderRowProps = {
  depth: number;
  value: string;
  busy: boolean;
  placeholder: string;
  createLabel: string;
  error?: string | undefined;
  onChange: (text: string) => void;
  onSubmit: () => void;
  onCancel: () => void;
};

export function NewFolderRow(props: NewFolderRowProps) {
  const { depth, value, busy, placeholder, createLabel, error, onChange, onSubmit, onCancel } = props;
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <div className="py-1 pr-1" style={indent(depth)}>
      <div className="flex items-center gap-2 pl-6">
        <FolderPlus size={16} strokeWidth={1.75} className="shrink-0 text-rest" aria-hidden />
        <Input
          ref={field}
          compact
          aria-label={placeholder}
          aria-invalid={error !== undefined || undefined}
          placeholder={placeholder}
          value={value}
          onChange={(event) => onChange(event.target.value)}
          onKeyDown={(event) => {
            const ending = endingKey(event);
            if (ending === "keep") onSubmit();
            if (ending === "drop") onCancel();
          }}
        />
        <Button size="sm" variant="outline" busy={busy} disabled={value.trim() === ""} onClick={onSubmit}>
          {createLabel}
        </Button>
      </div>
      {error !== undefined && (
        <p role="alert" className="pt-1 pl-12 text-footnote text-error">
          {error}
        </p>
      )}
    </div>
  );
}
