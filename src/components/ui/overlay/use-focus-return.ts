import { type RefObject, useLayoutEffect } from "react";
import { takeFocus } from "./focus.ts";

/** For a part of the page that comes and goes: who is in it when it goes gets back to where they came from. */
export function useFocusReturn(part: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = part.current;
    if (!element) return;
    let before: EventTarget | null = null;
    const enter = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget instanceof Element && !element.contains(relatedTarget)) before = relatedTarget;
    };
    element.addEventListener("focusin", enter);
    return () => {
      element.removeEventListener("focusin", enter);
      if (!element.contains(document.activeElement)) return;
      // What it covered can take the focus once it has gone.
      requestAnimationFrame(() => before instanceof Element && takeFocus(before));
    };
  }, [part]);
}
