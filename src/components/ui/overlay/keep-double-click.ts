import { DIALOG_SELECTOR } from "./focus.ts";

/**
 * Many people press everything twice. When the first press has closed a menu or a dialog, the second one isn't meant for
 * what lay behind it. Nor is it when another button has taken the place of the one that was pressed: a "Cancel" would undo
 * what has just begun. And when a button is gone or disabled, the second press would mark the nearest word.
 */
export function keepDoubleClick(): () => void {
  let layer: Element | null = null;
  let button: Element | null = null;
  let name = "";
  const onPress = (event: MouseEvent) => {
    const { type, detail, target } = event;
    if (!(target instanceof Element)) return;
    if (type === "mousedown") {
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
  const listeners = new AbortController();
  for (const type of ["mousedown", "click", "dblclick"] as const)
    document.addEventListener(type, onPress, { signal: listeners.signal, capture: true });
  return () => listeners.abort();
}

/** Lists may draw a button anew that still does the same. */
const nameOf = (button: Element | null): string => button?.getAttribute("aria-label") ?? button?.textContent ?? "";
