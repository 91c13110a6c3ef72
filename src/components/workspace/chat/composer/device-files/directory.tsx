import { ChevronRight } from "lucide-react";
import { type KeyboardEvent } from "react";
import { FileType, type NasFileItem } from "#shared/device-files.ts";
import { PictureOr } from "#src/components/preview/device-picture.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";
import { useDirectory } from "./use-directory.ts";

export type Tree = {
  client: LocalServerClient;
  expanded: ReadonlySet<string>;
  picked: ReadonlyMap<string, NasFileItem>;
  canPick: (item: NasFileItem) => boolean;
  nameOf: (item: NasFileItem) => string;
  onExpand: (path: string, isExpanded: boolean) => void;
  onToggle: (item: NasFileItem) => void;
};

const THUMBNAIL = 120;
const indent = (level: number) => ({ paddingInlineStart: 8 + level * 20 });

function Thumbnail({ item, client }: { item: NasFileItem; client: LocalServerClient }) {
  const isPicture = inferFileType(item.filename, item.file_type) === FileType.Image;
  return (
    <PictureOr
      src={isPicture ? client.getThumbnailUrl(item.path, THUMBNAIL, item.updated_at) : undefined}
      loading="lazy"
      className="size-5 rounded object-cover"
      instead={<FileTypeIcon name={item.filename} fileType={item.file_type} />}
    />
  );
}

type TreeRowProps = { item: NasFileItem; tree: Tree; level?: number; note?: string };

/** A folder opens, a file is chosen; the box chooses either. */
export function TreeRow({ item, tree, level = 0, note }: TreeRowProps) {
  const { path, is_dir: isFolder } = item;
  const name = tree.nameOf(item);
  const isPicked = tree.picked.has(path);
  const isExpanded = tree.expanded.has(path);
  const canPick = tree.canPick(item);
  const onKeyDown = (event: KeyboardEvent) => {
    if (!isFolder || (event.key !== "ArrowRight" && event.key !== "ArrowLeft")) return;
    event.preventDefault();
    tree.onExpand(path, event.key === "ArrowRight");
  };
  return (
    <div
      className={cn("flex items-center gap-3 rounded-control pr-2.5 hover:bg-fill", isPicked && "bg-fill")}
      title={path}
    >
      <button
        type="button"
        data-tree-row=""
        aria-expanded={isFolder ? isExpanded : undefined}
        aria-pressed={isFolder ? undefined : isPicked}
        className="flex min-h-9 min-w-0 flex-1 cursor-pointer items-center gap-2 rounded-control py-1 text-left text-small text-primary"
        style={indent(level)}
        onKeyDown={onKeyDown}
        onClick={() => (isFolder ? tree.onExpand(path, !isExpanded) : canPick && tree.onToggle(item))}
      >
        <ChevronRight
          className={cn(
            "size-3.5 shrink-0 text-rest transition-transform",
            isExpanded && "rotate-90",
            !isFolder && "invisible",
          )}
          strokeWidth={1.75}
          aria-hidden
        />
        <span className="grid size-5 shrink-0 place-items-center">
          <Thumbnail item={item} client={tree.client} />
        </span>
        <span className="min-w-0 flex-1 truncate">
          {name}
          {note && <span className="ml-2 text-caption text-tertiary">{note}</span>}
        </span>
      </button>
      {canPick && <Checkbox aria-label={name} checked={isPicked} onCheckedChange={() => tree.onToggle(item)} />}
    </div>
  );
}

/** A folder with all that lies in it. */
export function Directory({ item, tree, level = 0 }: Omit<TreeRowProps, "note">) {
  const { t } = useTranslation("chat");
  const isExpanded = tree.expanded.has(item.path);
  const { items, total, state, page, hasMore, loadMore } = useDirectory(tree.client, item.path, isExpanded);
  const note = "flex min-h-9 items-center text-small text-secondary";
  return (
    <div>
      <TreeRow item={item} tree={tree} level={level} />
      <div role="group" aria-label={tree.nameOf(item)} hidden={!isExpanded}>
        {items.map((child) =>
          child.is_dir ? (
            <Directory key={child.path} item={child} tree={tree} level={level + 1} />
          ) : (
            <TreeRow key={child.path} item={child} tree={tree} level={level + 1} />
          ),
        )}
        <div style={indent(level + 2)}>
          {state === "loading" && (
            <div role="status" aria-label={t("deviceFiles.loading")} className={note}>
              <Skeleton className="h-4 w-2/5" />
            </div>
          )}
          {state === "failed" && (
            <div className={cn(note, "gap-2")}>
              {t("deviceFiles.notLoaded")}
              <Button variant="link" size="sm" onClick={loadMore}>
                {t("deviceFiles.retry")}
              </Button>
            </div>
          )}
          {state === "idle" && page > 0 && items.length === 0 && <p className={note}>{t("deviceFiles.empty")}</p>}
          {state === "idle" && hasMore && (
            <Button variant="link" size="sm" onClick={loadMore}>
              {t("deviceFiles.more", { loaded: items.length, total })}
            </Button>
          )}
        </div>
      </div>
    </div>
  );
}
