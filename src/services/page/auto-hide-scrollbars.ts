const scrolling = "is-scrolling";
const visibleFor = 800;

const scrolledElement = (page: Document, target: EventTarget | null): Element | null =>
  target === page ? (page.scrollingElement ?? page.documentElement) : target instanceof Element ? target : null;

/** Marks what scrolls, so that its scrollbar shows for a moment. One listener serves the whole document. */
export function installAutoHideScrollbars(page: Document = document): () => void {
  const timers = new Map<Element, ReturnType<typeof setTimeout>>();
  const hide = (element: Element) => {
    clearTimeout(timers.get(element));
    timers.delete(element);
    element.classList.remove(scrolling);
  };
  const show = ({ target }: Event) => {
    const element = scrolledElement(page, target);
    if (!element) return;
    element.classList.add(scrolling);
    clearTimeout(timers.get(element));
    timers.set(element, setTimeout(hide, visibleFor, element));
  };
  page.addEventListener("scroll", show, { capture: true, passive: true });
  return () => {
    page.removeEventListener("scroll", show, { capture: true });
    for (const element of timers.keys()) hide(element);
  };
}
