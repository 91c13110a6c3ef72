export const FOCUSABLE_SELECTOR = [
  "a[href]",
  "button",
  "input:not([type='hidden'])",
  "select",
  "textarea",
  "summary",
  "iframe",
  "[contenteditable]:not([contenteditable='false'])",
  "[tabindex]",
]
  .map((selector) => `${selector}:not(:disabled,[tabindex='-1'])`)
  .join(",");

export const DIALOG_SELECTOR = "[role='dialog'],[role='alertdialog']";

/** What comes and goes above a page without being a place of its own. */
const TRANSIENT_SELECTOR = "[data-dropdown-popup],[role='tooltip'],[role='alertdialog'],[data-sonner-toaster]";

function isHidden(element: Element): boolean {
  if (element.hasAttribute("hidden") || element.hasAttribute("inert")) return true;
  if (element.getAttribute("aria-hidden") === "true") return true;
  const { display, visibility } = getComputedStyle(element);
  return display === "none" || visibility === "hidden";
}

/** Whether neither the element nor anything around it, up to `within`, is hidden. */
function isShown(element: Element, within?: Element): boolean {
  for (let current: Element | null = element; current; current = current.parentElement) {
    if (isHidden(current)) return false;
    if (current === within) break;
  }
  return true;
}

/** The focus stops inside `container`, in document order. */
export function focusableElements(container: Element): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter((stop) => isShown(stop, container));
}

const FIELD_SELECTOR = "textarea,input:not([type]),input:is([type='text'],[type='search'],[type='email'],[type='url'])";

/** The field that a dialog begins with; none where something else comes before it. */
export function firstField(dialog: Element): Element | undefined {
  const stops = [...dialog.querySelectorAll(FOCUSABLE_SELECTOR)];
  const first = stops.find((stop) => isShown(stop, dialog));
  return first?.matches(`:is(${FIELD_SELECTOR}):not(:read-only)`) ? first : undefined;
}

/** Keeps Tab and Shift+Tab inside `container`. */
export function trapTabKey(event: KeyboardEvent, container: HTMLElement | null): void {
  if (!container) return;
  const stops = focusableElements(container);
  const [first] = stops;
  const last = stops.at(-1);
  const focused = document.activeElement;
  const outside = !container.contains(focused);
  if (!first || !last) {
    event.preventDefault();
    container.focus();
  } else if (event.shiftKey && (focused === first || focused === container || outside)) {
    event.preventDefault();
    last.focus();
  } else if (!event.shiftKey && (focused === last || outside)) {
    event.preventDefault();
    first.focus();
  }
}

/** Some dialogs stay in the page while they are closed, others while the page that they belong to is out of sight. */
const isOpen = (overlay: Element): boolean =>
  overlay.getAttribute("data-state") !== "closed" && !overlay.closest("[aria-hidden='true'],[inert]");

/** Whether any dialog is open in the part of the page that is in use. */
export const isDialogOpen = (): boolean => [...document.querySelectorAll(DIALOG_SELECTOR)].some(isOpen);

/** Whether another dialog or menu that isn't part of `panel` is open. */
export function hasPortalledOverlayAbove(panel: Element): boolean {
  return [...document.querySelectorAll(`[data-dropdown-popup],${DIALOG_SELECTOR}`)].some(
    (overlay) => !panel.contains(overlay) && isOpen(overlay),
  );
}

export const canHoldFocus = (element: Element): boolean =>
  element.isConnected && !element.matches(":disabled") && isShown(element);

/** Focuses an element that can hold focus now, and says whether it really took it. */
export function takeFocus(element: Element | null | undefined): boolean {
  if (!(element instanceof HTMLElement) || element === document.body) return false;
  // What is busy, or rests before it agrees to something, can be used again in a moment.
  if (element.matches("[aria-disabled='true']:not([aria-busy='true'],[data-agrees])") || !canHoldFocus(element))
    return false;
  element.focus({ preventScroll: true });
  return document.activeElement === element;
}

/** How long a list may take to draw a row: two seconds, and longer where each frame takes longer. */
const DRAWING_FRAMES = 120;
let newest: object | undefined;

/**
 * For a row that was out of view: its list draws it a moment after it was scrolled there, and hides it until it knows its
 * height. Whoever has gone elsewhere by then stays there.
 */
export function takeFocusOnceDrawn(find: () => Element | null | undefined): void {
  const from = document.activeElement;
  let frames = 0;
  const turn = (newest = {});
  const look = () => {
    const { activeElement } = document;
    if (newest !== turn || (activeElement !== from && activeElement !== document.body)) return;
    if (!takeFocus(find()) && frames++ < DRAWING_FRAMES) requestAnimationFrame(look);
  };
  look();
}

export function focusFirstInside(container: Element): boolean {
  return focusableElements(container).some(takeFocus);
}

/** A focus stop in the topmost dialog other than `above`. */
export function focusableInsideHostDialog(above: Element | null): HTMLElement | undefined {
  const hosts = [...document.querySelectorAll(DIALOG_SELECTOR)].filter(
    (dialog) => dialog !== above && dialog.getAttribute("data-state") !== "closed",
  );
  return hosts.toReversed().flatMap(focusableElements)[0];
}

/** What changes only the search is the same page. A new one has its own place for the focus. */
export const shownPage = (): string => location.pathname + location.hash.split("?", 1)[0];

let lastPlace: HTMLElement | undefined;

/** The last element that held focus outside menus, tooltips and toasts. */
export const lastFocusOutsideTransientOverlays = (): HTMLElement | undefined => lastPlace;

export function followFocus(): () => void {
  const remember = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement && !target.closest(TRANSIENT_SELECTOR)) lastPlace = target;
  };
  document.addEventListener("focusin", remember);
  return () => {
    document.removeEventListener("focusin", remember);
    lastPlace = undefined;
  };
}
