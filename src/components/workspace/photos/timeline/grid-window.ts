import type { MediaSource, TimelineState } from "#src/stores/photos/media-timeline.ts";
import { GAP, type GridPlaces, HEADER } from "#src/utils/photos/grid-places.ts";

/** Above the first day, and below the last one. */
export const PADDING = 16;
/** Rows that stand ready outside of the view. */
const SPARE_ROWS = 2;
/** When nothing has moved for so long, the throw is over. */
const REST_MS = 90;
/** Positions are told from here on, as a browser is exact only for small numbers. */
const STRETCH = 100_000;

/** Which pictures stand in the page. */
export type GridView = {
  first: number;
  end: number;
  /** Offsets between which the names of days are needed. */
  top: number;
  bottom: number;
  base: number;
  /** It moves so fast that only what the browser has is worth showing. */
  isThrown: boolean;
};
export const NO_VIEW: GridView = { first: 0, end: 0, top: 0, bottom: 0, base: 0, isThrown: false };

/** The first picture below the upper edge. */
export const firstSeen = (places: GridPlaces, { top }: GridView): number =>
  Math.max(places.placeAt(Math.max(top + SPARE_ROWS * (places.tile + GAP), 0)), 0);

type Shown = {
  scroll: HTMLElement;
  /** Holds the tiles, and is moved against the scrolling. */
  canvas: HTMLElement;
  places: GridPlaces;
  source: MediaSource;
  moved: TimelineState["moved"];
  /** Where it begins. */
  start: number;
  /** So much lies above the first day. */
  lead: number;
};

/**
 * Decides which part of a grid stands in the page. The tiles lie in a layer that stays in the view while the list moves
 * below it, so that no frame is empty, however fast somebody scrolls. What is looked at keeps its place when others come
 * or go, and when the grid gets another width or size.
 */
export class GridWindow {
  readonly #tell: (view: GridView, isUrgent: boolean) => void;
  #shown: Shown | undefined;
  #view = NO_VIEW;
  /** The picture that is looked at, and how far below the upper edge it stands. */
  #anchor = { place: 0, path: undefined as string | undefined, offset: 0 };
  #lastTop = 0;
  #rest: ReturnType<typeof setTimeout> | undefined;

  constructor(tell: (view: GridView, isUrgent: boolean) => void) {
    this.#tell = tell;
  }

  sync(next: Shown): void {
    const before = this.#shown;
    this.#shown = next;
    if (before?.places === next.places) {
      next.source.show(this.#view.first, this.#view.end);
      return;
    }
    const { scroll, places, start, lead } = next;
    const hasBegun = before !== undefined && before.places.total > 0;
    // At the very top one wants to see what is new, unless the pointer is on something.
    if (hasBegun && (scroll.scrollTop > 0 || scroll.matches(":hover"))) this.#keepAnchor(next);
    else {
      if (!hasBegun && start > 0) this.#scrollTo(scrollTopFor(scroll, places, start, lead));
      this.#remember();
    }
    this.#look(false, false);
    next.source.show(this.#view.first, this.#view.end);
  }

  onScroll(): void {
    const shown = this.#shown;
    if (!shown) return;
    const { scrollTop, clientHeight } = shown.scroll;
    const distance = Math.abs(scrollTop - this.#lastTop);
    // Our own change of it comes back as an event.
    if (distance < 1) return;
    this.#lastTop = scrollTop;
    this.#remember();
    const isThrown = distance > clientHeight / 2 || (this.#view.isThrown && distance > clientHeight / 8);
    // In this frame, or it would show what stood here before.
    this.#look(isThrown, true);
    const tellSource = () => this.#shown?.source.show(this.#view.first, this.#view.end);
    if (!isThrown) tellSource();
    clearTimeout(this.#rest);
    this.#rest = setTimeout(() => {
      this.#look(false, false);
      tellSource();
    }, REST_MS);
  }

  end(): void {
    clearTimeout(this.#rest);
  }

  #keepAnchor({ places, source, moved, lead }: Shown): void {
    const { path, place, offset } = this.#anchor;
    const found = path === undefined ? -1 : source.placeOf(path);
    const now = found >= 0 ? found : Math.min(moved?.(place).place ?? place, Math.max(places.total - 1, 0));
    this.#anchor = { place: now, path: source.item(now)?.path ?? path, offset };
    this.#scrollTo(places.boxOf(now).top - offset + lead);
  }

  #scrollTo(top: number): void {
    const { scroll } = this.#shown as Shown;
    scroll.scrollTop = top;
    this.#lastTop = scroll.scrollTop;
  }

  #remember(): void {
    const { scroll, places, source, lead } = this.#shown as Shown;
    const top = scroll.scrollTop - lead;
    const place = places.placeAt(Math.max(top, 0));
    this.#anchor = { place, path: source.item(place)?.path, offset: places.boxOf(place).top - top };
  }

  #look(isThrown: boolean, isUrgent: boolean): void {
    const { scroll, canvas, places, lead } = this.#shown as Shown;
    const [top, height] = [scroll.scrollTop - lead, scroll.clientHeight];
    const spare = SPARE_ROWS * (places.tile + GAP);
    const { first, end } = places.between(Math.max(top - spare, 0), top + height + spare);
    const base = Math.floor(Math.max(top, 0) / STRETCH) * STRETCH;
    canvas.style.transform = `translateY(${base - top}px)`;
    const old = this.#view;
    if (old.first === first && old.end === end && old.base === base && old.isThrown === isThrown) return;
    this.#view = { first, end, top: top - spare, bottom: top + height + spare, base, isThrown };
    this.#tell(this.#view, isUrgent);
  }
}

function scrollTopFor(scroll: HTMLElement, places: GridPlaces, place: number, lead: number, isAtTop = true): number {
  const box = places.boxOf(place);
  const isFirst = places.groupAt(place)?.first === place;
  const top = box.top + lead - (isFirst ? HEADER + GAP : 0) - GAP;
  const bottom = box.top + box.height + lead + PADDING;
  if (isAtTop || top < scroll.scrollTop) return top;
  return Math.max(bottom - scroll.clientHeight, scroll.scrollTop);
}

/** Brings a picture into the view: to its top, with the name of the day that begins there, or only as far as needed. */
export function scrollToPlace(
  { scroll, places, lead }: Pick<Shown, "scroll" | "places" | "lead">,
  place: number,
  isAtTop = true,
): void {
  scroll.scrollTop = scrollTopFor(scroll, places, place, lead, isAtTop);
}
