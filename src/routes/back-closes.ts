import type { HistoryLocation, RouterHistory } from "@tanstack/react-router";
import { DIALOG_SELECTOR } from "#src/components/ui/overlay/focus.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { beforeRouter } from "./router.ts";

const OVERLAY = `[data-dropdown-popup],${DIALOG_SELECTOR}`;

/** Who works in an overlay has the focus there. */
function topOverlay(): Element | undefined {
  const focused = document.activeElement?.closest(OVERLAY);
  const open = [...document.querySelectorAll(`#overlay-root :is(${OVERLAY})[data-state='open']`)];
  return focused ?? open.at(-1);
}

/** How to close what lies on top of the page, if that isn't the address's own matter. */
function closingOfTop(): (() => void) | undefined {
  const overlay = topOverlay();
  if (overlay) {
    if (overlay.querySelector("[data-in-address]")) return undefined;
    const escape = { key: "Escape", bubbles: true, cancelable: true };
    return () => void overlay.dispatchEvent(new KeyboardEvent("keydown", escape));
  }
  const { railExpanded, setRailExpanded } = useWorkspaceStore.getState();
  const isOverPage = railExpanded && !matchMedia("(min-width: 768px)").matches;
  return isOverPage ? () => setRailExpanded(false) : undefined;
}

/**
 * From the first page Back leaves the site, whatever lies on top. A phone has no other way to close things, so there the
 * page stands in the history twice, from the first press on: browsers skip what was added before anybody did anything.
 */
function keepOneBehind(router: RouterHistory): void {
  if (desktop() || !matchMedia("(hover: none)").matches) return;
  const hold = () => {
    const { href, state } = router.location;
    if (state.__TSR_index === 0) router.push(href);
  };
  window.addEventListener("click", hold, { capture: true, once: true });
}

/** The router would hear of a change that it makes itself, so the browser's own function is taken. */
function countNewPage(place: number): void {
  const key = crypto.randomUUID();
  const state = { key, __TSR_key: key, __TSR_index: place };
  History.prototype.replaceState.call(window.history, state, "");
}

/**
 * Back closes what lies on top of the page, as Escape does. The browser has changed the address before anybody is asked,
 * so that is taken back first, unseen by the router.
 */
export function letBackClose(router: RouterHistory): void {
  keepOneBehind(router);
  let close: (() => void) | undefined;
  beforeRouter.onPop = (event) => {
    if (close) {
      event.stopImmediatePropagation();
      close();
      close = undefined;
      return;
    }
    const at = router.location.state.__TSR_index;
    // An address that was typed or clicked isn't counted yet, and the way back from it would look like one on.
    if (!event.state) countNewPage(at + 1);
    const to = (event.state as Partial<HistoryLocation["state"]> | null)?.__TSR_index ?? at;
    if (to < at) close = closingOfTop();
    if (!close) return;
    event.stopImmediatePropagation();
    window.history.go(at - to);
  };
}
