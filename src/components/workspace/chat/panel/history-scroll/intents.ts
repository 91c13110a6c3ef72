import { isEditable } from "#src/utils/editable.ts";

const UPWARD_KEYS = new Set(["PageUp", "ArrowUp", "Home"]);
const DOWNWARD_KEYS = new Set(["PageDown", "ArrowDown", "End"]);

/** Whether the reader is about to scroll back, told before anything moves. `touchedAt` is the finger's last height. */
export function isUpwardScrollIntent(event: Event, scroller: Element, touchedAt?: number): boolean {
  // With Ctrl the wheel changes the size of the page.
  if (event instanceof WheelEvent) return event.deltaY < 0 && !event.ctrlKey;
  if (event instanceof KeyboardEvent)
    return !isEditable(event.target) && (event.key === " " ? event.shiftKey : UPWARD_KEYS.has(event.key));
  if (event.type === "touchmove") return touchedAt !== undefined && touchHeight(event) > touchedAt;
  // A press on content lands on a row; only the scroll bar belongs to the scroller itself.
  return event.type === "pointerdown" && event.target === scroller;
}

/** Whether the reader may be about to go on. */
export function isDownwardScrollIntent(event: Event, touchedAt = Infinity): boolean {
  if (event instanceof WheelEvent) return event.deltaY > 0 && !event.ctrlKey;
  if (event instanceof KeyboardEvent)
    return !isEditable(event.target) && (event.key === " " ? !event.shiftKey : DOWNWARD_KEYS.has(event.key));
  return event.type === "touchmove" && touchHeight(event) < touchedAt;
}

export const touchHeight = (event: Event): number => (event as TouchEvent).touches[0]?.clientY ?? 0;

/** Whether something inside the list, such as a long piece of code, takes the scroll for itself. */
export function innerScrollableCanScroll(
  target: EventTarget | null,
  scroller: Element,
  direction: "up" | "down",
): boolean {
  if (!(target instanceof Element)) return false;
  for (let element: Element | null = target; element && element !== scroller; element = element.parentElement) {
    const { scrollTop, scrollHeight, clientHeight } = element;
    if (scrollHeight <= clientHeight) continue;
    const isAtItsEdge = direction === "up" ? scrollTop <= 0 : scrollTop + clientHeight >= scrollHeight - 1;
    if (!isAtItsEdge && /auto|scroll|overlay/.test(getComputedStyle(element).overflowY)) return true;
  }
  return false;
}
