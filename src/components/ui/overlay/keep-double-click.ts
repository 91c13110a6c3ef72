import { DIALOG_SELECTOR } from "./focus.ts";

/**
 * Many people press everything twice. When the first press has closed a menu or a dialog, the second one isn't meant for
 * what lay behind it. And when it has taken away or disabled a button, the second one would mark the nearest word.
 */
export function keepDoubleClick(): () => void {
  let layer: Element | null = null;
  let button: Element | null = null;
  const onPress = (event: MouseEvent) => {
    const { type, detail, target } = event;
    if (!(target instanceof Element)) return;
    if (type === "mousedown") {
      if (detail < 2) {
        layer = target.closest(`[data-dropdown-popup],${DIALOG_SELECTOR}`);
        button = target.closest("button");
      } else if (button && !button.contains(target)) event.preventDefault();
    }
    if (detail < 2 || !layer || layer.contains(target)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  const listeners = new AbortController();
  for (const type of ["mousedown", "click", "dblclick"] as const)
    document.addEventListener(type, onPress, { signal: listeners.signal, capture: true });
  return () => listeners.abort();
}
