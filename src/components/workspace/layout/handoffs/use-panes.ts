import { useEffect } from "react";
import {
  canHoldFocus,
  DIALOG_SELECTOR,
  focusableElements,
  isDialogOpen,
  takeFocus,
} from "#src/components/ui/overlay/focus.ts";
import { isComposing } from "#src/utils/composing.ts";

/** The rail, the page, and what stands beside or within it as a part of its own. */
const PANES = "aside, main, [data-pane]";
const paneOf = (element: Element | null) => element?.closest(PANES) ?? null;

/** F6 leads from one part of the window to the next, where the keyboard was there or where one begins. */
export function usePanes(): void {
  useEffect(() => {
    const places = new WeakMap<Element, Element>();
    const remember = ({ target }: FocusEvent) => {
      const pane = target instanceof Element && paneOf(target);
      if (pane && pane !== target) places.set(pane, target);
    };
    const enter = (pane: Element): boolean => {
      const own = (stop: Element | null | undefined) => stop && paneOf(stop) === pane;
      const before = places.get(pane);
      if (own(before) && takeFocus(before)) return true;
      // Where one writes or chooses comes before the buttons above it.
      const homes = [...pane.querySelectorAll<HTMLElement>("[data-focus-home]")];
      const home = homes.map((part) => part.querySelector(part.dataset["focusHome"]!)).find(own);
      return takeFocus(home) || focusableElements(pane).some((stop) => own(stop) && takeFocus(stop));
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
