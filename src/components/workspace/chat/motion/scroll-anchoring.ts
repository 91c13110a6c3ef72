const PAUSE_MS = 400;

/** The chat's own scroller around an element; the small windows of tool groups don't count. */
export function scrollParentOf(element: Element): HTMLElement | undefined {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (parent.matches("[data-timeline-tool-group-children]") || parent.closest("[data-tool-group-window]")) continue;
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return undefined;
}

type Pause = { timer: ReturnType<typeof setTimeout>; value: string; priority: string };
const pauses = new WeakMap<HTMLElement, Pause>();

/** While a fold moves, the browser must not shift the page to keep a line in place that the fold itself moves. */
export function pauseNativeAnchoring(scroller: HTMLElement): void {
  const { style } = scroller;
  const running = pauses.get(scroller);
  clearTimeout(running?.timer);
  const value = running?.value ?? style.getPropertyValue("overflow-anchor");
  const priority = running?.priority ?? style.getPropertyPriority("overflow-anchor");
  style.setProperty("overflow-anchor", "none");
  const timer = setTimeout(() => {
    pauses.delete(scroller);
    if (value) style.setProperty("overflow-anchor", value, priority);
    else style.removeProperty("overflow-anchor");
  }, PAUSE_MS);
  pauses.set(scroller, { timer, value, priority });
}

/** Remembers where the element stands in the window. The result brings it back there after the layout has changed. */
export function holdInPlace(element: Element): () => void {
  const { top } = element.getBoundingClientRect();
  const scroller = scrollParentOf(element);
  return () => {
    if (!scroller) return;
    pauseNativeAnchoring(scroller);
    scroller.scrollTop += element.getBoundingClientRect().top - top;
  };
}
