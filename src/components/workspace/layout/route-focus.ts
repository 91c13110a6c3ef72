import { useLocation } from "@tanstack/react-router";
import { useEffect, useRef } from "react";
import { DIALOG_SELECTOR, focusableElements, takeFocus } from "#src/components/ui/overlay/focus.ts";

const ROUTE_FOCUS_HANDOFF_TIMEOUT_MS = 5000;
const NAVIGATION_ITEM = "nav button, nav a, [data-conversation]";
const OVERLAY = `${DIALOG_SELECTOR},[data-dropdown-popup]`;

/** Some drawers stay in the page while they are closed. */
const isDrawn = (overlay: Element) => getComputedStyle(overlay).visibility !== "hidden";
const isLeaving = (overlay: Element) => overlay.matches("[data-state='closed']") || overlay.closest("[inert]") !== null;

const isCurrent = (item: Element) => item.getAttribute("aria-current") === "page";
const mainRegion = () => document.querySelector("main,[role='main']");

/** What was kept from the page before stands there still, but can't be used. */
const isOutOfReach = (place: Element) =>
  place.matches(":disabled") || place.closest("[inert],[hidden],[aria-hidden='true']") !== null;

/** Whether focus got lost with the page before, or rests on the way to another one. */
export function routeFocusNeedsHandoff(): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body || focused === document.documentElement) return true;
  if (isOutOfReach(focused)) return true;
  const item = focused.closest(NAVIGATION_ITEM);
  return item !== null && !isCurrent(item);
}

/** Where focus belongs after a change of page, the best place first. */
export function routeFocusCandidates(): Element[] {
  const main = mainRegion();
  // While the device is away nothing else can be used.
  const reconnect = document.querySelector("[data-device-reconnect-action]");
  const current = [...document.querySelectorAll(NAVIGATION_ITEM)].find(isCurrent);
  const inMain = main ? [main.querySelector("[data-route-focus-anchor]"), focusableElements(main)[0], main] : [];
  return [...new Set([reconnect, current, ...inMain])].filter((place) => place instanceof Element);
}

function isSettled(before: Element | null): boolean {
  if (!routeFocusNeedsHandoff()) return document.activeElement !== before;
  // Whoever presses an empty place doesn't want to be led elsewhere.
  const wasLeft = before?.isConnected && before.getClientRects().length > 0 && !isOutOfReach(before);
  return wasLeft || routeFocusCandidates().some((place) => takeFocus(place) && showPlace(place));
}

/** In a low window a sidebar has more places than can be seen. */
function showPlace(place: Element): true {
  if (place.matches(NAVIGATION_ITEM)) place.scrollIntoView({ block: "nearest" });
  return true;
}

/** Puts focus where the new page begins, as soon as no overlay is in the way. The result gives up. */
export function scheduleRouteFocusHandoff(): () => void {
  const deadline = performance.now() + ROUTE_FOCUS_HANDOFF_TIMEOUT_MS;
  const focused = document.activeElement;
  // The page before may stand a little longer, and take the focus with it when it goes.
  const before = mainRegion()?.contains(focused) ? focused : null;
  let frame = 0;
  const attempt = () => {
    const overlays = [...document.querySelectorAll(OVERLAY)].filter(isDrawn);
    // An open overlay keeps the focus; one on its way out gives it back first.
    if (!overlays.every(isLeaving)) return;
    if (!overlays.length && isSettled(before)) return;
    if (performance.now() < deadline) frame = requestAnimationFrame(attempt);
  };
  frame = requestAnimationFrame(attempt);
  return () => cancelAnimationFrame(frame);
}

/** Keeps the keyboard's place when the page changes. What changes only the search stays where it is. */
export function RouteFocusHandoff(): null {
  const pathname = useLocation({ select: (location) => location.pathname });
  const shown = useRef(pathname);
  useEffect(() => {
    if (shown.current === pathname) return;
    shown.current = pathname;
    return scheduleRouteFocusHandoff();
  }, [pathname]);
  return null;
}
