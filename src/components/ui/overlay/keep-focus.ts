import { canHoldFocus, DIALOG_SELECTOR, focusableElements, takeFocus } from "./focus.ts";
import { homeOf } from "./panes.ts";

/** Something of the page is left around what has gone. Who loses all of it is led on by the next page. */
const WITHIN_PAGE = `main *,aside,section,[data-dropdown-popup],${DIALOG_SELECTOR}`;

/** How long what stands there next may be on its way. */
const LOADING_MS = 1000;

/** Where an element stands. It stays between the same neighbours when the element is gone. */
export function placeOf(element: Element | null | undefined): Range {
  const place = new Range();
  if (element?.isConnected) place.selectNode(element);
  return place;
}

/**
 * Who presses a button that goes goes on in its row or the next one, else where one begins in a part of the page with
 * `data-focus-home`, else at the nearest control.
 */
export function keepFocus(): () => void {
  const place = new Range();
  let frame = 0;
  let pressed: EventTarget | null = null;
  const onEnter = ({ target }: FocusEvent) => {
    cancelAnimationFrame(frame);
    if (target instanceof Element) place.selectNode(target);
  };
  const onLeave = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget || !(target instanceof Element)) return;
    const latest = performance.now() + LOADING_MS;
    const goOn = () => {
      if (document.activeElement !== document.body || canHoldFocus(target)) return;
      if (!focusBeside(place, performance.now() < latest)) frame = requestAnimationFrame(goOn);
    };
    // Whoever took it away may have a better place.
    frame = requestAnimationFrame(() => (frame = requestAnimationFrame(goOn)));
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.type === "keydown" && !event.repeat) pressed = event.target;
    if (event.key !== "Enter" || event.target === pressed) return;
    // It was meant for what had the focus before: the key is still held down, or has just closed or opened something.
    event.preventDefault();
    event.stopPropagation();
  };
  const listeners = new AbortController();
  const { signal } = listeners;
  document.addEventListener("focusin", onEnter, { signal });
  document.addEventListener("focusout", onLeave, { signal });
  for (const type of ["keydown", "keypress"] as const) {
    window.addEventListener(type, onKey, { signal, capture: true });
  }
  return () => {
    listeners.abort();
    cancelAnimationFrame(frame);
  };
}

/** False as long as it waits for what stands there next. */
export function focusBeside(place: Range, mayWait = false): boolean {
  const { startContainer: nearest } = place;
  if (!(nearest instanceof Element) || !nearest.closest(WITHIN_PAGE)) return true;
  const part = nearest.closest<HTMLElement>("[data-focus-home]");
  const follows = (stop: Element) => place.comparePoint(stop, 0) >= 0;
  for (let around: Element | null = part && nearest; around && around !== part; around = around.parentElement) {
    const rows = [...around.querySelectorAll("[data-row-stop]")];
    if ([...rows.filter(follows), ...rows.toReversed()].some(takeFocus)) return true;
  }
  const home = part ? homeOf(part) : undefined;
  if (takeFocus(home)) return true;
  if (mayWait && (home || nearest.querySelector("[data-slot='skeleton']"))) return false;
  for (let around: Element | null = nearest; around; around = around.parentElement) {
    const stops = focusableElements(around);
    if ([...stops.filter(follows), ...stops.toReversed(), around].some(takeFocus)) break;
  }
  return true;
}
