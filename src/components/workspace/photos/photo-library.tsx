import { ImageUp, Images, Minus, Plus, SearchX } from "lucide-react";
import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { Slider } from "#src/components/ui/slider.tsx";
import { chooseByKey } from "#src/components/ui/tabs.tsx";
import { DesktopModuleHeader, DesktopModuleHeaderTab } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleSearch } from "#src/components/ui/window/module-search.tsx";
import { useElementWidth } from "#src/hooks/use-element-width.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useMediaTimeline } from "#src/stores/photos/use-media-timeline.ts";
import { buildTimelineYearSummaries } from "#src/utils/photos/media-groups.ts";
import { getPhotoTileSize, MOST_ZOOM } from "#src/utils/photos/tile-size.ts";
import { AlbumsHome } from "./albums/albums-home.tsx";
import type { PhotoAlbumPanelProps, PhotoViewMode } from "./photo-album-panel.tsx";
import { PhotoAlbumSearchField } from "./photo-album-search-field.tsx";
import { PhotoGrid } from "./photo-grid.tsx";
import type { PhotoScreen } from "./photo-screens.ts";
import { ScreenPage } from "./screen-page.tsx";
import { firstOf, PhotoTimelineScrubber } from "./timeline/photo-timeline-scrubber.tsx";
import type { GridHandle } from "./timeline/media-timeline-grid.tsx";
import { TimelineYearGrid } from "./timeline/timeline-year-grid.tsx";
import { useContentUpload } from "./upload/use-content-upload.tsx";
import { usePictureSearch } from "./use-picture-search.ts";
import { useScreens } from "./use-screens.ts";

const VIEWS = [
  ["all", "photoAlbum.views.all"],
  ["month", "photoAlbum.views.months"],
  ["year", "photoAlbum.views.years"],
] as const satisfies [PhotoViewMode, string][];
const USUAL_ZOOM = 3;
/** Below it the search has no room in the middle, beside the views. */
const WIDE_HEADER = 700;

type PhotoLibraryProps = Omit<PhotoAlbumPanelProps, "client"> & { client: LocalServerClient };

/** The library of one device, by day, month or year. */
export function PhotoLibrary({ client, viewMode, onViewModeChange, refreshKey = 0, ...inputs }: PhotoLibraryProps) {
  const { t } = useTranslation("content");
  const timeline = useMediaTimeline(client, refreshKey);
  const { phase, source, months } = timeline;
  const [zoom, setZoom] = useState(USUAL_ZOOM);
  const [query, setQuery] = useState("");
  const [library, setLibrary] = useState<HTMLElement | null>(null);
  const isNarrow = (useElementWidth(library) ?? WIDE_HEADER) < WIDE_HEADER;
  const [grid, setGrid] = useState<GridHandle>();
  /** Where the pictures go on when one comes back from the years or from a search. */
  const [start, setStart] = useState(0);
  const search = usePictureSearch(client, query);
  const years = useMemo(() => buildTimelineYearSummaries(months, []), [months]);

  const { screen, show, update } = useScreens(client, inputs);
  const isSearching = search.source !== undefined;
  const leave = () => {
    // A grid that has left the page has forgotten how far it was scrolled.
    if (grid?.scroll.isConnected && !isSearching) setStart(grid.places.placeAt(grid.scroll.scrollTop));
  };

  // What was deleted or restored on the page before this is told to other windows only.
  const isAway = screen !== undefined;
  const lookAgain = useEffectEvent(() => void timeline.refresh());
  useEffect(() => (isAway ? () => lookAgain() : undefined), [isAway]);

  /** What was uploaded is counted among the albums, too. */
  const [uploads, setUploads] = useState(0);
  const upload = useContentUpload(client, () => {
    void timeline.refresh();
    setUploads((before) => before + 1);
  });

  const find = (text: string) => {
    leave();
    setQuery(text);
  };

  const open = (next: PhotoScreen | undefined) => {
    if (!screen) leave();
    setQuery("");
    show(next);
  };
  const openView = (mode: PhotoViewMode) => {
    if (screen) show(undefined);
    else leave();
    onViewModeChange(mode);
  };
  const shownView = screen ? VIEWS.length : VIEWS.findIndex(([mode]) => mode === viewMode);

  const page = screen && screen.kind !== "home" && !query && (
    <ScreenPage
      client={client}
      screen={screen}
      refreshKey={refreshKey + uploads}
      tileSize={getPhotoTileSize(zoom)}
      belowTitleBar={inputs.belowTitleBar}
      onOpen={open}
      onPerson={(id, cluster) =>
        update((now) => (now?.kind === "person" && now.cluster.id === id ? { ...now, cluster } : now))
      }
      onOpenVoicePerson={inputs.onOpenVoicePerson}
    />
  );
  const content = () => {
    if (isSearching || search.isFailed) {
      if (search.isFailed)
        return <DataUnavailableState className="flex-1" availability="failed" onAction={search.again} />;
      if (search.source?.total === 0)
        return (
          <EmptyState
            className="flex-1"
            icon={SearchX}
            title={t("photoAlbum.empty.noHits")}
            description={search.query}
          />
        );
    }
    if (phase === "failed")
      return <DataUnavailableState className="flex-1" availability="failed" onAction={() => void timeline.refresh()} />;
    if (phase === "ready" && source.total === 0)
      return (
        <EmptyState
          className="flex-1"
          icon={Images}
          title={t("photoAlbum.empty.title")}
          description={t("photoAlbum.empty.defaultDescription")}
          action={
            <Button variant="outline" size="sm" onClick={upload.choose}>
              {t("photoAlbum.upload.title")}
            </Button>
          }
        />
      );
    if (phase === "loading" && source.total === 0 && !isSearching)
      return <WaitingPictures size={getPhotoTileSize(zoom)} />;
    if (viewMode === "year" && !isSearching)
      return (
        <TimelineYearGrid
          summaries={years}
          client={client}
          onOpen={({ latestMonthKey }) => {
            setStart(firstOf(source.runs, latestMonthKey));
            onViewModeChange("month");
          }}
        />
      );
    return null;
  };
  const home = screen && !isSearching && <AlbumsHome client={client} refreshKey={refreshKey + uploads} onOpen={open} />;
  const instead = home || content();

  if (page)
    return (
      <section
        aria-label={t("photoAlbum.title")}
        // Who comes from a dialog stands on the page, not on the first of its buttons.
        data-focus-home="[data-photo-detail]"
        className="@container relative flex min-h-0 flex-1 flex-col"
      >
        {page}
      </section>
    );
  return (
    <section
      ref={setLibrary}
      aria-label={t("photoAlbum.title")}
      className="@container relative flex min-h-0 flex-1 flex-col after:pointer-events-none after:absolute after:inset-0 after:z-50 data-dropping:after:rounded-card data-dropping:after:inset-ring-2 data-dropping:after:inset-ring-accent"
      {...upload.area}
    >
      <DesktopModuleHeader
        titlebar={!inputs.belowTitleBar}
        start={
          <>
            {inputs.headerLeading}
            <div
              role="tablist"
              aria-label={t("photoAlbum.views.label")}
              tabIndex={-1}
              className="flex min-w-0 scroll-sideways gap-7 [scrollbar-width:none] @max-[36rem]/module-header:gap-4"
              onKeyDown={(event) =>
                chooseByKey(event, shownView, (at) => {
                  const view = VIEWS[at];
                  if (view) openView(view[0]);
                  else open({ kind: "home" });
                })
              }
            >
              {VIEWS.map(([mode, label]) => (
                <DesktopModuleHeaderTab
                  key={mode}
                  role="tab"
                  active={mode === viewMode && !screen}
                  onClick={() => openView(mode)}
                >
                  {t(label)}
                </DesktopModuleHeaderTab>
              ))}
              <DesktopModuleHeaderTab role="tab" active={screen !== undefined} onClick={() => open({ kind: "home" })}>
                {t("photoAlbum.albums.title")}
              </DesktopModuleHeaderTab>
            </div>
          </>
        }
        center={!isNarrow && <PhotoAlbumSearchField query={query} onQueryChange={find} />}
        end={
          <>
            {isNarrow && (
              <ModuleSearch
                value={query}
                onValueChange={find}
                ariaLabel={t("photoAlbum.search")}
                placeholder={t("photoAlbum.searchPlaceholder")}
                clearLabel={t("photos.clearSearch")}
              />
            )}
            {!screen && viewMode !== "year" && <SizeControl zoom={zoom} onChange={setZoom} />}
            {
              <Button variant="ghost" size="icon-sm" aria-label={t("photoAlbum.upload.add")} onClick={upload.choose}>
                <ImageUp className="size-4.5" />
              </Button>
            }
            {upload.element}
          </>
        }
      />
      <p
        role="status"
        className={cn(
          "pointer-events-none absolute inset-x-0 top-20 z-20 mx-auto w-fit rounded-full bg-elevated px-4 py-1.5 text-footnote text-secondary shadow-float transition-opacity",
          search.isPending ? "delay-500" : "opacity-0",
        )}
      >
        {search.isPending && t("contextLibrary.search.searching")}
      </p>
      {instead ?? (
        <div
          aria-busy={search.isPending}
          // Most answers come sooner than that.
          className={cn("flex min-h-0 flex-1 transition-opacity", search.isPending && "opacity-40 delay-500")}
        >
          <PhotoGrid
            key={isSearching ? "search" : "all"}
            client={client}
            source={search.source ?? source}
            moved={isSearching ? undefined : timeline.moved}
            listKey={isSearching ? query : "all"}
            mode={viewMode === "month" ? "month" : "day"}
            tileSize={getPhotoTileSize(zoom)}
            onHandle={setGrid}
            start={isSearching ? 0 : start}
            onChanged={() => {
              void timeline.refresh();
              if (isSearching) search.again();
            }}
          />
          <PhotoTimelineScrubber runs={(search.source ?? source).runs} grid={grid} />
        </div>
      )}
    </section>
  );
}

/** The first rows of a library that isn't known yet. */
const WaitingPictures = ({ size }: { size: number }) => (
  <div aria-hidden className="min-h-0 flex-1 overflow-hidden px-6 pt-4">
    {[5, 7, 3].map((count) => (
      <div key={count} className="mb-5">
        <Skeleton className="mb-2.5 h-3.5 w-28" />
        <div className="flex gap-1">
          {Array.from({ length: count }, (_, at) => (
            <Skeleton key={at} className="aspect-square shrink-0 rounded-[2px]" style={{ width: size }} />
          ))}
        </div>
      </div>
    ))}
  </div>
);

function SizeControl({ zoom, onChange }: { zoom: number; onChange: (zoom: number) => void }) {
  const { t } = useTranslation("content");
  const step = (by: number) => () => onChange(Math.min(Math.max(Math.round(zoom) + by, 1), MOST_ZOOM));
  return (
    <div className="hidden items-center gap-0.5 @xl:flex">
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={t("photoAlbum.size.smaller")}
        disabled={zoom <= 1}
        onClick={step(-1)}
      >
        <Minus className="size-3.5" />
      </Button>
      <div className="hidden @3xl:flex">
        <Slider ariaLabel={t("photoAlbum.size.label")} min={1} max={MOST_ZOOM} value={zoom} onChange={onChange} />
      </div>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={t("photoAlbum.size.larger")}
        disabled={zoom >= MOST_ZOOM}
        onClick={step(1)}
      >
        <Plus className="size-3.5" />
      </Button>
    </div>
  );
}
