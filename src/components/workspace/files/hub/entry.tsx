import { FileType, type NasFileItem } from "#shared/device-files.ts";
import { Check, Play } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { cut } from "#shared/cut.ts";
import { t } from "#src/i18n/content.ts";
import type { FoundFile } from "#src/services/device-files/search.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { FileTag } from "#src/services/local-server/domains/file-tags.ts";
import { fileTypeLabel } from "#src/utils/device-files/kind-label.ts";
import { parseSnippetSegments } from "#src/utils/device-files/highlight.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { dateText } from "#src/utils/formats.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { EntryName } from "../entry-name.tsx";
import { FileThumb, hasPicture, kindOf } from "../file-thumb.tsx";

const LIST_THUMB = 120;
const GRID_THUMB = 400;
/** Nobody listens to a whole page for each row. */
const LONGEST_SNIPPET = 200;

/** Of this year without the year. */
export function formatFinderDate(seconds: number | undefined): string {
  if (!seconds) return "";
  const date = new Date(seconds > 1e12 ? seconds : seconds * 1000);
  const isThisYear = date.getFullYear() === new Date().getFullYear();
  return dateText(date, { day: "numeric", month: "short", ...(!isThisYear && { year: "numeric" }) });
}

export const changedAt = ({ mtime, updated_at, created_at }: NasFileItem): number => mtime || updated_at || created_at;

/** What stands around its name, in one text. */
export function describeEntry(item: FoundFile, place?: string): string {
  const words = parseSnippetSegments(item.snippet, "").map(({ text }) => text);
  const facts = [
    cut(words.join(""), LONGEST_SNIPPET) || place,
    item.is_dir ? t("content:types.folder") : fileTypeLabel(item, t),
    !item.is_dir && !item.stat_skipped && formatBytes(item.size),
    formatFinderDate(changedAt(item)),
  ];
  return withCommas(facts.flatMap((fact) => fact || []));
}

type ThumbProps = { item: NasFileItem; client: LocalServerClient; isGrid: boolean; waits: boolean };

const FolderShape = () => (
  <span aria-hidden className="relative block aspect-4/3 w-full">
    <span className="absolute top-0 left-0 h-4 w-2/5 rounded-tl-control bg-fill-active [clip-path:polygon(0_0,82%_0,100%_100%,0_100%)]" />
    <span className="absolute inset-x-0 top-3 h-4 rounded-tr-control bg-fill-active" />
    <span className="absolute inset-x-0 top-5.5 bottom-0 rounded-b-control bg-fill" />
  </span>
);

/** A small picture of what can be seen; for all else the sign of its kind. */
function Thumb({ item, client, isGrid, waits }: ThumbProps) {
  if (isGrid && item.is_dir) return <FolderShape />;
  return (
    <span
      className={cn(
        "relative grid shrink-0 place-items-center overflow-hidden text-rest",
        isGrid ? "aspect-4/3 w-full rounded-control bg-fill" : "size-7 rounded",
        hasPicture(item) && "bg-fill",
      )}
    >
      <FileThumb
        item={item}
        client={client}
        size={isGrid ? GRID_THUMB : LIST_THUMB}
        icon={isGrid ? 32 : 16}
        waits={waits}
      />
      {/* White pictures would have no edge. */}
      {isGrid && <span aria-hidden className="absolute inset-0 rounded-control inset-ring inset-ring-line" />}
      {isGrid && kindOf(item) === FileType.Video && (
        <span className="absolute top-2 right-2 grid size-5 place-items-center rounded-full bg-black/55 text-white">
          <Play className="size-3 fill-current" aria-hidden />
        </span>
      )}
    </span>
  );
}

/** The tags of a file as dots. Their names are there for who can't tell colours apart. */
export function FileTagDots({ tags, max = 3 }: { tags: readonly FileTag[]; max?: number }) {
  if (tags.length === 0) return null;
  const label = `${t("content:tags.title")}: ${withCommas(
    tags.map(({ name }) => name),
    "names",
  )}`;
  return (
    <span role="img" aria-label={label} title={label} data-file-tag-dots={tags.length} className="flex shrink-0 gap-1">
      {tags.slice(0, max).map((tag) => (
        <FileTagDot key={tag.id} tag={tag} />
      ))}
    </span>
  );
}

export const FileTagDot = ({ tag: { id, color } }: { tag: FileTag }) => (
  <span
    aria-hidden
    data-file-tag-dot={id}
    className="size-2 shrink-0 rounded-full"
    style={{ backgroundColor: color?.trim() || "var(--text-tertiary)" }}
  />
);

type EntryProps = {
  item: NasFileItem | undefined;
  client: LocalServerClient;
  selected: boolean;
  waits: boolean;
  /** Of the device's tags, those that the file carries. */
  tagsOf: (item: NasFileItem) => readonly FileTag[];
  /** In place of the name, while it is being changed. */
  name?: ReactNode;
  /** What was looked for, if the entry was found. */
  keyword?: string | undefined;
  place?: ReactNode;
};

/** One line of the list. Its neighbours may be selected, too, and then they are one block. */
export function FileRow({ item, client, waits, tagsOf, name, keyword = "", place }: EntryProps) {
  if (!item)
    return (
      <>
        <span className="size-7 shrink-0" />
        <Skeleton className="h-3.5 w-2/5" />
      </>
    );
  const changed = formatFinderDate(changedAt(item));
  return (
    <>
      <span role="gridcell" className="flex min-w-0 flex-1 items-center gap-2.5">
        <span draggable data-photo-selection-ignore="" className="flex min-w-0 items-center gap-2.5">
          <Thumb item={item} client={client} isGrid={false} waits={waits} />
          {name ?? (
            <span className="flex min-w-0 flex-col">
              <span dir="auto" className="truncate text-left">
                <EntryName item={item} client={client} keyword={keyword} />
              </span>
              <span className="text-caption text-tertiary tabular-nums @md:hidden">{changed}</span>
            </span>
          )}
        </span>
        <FileTagDots tags={tagsOf(item)} />
        {place && (
          <span className="hidden min-w-20 flex-1 basis-0 truncate text-footnote text-tertiary @lg:block">{place}</span>
        )}
      </span>
      <span
        role="gridcell"
        className="hidden w-20 shrink-0 text-right text-footnote text-tertiary tabular-nums @md:block"
      >
        {!item.is_dir && !item.stat_skipped && formatBytes(item.size)}
      </span>
      <span role="gridcell" className="hidden w-24 shrink-0 truncate text-footnote text-tertiary @2xl:block">
        {item.is_dir ? t("content:types.folder") : fileTypeLabel(item, t)}
      </span>
      <span
        role="gridcell"
        className="hidden w-28 shrink-0 text-right text-footnote whitespace-nowrap text-tertiary tabular-nums @md:block"
      >
        {changed}
      </span>
    </>
  );
}

/** One picture of the grid, with its name below, and its place where several may have that name. */
export function FileCard({ item, client, selected, waits, tagsOf, name, keyword = "", place }: EntryProps) {
  if (!item) return <Skeleton className="aspect-4/3 w-full rounded-control" />;
  return (
    <span role="gridcell" className="block">
      <span
        draggable
        data-photo-selection-ignore=""
        className={cn("relative block rounded-control", selected && "outline-2 outline-offset-2 outline-accent")}
      >
        <Thumb item={item} client={client} isGrid waits={waits} />
        {selected && (
          <span className="absolute top-2 left-2 grid size-4 place-items-center rounded bg-brand text-on-brand">
            <Check className="size-3" strokeWidth={2.5} aria-hidden />
          </span>
        )}
      </span>
      <span className="mt-1.5 flex items-center gap-2 text-footnote">
        {name ?? (
          <span dir="auto" className="truncate text-left text-secondary">
            <EntryName item={item} client={client} keyword={keyword} />
          </span>
        )}
        <FileTagDots tags={tagsOf(item)} />
      </span>
      {place && <span className="block truncate text-caption text-tertiary">{place}</span>}
    </span>
  );
}
