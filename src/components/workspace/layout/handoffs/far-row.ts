import { takeFocusOnceDrawn } from "#src/components/ui/overlay/focus.ts";
import { rowsOf } from "#src/components/ui/overlay/panes.ts";

const scrolls = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY);

function scrollerOf(element: Element | undefined): Element | undefined {
  for (let around = element?.parentElement; around; around = around.parentElement) if (scrolls(around)) return around;
  return undefined;
}

/** How far down a key leads, in pages. */
const PAGES: Record<string, number> = { Home: -Infinity, End: Infinity, PageUp: -1, PageDown: 1 };
/** A long list draws its rows a moment after it was scrolled. Until then those from before look like all there are. */
const SETTLED_FRAMES = 3;
/** So long it may find out how long it is. What is loaded after that stands beyond the end that was meant. */
const SCROLLED_FRAMES = 8;

/**
 * Scrolls the list as the key does by itself, and takes the focus along: to the row that then stands where this one stood,
 * or to the last one that way. Answers whether it is such a key.
 */
export function goFar(pane: Element, row: Element, key: string): boolean {
  const pages = PAGES[key];
  if (pages === undefined) return false;
  const list = scrollerOf(row) ?? scrollerOf(rowsOf(pane).at(-1));
  const isDown = pages > 0;
  const isToEnd = !Number.isFinite(pages);
  const { top, height } = row.getBoundingClientRect();
  const before = list?.scrollTop ?? 0;
  const way = isToEnd ? 0 : pages * Math.max((list?.clientHeight ?? 0) - height, height);
  const scroll = () => {
    if (list) list.scrollTop = isToEnd ? (isDown ? list.scrollHeight : 0) : before + way;
  };
  scroll();
  const wanted = top + way - ((list?.scrollTop ?? 0) - before);
  const distance = (stop: Element) => Math.abs(stop.getBoundingClientRect().top - wanted);
  let found: Element | undefined;
  let [frames, since] = [0, 0];
  takeFocusOnceDrawn(() => {
    if (isToEnd && frames++ < SCROLLED_FRAMES) scroll();
    const rows = rowsOf(pane);
    const at = rows.indexOf(row);
    const onwards = at < 0 ? rows : isDown ? rows.slice(at) : rows.slice(0, at + 1);
    const others = onwards.length > 1 ? onwards.filter((stop) => stop !== row) : onwards;
    const next = isToEnd ? rows.at(isDown ? -1 : 0) : others.toSorted((a, b) => distance(a) - distance(b))[0];
    since = next === found ? since + 1 : 0;
    found = next;
    if (since < SETTLED_FRAMES) return undefined;
    next?.scrollIntoView({ block: "nearest" });
    return next;
  });
  return true;
}
