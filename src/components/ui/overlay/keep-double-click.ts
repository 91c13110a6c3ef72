import { DIALOG_SELECTOR } from "./focus.ts";

/** Two presses of a key that are this near each other were meant for the same thing. */
const HASTE_MS = 400;
const PRESSABLE = "button,a[href],summary,[role='button'],[role^='menuitem'],[role='option']";

/**
 * Many people press everything twice. When the first press has closed a menu or a dialog, the second one isn't meant for
 * what lay behind it. Nor is it when another button has taken the place of the one that was pressed: a "Cancel" would undo
 * what has just begun. And when a button is gone or disabled, the second press would mark the nearest word. With keys it is the focus that has
 * moved on by itself.
 */
export function keepDoubleClick(): () => void {
  let layer: Element | null = null;
  let button: Element | null = null;
  let name = "";
  const onPress = (event: MouseEvent) => {
    const { type, detail, target } = event;
    if (!(target instanceof Element)) return;
    if (type === "mousedown") {
      keyed = null;
      if (detail < 2) {
        layer = target.closest(`[data-dropdown-popup],${DIALOG_SELECTOR}`);
        button = target.closest("button");
        name = nameOf(button);
      } else if (button && !button.contains(target)) event.preventDefault();
    }
    const isReplaced = button?.isConnected === false && nameOf(target.closest("button")) !== name;
    if (detail < 2 || !(isReplaced || (layer && !layer.contains(target)))) return;
    event.preventDefault();
    event.stopPropagation();
  };
  let keyed: Element | null = null;
  let keyedAt = 0;
  const onKey = (event: KeyboardEvent) => {
    const { key, target, timeStamp } = event;
    if (event.repeat) return;
    const isPress = (key === "Enter" || key === " ") && target instanceof Element && target.matches(PRESSABLE);
    if (isPress && keyed && keyed !== target && timeStamp - keyedAt < HASTE_MS) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    keyed = isPress ? target : null;
    keyedAt = timeStamp;
  };
  const listeners = new AbortController();
  document.addEventListener("keydown", onKey, { signal: listeners.signal, capture: true });
  for (const type of ["mousedown", "click", "dblclick"] as const)
    document.addEventListener(type, onPress, { signal: listeners.signal, capture: true });
  return () => listeners.abort();
}

/** Lists may draw a button anew that still does the same. */
const nameOf = (button: Element | null): string => button?.getAttribute("aria-label") ?? button?.textContent ?? "";
