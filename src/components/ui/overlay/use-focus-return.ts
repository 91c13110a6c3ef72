import { type RefObject, useLayoutEffect } from "react";
import { canHoldFocus, DIALOG_SELECTOR, lastFocusOutsideTransientOverlays, shownPage, takeFocus } from "./focus.ts";
import { focusBeside, placeOf } from "./keep-focus.ts";

const OVERLAY_SELECTOR = `[data-dropdown-popup],${DIALOG_SELECTOR}`;

/** For a part of the page that comes and goes: who is in it when it goes gets back to where they came from. */
export function useFocusReturn(part: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = part.current;
    if (!element) return;
    const page = shownPage();
    let before: { target: Element; place: Range } | undefined;
    let latest: EventTarget | null = null;
    const enter = ({ target, relatedTarget }: FocusEvent) => {
      latest = target;
      const last = lastFocusOutsideTransientOverlays();
      // What this part covers has lost the focus before.
      const covered = last?.isConnected && !canHoldFocus(last) ? last : undefined;
      const from = relatedTarget instanceof Element ? relatedTarget : covered;
      if (!from || element.contains(from)) return;
      // Menus and questions that were opened from here lead back here.
      const overlay = from.closest(OVERLAY_SELECTOR);
      if (overlay && !overlay.contains(element)) return;
      before = { target: from, place: placeOf(from) };
    };
    element.addEventListener("focusin", enter);
    return () => {
      element.removeEventListener("focusin", enter);
      const { activeElement } = document;
      // What had the focus may have gone a moment earlier, or a question that was asked from here is on its way out.
      const isLost = activeElement === document.body && latest instanceof Element && !canHoldFocus(latest);
      const question = activeElement?.closest("[role='alertdialog'][data-state='closed']");
      const wasAskedHere = question && latest === lastFocusOutsideTransientOverlays();
      if (!isLost && !wasAskedHere && !element.contains(activeElement)) return;
      const goBack = () => {
        if (question?.isConnected) requestAnimationFrame(goBack);
        else if (before && !takeFocus(before.target) && page === shownPage()) focusBeside(before.place);
      };
      // What it covered can take the focus once it has gone.
      requestAnimationFrame(goBack);
    };
  }, [part]);
}
