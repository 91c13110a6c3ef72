import { type RefObject, useLayoutEffect } from "react";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";

const VIEWPORT_MARGIN = 16;

/** Keeps the panel of the open section beside its button, and within the window. */
export function usePanelPlace(
  menu: RefObject<HTMLElement | null>,
  panel: RefObject<HTMLElement | null>,
  section?: string,
) {
  useLayoutEffect(() => {
    const [box, beside] = [menu.current, panel.current];
    const button = box?.querySelector(`[data-capability-section="${section}"]`);
    if (!box || !beside || !button) return;
    const place = () => {
      const lowest = window.innerHeight - beside.offsetHeight - VIEWPORT_MARGIN;
      const wanted = Math.max(VIEWPORT_MARGIN, button.getBoundingClientRect().top);
      const top = Math.min(wanted, Math.max(VIEWPORT_MARGIN, lowest));
      const { left, top: menuTop } = box.getBoundingClientRect();
      // In a narrow window it lies over the menu.
      const right = left + beside.offsetLeft + beside.offsetWidth + VIEWPORT_MARGIN;
      const aside = Math.min(0, window.innerWidth - right);
      beside.style.transform = `translate(${aside}px, ${top - menuTop}px)`;
      beside.style.visibility = "visible";
    };
    const life = new Scope();
    place();
    const frame = requestAnimationFrame(place);
    life.add(() => cancelAnimationFrame(frame));
    if ("ResizeObserver" in window) {
      const observer = new ResizeObserver(place);
      observer.observe(beside);
      life.add(() => observer.disconnect());
    }
    listen(life, window, "scroll", place, { capture: true });
    listen(life, window, "resize", place);
    return () => life.end();
  }, [menu, panel, section]);
}
