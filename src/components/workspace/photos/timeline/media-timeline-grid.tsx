import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import type { MediaItem } from "#shared/media-item.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { MediaSource, TimelineState } from "#src/stores/photos/media-timeline.ts";
import { isComposing } from "#src/utils/composing.ts";
import { groupKey, monthKey } from "#src/utils/photos/capture-time.ts";
import { monthRuns } from "#src/utils/photos/day-runs.ts";
import { GAP, GridPlaces, type Group } from "#src/utils/photos/grid-places.ts";
import { PhotoSelectionMarquee } from "../selection/photo-selection-marquee.tsx";
import { hasGrown, idAt, timelineIds } from "../selection/timeline-ids.ts";
import { usePhotoDragSelection } from "../selection/use-photo-drag-selection.ts";
import { GroupHeader } from "./group-header.tsx";
import { nextStop, type Stop } from "./neighbour.ts";
import { type TileActions, TimelineMediaTile } from "./timeline-media-tile.tsx";
import { firstSeen, GridWindow, NO_VIEW, PADDING, scrollToPlace } from "./grid-window.ts";
import { useSize } from "./use-size.ts";

/** What stands beside the grid steers it by this. */
export type GridHandle = {
  places: GridPlaces;
  scroll: HTMLElement;
  /** So much lies above the first day. */
  lead: number;
  scrollTo: (place: number) => void;
  toEnd: () => void;
};

/** Before the first column; behind the last one stands the track. */
const SIDE = 24;
/** Below it, as on a phone, three tiles stand beside each other, however large they are elsewhere. */
const NARROW = 360;

type MediaTimelineGridProps = {
  client: LocalServerClient;
  source: MediaSource;
  moved?: TimelineState["moved"];
  /** Another list begins at its top, and ends what was being selected. */
  listKey: string;
  mode: "day" | "month";
  /** The least width of a tile. */
  tileSize: number;
  selected: ReadonlySet<string>;
  /** Without it one can only look at them, or take one. */
  onSelect?: (ids: ReadonlySet<string>) => void;
  /** The pictures can only be selected, and these are for good. */
  fixed?: ReadonlySet<string>;
  isFavorite?: (item: MediaItem) => boolean;
  onToggleFavorite?: (item: MediaItem) => void;
  onOpen?: (place: number) => void;
  /** Room below the last row for what floats there. */
  bottomRoom?: number;
  onHandle?: (handle: GridHandle | undefined) => void;
  /** Where the grid begins, when another view leads to it. */
  start?: number | undefined;
  /** Scrolls away above the first day. */
  intro?: { height: number; content: ReactNode } | undefined;
};

/** Pictures by day or month, of which only those stand in the page that can be seen. */
export function MediaTimelineGrid(props: MediaTimelineGridProps) {
  const { client, source, mode, tileSize, selected, onSelect, isFavorite, onOpen, onToggleFavorite } = props;
  const { t } = useTranslation("content");
  const scroll = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLDivElement>(null);
  const size = useSize(scroll);
  const width = size ? size.width - SIDE : 0;
  const least = width < NARROW ? Math.min(tileSize, width / 3 - GAP) : tileSize;
  const places = useMemo(
    () =>
      width > 0 ? new GridPlaces(mode === "month" ? monthRuns(source.runs) : source.runs, width, least) : undefined,
    [source.runs, mode, width, least],
  );
  const { moved, start = 0, onHandle, intro } = props;
  const lead = PADDING + (intro?.height ?? 0);
  const [view, setView] = useState(NO_VIEW);
  const [gridWindow] = useState(
    () => new GridWindow((next, isUrgent) => (isUrgent ? flushSync(() => setView(next)) : setView(next))),
  );
  useLayoutEffect(() => {
    if (!places || !scroll.current || !canvas.current) return;
    gridWindow.sync({ scroll: scroll.current, canvas: canvas.current, places, source, moved, start, lead });
  }, [gridWindow, places, source, moved, start, lead]);
  useEffect(() => {
    // The End key works at once.
    if (document.activeElement === document.body) scroll.current?.focus({ preventScroll: true });
    return () => gridWindow.end();
  }, [gridWindow]);
  const [focused, setFocused] = useState<Stop>({ place: start, isHeading: false });
  const [hasFocus, setHasFocus] = useState(false);
  const takesFocus = useRef(false);

  const ids = useMemo(() => timelineIds(source), [source]);
  const { containerProps, marqueeRef } = usePhotoDragSelection({
    visibleIds: ids,
    selectedIds: selected,
    onSelectionChange: onSelect,
    resetKey: props.listKey,
    scrollRef: scroll,
    idsIn:
      places &&
      (({ left, top, ...band }) => placesIn(places, left, top - lead, band).map((place) => idAt(source, place))),
    // Rows that become known change no order; a library of another length does, unless its rest is only being read.
    isContinued: (before, now) =>
      before.length === now.length || (source.without !== undefined && hasGrown(before, now)),
  });

  const latest = useRef({ selected, source, onSelect, onOpen, onToggleFavorite });
  useLayoutEffect(() => {
    latest.current = { selected, source, onSelect, onOpen, onToggleFavorite };
  });
  /** Where a press with the shift key begins. */
  const pressed = useRef(start);
  const [actions] = useState<TileActions>(() => ({
    open: (place) => latest.current.onOpen?.(place),
    toggleFavorite: (item) => latest.current.onToggleFavorite?.(item),
    toggle: (place) => {
      pressed.current = place;
      const now = new Set(latest.current.selected);
      const id = idAt(latest.current.source, place);
      if (!now.delete(id)) now.add(id);
      latest.current.onSelect?.(now);
    },
  }));

  useLayoutEffect(() => {
    const element = scroll.current;
    if (!places || !element) return;
    onHandle?.({
      places,
      scroll: element,
      lead,
      scrollTo: (place) => scrollToPlace({ scroll: element, places, lead }, place),
      toEnd: () => {
        element.scrollTop = element.scrollHeight;
      },
    });
  }, [places, onHandle, lead]);
  useLayoutEffect(() => {
    const area = scroll.current;
    if (!takesFocus.current || !area) return;
    const { activeElement } = document;
    const { place, isHeading } = focused;
    const stop = isHeading
      ? `[data-heading-of="${place}"] button`
      : `[data-timeline-index="${place}"] [data-photo-cover]`;
    const target = area.querySelector<HTMLElement>(stop);
    // Until the device has told what stands there, the grid has the keyboard itself. Who has gone elsewhere stays there.
    const isHere = activeElement === document.body || area.contains(activeElement);
    takesFocus.current = isHere && !target;
    if (isHere) (target ?? area).focus({ preventScroll: true });
  });

  const chooseBetween = (one: number, other: number) => {
    const first = Math.min(one, other);
    const between = Array.from({ length: Math.abs(one - other) + 1 }, (_, at) => idAt(source, first + at));
    onSelect?.(new Set([...selected, ...between]));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const isStop =
      takesFocus.current || (event.target as Element).closest("[data-timeline-index], [data-heading-of]") !== null;
    if (!places || !isStop || isComposing(event.nativeEvent) || event.altKey || event.metaKey) return;
    const to = nextStop(places, focused, event.key, {
      hasHeadings: onSelect !== undefined && !event.shiftKey,
      height: size?.height ?? 0,
    });
    if (!to) return;
    event.preventDefault();
    if (event.shiftKey) chooseBetween(focused.place, to.place);
    takesFocus.current = true;
    setFocused(to);
    if (scroll.current) scrollToPlace({ scroll: scroll.current, places, lead }, to.place, false);
  };

  /** As in a list of files: one more picture, or all as far as this one. */
  const onClickCapture = (event: MouseEvent) => {
    const cell = (event.target as Element).closest<HTMLElement>("[data-timeline-index]");
    if (!cell || !onSelect || !(event.shiftKey || event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    event.stopPropagation();
    const place = Number(cell.dataset["timelineIndex"]);
    if (!event.shiftKey) return actions.toggle(place);
    chooseBetween(pressed.current, place);
  };

  const isSelecting = selected.size > 0;
  const chosenOf = useMemo(() => counted(places, source, selected), [places, source, selected]);
  const toggleGroup = ({ first, count }: Group) => {
    const next = new Set(selected);
    const all = Array.from({ length: count }, (_, at) => idAt(source, first + at));
    const isWhole = all.every((id) => next.has(id));
    for (const id of all)
      if (isWhole) next.delete(id);
      else next.add(id);
    onSelect?.(next);
  };

  const seen = places && places.total > 0 ? places.between(Math.max(view.top, 0), view.bottom).groups : [];
  const tiles = Array.from({ length: Math.max(view.end - view.first, 0) }, (_, at) => view.first + at);
  const isInView = focused.isHeading
    ? seen.some(({ first }) => first === focused.place)
    : focused.place >= view.first && focused.place < view.end;
  const left = isInView || !hasFocus || !places || focused.place >= places.total ? undefined : focused;
  // The keyboard isn't lost when what it is on leaves the view.
  const leftGroup = left?.isHeading ? places?.groupAt(left.place) : undefined;
  if (left && !leftGroup) tiles.push(left.place);
  const headings = onSelect && leftGroup ? [...seen, leftGroup] : seen;
  /** Tab leads here, and on to what stands behind the grid. */
  const stop: Stop = isInView || left ? focused : { place: places ? firstSeen(places, view) : 0, isHeading: false };
  // Whoever hears or reads them in their order finds each heading above its pictures.
  const cells = [
    ...headings.map((group) => ({ at: group.first - 0.5, group })),
    ...tiles.map((place) => ({ at: place, group: undefined })),
  ].toSorted((a, b) => a.at - b.at);
  const pixels = (places?.tile ?? 0) * devicePixelRatio;

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its tiles are controls, and lead to one another
    <div
      ref={scroll}
      role="group"
      aria-label={t("photoAlbum.title")}
      data-selection-active={isSelecting}
      data-focus-home="[data-photo-cover][tabindex='0']"
      tabIndex={-1}
      className="relative min-h-0 min-w-0 flex-1 overflow-y-scroll outline-none"
      {...containerProps}
      onScroll={() => {
        containerProps.onScroll();
        gridWindow.onScroll();
      }}
      onKeyDown={onKeyDown}
      onFocus={() => setHasFocus(true)}
      onBlur={(event) => setHasFocus(event.currentTarget.contains(event.relatedTarget))}
    >
      <div
        className="relative"
        onClickCapture={onClickCapture}
        style={{ height: (places?.height ?? 0) + lead + PADDING + (props.bottomRoom ?? 0) }}
      >
        {intro && <div className="absolute inset-x-0 top-0 z-10">{intro.content}</div>}
        <div className="sticky top-0 overflow-clip" style={{ height: size?.height ?? 0 }}>
          <div ref={canvas} className="absolute top-0 right-0 left-6 will-change-transform">
            {places &&
              cells.map(({ at, group: heading }) => {
                if (heading)
                  return (
                    <GroupHeader
                      key={`heading ${heading.first}`}
                      first={heading.first}
                      day={heading.day}
                      top={heading.top - view.base}
                      chosen={chosenOf(heading)}
                      count={heading.count}
                      isSelecting={isSelecting}
                      isReachable={stop.isHeading && stop.place === heading.first}
                      onFocus={() => setFocused(({ column }) => ({ place: heading.first, isHeading: true, column }))}
                      onToggle={onSelect && (() => toggleGroup(heading))}
                    />
                  );
                const item = source.item(at);
                const id = idAt(source, at);
                const box = places.boxOf(at);
                const group = places.groupAt(at);
                const isFixed = props.fixed?.has(id);
                return (
                  <div
                    key={at}
                    data-timeline-index={at}
                    data-group-key={monthKey(group?.day ?? 0) || "other"}
                    data-selection-group-key={groupKey(group?.day ?? 0)}
                    data-group-chosen={group && chosenOf(group) > 0 ? "" : undefined}
                    className={isFixed ? "pointer-events-none absolute opacity-55" : "absolute"}
                    style={{ left: box.left, top: box.top - view.base, width: box.width, height: box.height }}
                    onFocus={() => setFocused({ place: at, isHeading: false })}
                  >
                    <TimelineMediaTile
                      client={client}
                      item={item}
                      place={at}
                      id={id}
                      selected={selected.has(id)}
                      favorite={item !== undefined && isFavorite?.(item) === true}
                      isChoice={props.fixed !== undefined}
                      canSelect={onSelect !== undefined}
                      size={pixels > 300 ? 640 : 250}
                      waits={view.isThrown}
                      isReachable={!stop.isHeading && at === stop.place}
                      actions={actions}
                    />
                    {isFixed && (
                      <span className="absolute inset-x-1 bottom-1 truncate rounded-control bg-elevated px-1.5 text-center text-caption font-medium text-primary">
                        {t("photoAlbum.upload.done")}
                      </span>
                    )}
                  </div>
                );
              })}
          </div>
        </div>
        <PhotoSelectionMarquee elementRef={marqueeRef} />
      </div>
    </div>
  );
}

/** The band is told in the coordinates of the scrolled content. */
const placesIn = (places: GridPlaces, left: number, top: number, band: { width: number; height: number }) =>
  places.placesIn({ left: left - SIDE, top, ...band });

/** How many pictures of a group are selected. */
function counted(places: GridPlaces | undefined, source: MediaSource, selected: ReadonlySet<string>) {
  const chosen = new Map<number, number>();
  if (places)
    for (const id of selected) {
      const place = id.startsWith("#") ? Number(id.slice(1)) : source.placeOf(id);
      const group = place >= 0 ? places.groupAt(place) : undefined;
      if (group) chosen.set(group.first, (chosen.get(group.first) ?? 0) + 1);
    }
  return ({ first }: Group): number => chosen.get(first) ?? 0;
}
