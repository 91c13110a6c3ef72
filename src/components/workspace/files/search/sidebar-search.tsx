import { FileSearch } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { getNextEnabledIndex } from "#src/components/ui/next-enabled-index.ts";
import { useFocusReturn } from "#src/components/ui/overlay/use-focus-return.ts";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import { EntryName } from "../entry-name.tsx";
import { prepareDeviceSearch } from "./device-search.tsx";
import { HitCount } from "./hit-count.tsx";
import { useShownPlace } from "../shown-place.ts";
import { type NameHit, useSidebarNameSearch } from "./use-name-search.ts";

/** As long as somebody goes on typing, the device isn't asked. */
const PAUSE_MS = 300;

type SidebarSearchProps = {
  client: LocalServerClient | null;
  roots: readonly TreeRoot[];
  /** Rises when the user asks for it once more. */
  asked: number;
  isChosen: (item: NasFileItem) => boolean;
  onOpen: (hit: NameHit) => void;
  /** Looks inside the files, too. */
  onLookInside: (keyword: string) => void;
  onClose: () => void;
};

/** Finds entries of the library by name, in place of its tree. */
export function SidebarSearch(props: SidebarSearchProps) {
  const { client, roots, asked, isChosen, onOpen, onLookInside, onClose } = props;
  const { t } = useTranslation("content");
  const [typed, setTyped] = useState("");
  const search = useSidebarNameSearch(client, roots);
  const field = useRef<HTMLInputElement>(null);
  const part = useRef<HTMLDivElement>(null);
  useFocusReturn(part);
  useEffect(prepareDeviceSearch, []);
  useEffect(() => {
    if (asked === 0) return;
    field.current?.focus();
    field.current?.select();
  }, [asked]);
  const run = useEffectEvent((keyword: string) => void search.run(keyword));
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    pause.current = setTimeout(() => run(typed), PAUSE_MS);
    return () => clearTimeout(pause.current);
  }, [typed]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (isComposing(event.nativeEvent)) return;
    if (event.key === "Escape") {
      event.preventDefault();
      onClose();
    } else if (event.key === "Enter" && event.target === field.current) {
      event.preventDefault();
      clearTimeout(pause.current);
      if (typed.trim() && (typed.trim() !== search.keyword || search.error)) void search.run(typed);
    } else moveAlong(event);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- keys of the field and of the results
    <div ref={part} className="flex min-h-0 flex-1 flex-col" onKeyDown={onKeyDown}>
      <SearchField
        inputRef={field}
        value={typed}
        placeholder={t("contextLibrary.sidebar.search.placeholder")}
        showClear={false}
        closeLabel={t("contextLibrary.sidebar.search.close")}
        className="mb-3 shrink-0"
        onValueChange={setTyped}
        onClose={onClose}
      />
      <HitCount count={search.loading ? undefined : search.hits.length} />
      <div className="wall-scroll min-h-0 flex-1 pb-6">
        {search.keyword !== "" && (
          <ContextSidebarSearchResults {...search} onRetry={() => void search.run(search.keyword)}>
            <ul aria-label={t("contextLibrary.sidebar.search.results")}>
              {search.hits.map((hit) => (
                <NameHitRow
                  key={hit.item.path}
                  client={client}
                  hit={hit}
                  keyword={search.keyword}
                  chosen={isChosen(hit.item)}
                  onOpen={() => onOpen(hit)}
                />
              ))}
            </ul>
          </ContextSidebarSearchResults>
        )}
        <button
          type="button"
          data-hit=""
          className="mt-1 flex h-9 w-full cursor-pointer items-center gap-2.5 rounded-control px-3 text-left text-small text-secondary hover:bg-track hover:text-primary"
          onClick={() => onLookInside(typed.trim())}
        >
          <FileSearch className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
          <span className="truncate">{t("contextLibrary.sidebar.search.lookInside")}</span>
        </button>
      </div>
    </div>
  );
}

/** Up and down go from hit to hit, and from the field down to the first one. */
function moveAlong(event: KeyboardEvent<HTMLElement>): void {
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-hit]")];
  const at = rows.indexOf(event.target as HTMLElement);
  if (at < 0 && event.key !== "ArrowDown") return;
  const next = getNextEnabledIndex(event.key, at, Array(rows.length).fill(false), "vertical");
  if (next === null) return;
  event.preventDefault();
  rows[next]?.focus();
}

type ContextSidebarSearchResultsProps = {
  hits: readonly unknown[];
  loading: boolean;
  error: string | null;
  truncated: boolean;
  onRetry?: () => void;
  children: ReactNode;
  className?: string;
};

/** The rows of a search, with what there is to say of it. */
export function ContextSidebarSearchResults(props: ContextSidebarSearchResultsProps) {
  const { hits, loading, error, truncated, onRetry, children, className } = props;
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const note = (text: string) => (
    <p role="status" className="px-3 py-2 text-footnote text-tertiary">
      {text}
    </p>
  );
  return (
    <div className={className}>
      {loading && hits.length === 0 && (
        <div role="status" aria-label={t("contextLibrary.sidebar.search.loading")} className="px-3 py-2">
          <SkeletonText lines={4} />
        </div>
      )}
      {!loading && error !== null && (
        <div className="pb-2">
          {note(t("contextLibrary.sidebar.search.failed"))}
          {onRetry && (
            <Button variant="outline" size="sm" className="ml-3" onClick={onRetry}>
              {common("retry")}
            </Button>
          )}
        </div>
      )}
      {!loading && error === null && hits.length === 0 && note(t("contextLibrary.sidebar.search.empty"))}
      {hits.length > 0 && children}
      {truncated && note(t("contextLibrary.sidebar.search.truncated", { count: hits.length }))}
    </div>
  );
}

type NameHitRowProps = {
  client: LocalServerClient | null;
  hit: NameHit;
  keyword: string;
  chosen: boolean;
  onOpen: () => void;
};

function NameHitRow({ client, hit, keyword, chosen, onOpen }: NameHitRowProps) {
  const place = useShownPlace();
  const { path, filename, file_type: fileType, is_dir: isDir } = hit.item;
  return (
    <li>
      <button
        type="button"
        data-hit=""
        title={filename}
        aria-current={chosen || undefined}
        className={cn(
          "flex w-full cursor-pointer items-start gap-2.5 rounded-control px-3 py-1.5 text-left transition-colors select-none",
          chosen ? "bg-selected shadow-sheet" : "hover:bg-track",
        )}
        onClick={onOpen}
      >
        <span className="mt-0.5 shrink-0">
          <FileTypeIcon name={isDir ? "" : filename} fileType={isDir ? 0 : fileType} />
        </span>
        <span className="min-w-0">
          <span dir="auto" className="block truncate text-left text-small">
            <EntryName item={hit.item} client={client} keyword={keyword} />
          </span>
          {/* Read aloud, the name ends here. */}
          <span className="sr-only">, </span>
          <span className="block truncate text-caption text-tertiary">{place(path)}</span>
        </span>
      </button>
    </li>
  );
}
