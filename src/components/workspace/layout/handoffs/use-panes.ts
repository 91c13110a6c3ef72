import { useEffect } from "react";
import { canHoldFocus, DIALOG_SELECTOR, isDialogOpen, takeFocus } from "#src/components/ui/overlay/focus.ts";
import { enterPane, PANES, paneOf } from "#src/components/ui/overlay/panes.ts";
import { isComposing } from "#src/utils/composing.ts";

/** F6 leads from one part of the window to the next, where the keyboard was there or where one begins. */
export function usePanes(): void {
  useEffect(() => {
    const places = new WeakMap<Element, Element>();
    const remember = ({ target }: FocusEvent) => {
      const pane = target instanceof Element && paneOf(target);
      if (pane && pane !== target) places.set(pane, target);
    };
    const enter = (pane: Element): boolean => {
      const before = places.get(pane);
      return (before !== undefined && paneOf(before) === pane && takeFocus(before)) || enterPane(pane);
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, shiftKey, ctrlKey, altKey, metaKey, defaultPrevented } = event;
      if (key !== "F6" || ctrlKey || altKey || metaKey || defaultPrevented || isComposing(event)) return;
      // A dialog keeps the keyboard; large ones have parts of their own.
      const dialog = document.activeElement?.closest(DIALOG_SELECTOR);
      if (!dialog && isDialogOpen()) return;
      const panes = [...(dialog ?? document).querySelectorAll(PANES)].filter(canHoldFocus);
      const at = panes.indexOf(paneOf(document.activeElement) ?? document.body);
      const onwards = [...panes.slice(at + 1), ...panes.slice(0, Math.max(at, 0))];
      event.preventDefault();
      (shiftKey ? onwards.toReversed() : onwards).some(enter);
    };
    document.addEventListener("focusin", remember);
    document.addEventListener("keydown", onKeyDown);
    return () => {
      document.removeEventListener("focusin", remember);
      document.removeEventListener("keydown", onKeyDown);
    };
  }, []);
}
