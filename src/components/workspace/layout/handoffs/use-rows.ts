import { useEffect } from "react";
import { typeahead } from "#src/components/ui/menu/typeahead.ts";
import { canHoldFocus, takeFocus } from "#src/components/ui/overlay/focus.ts";
import { homeOf, paneOf, ROWS } from "#src/components/ui/overlay/panes.ts";
import { isComposing } from "#src/utils/composing.ts";
import { goFar } from "./far-row.ts";

/** How long the page that was chosen may be on its way: a slow computer or device needs its time. */
const LOADING_MS = 20_000;
const LOOK_MS = 30;

const nameOf = (row: Element) => row.getAttribute("aria-label") ?? row.textContent;
const rowBeginningWith = typeahead();

/** To the next row that begins with what is typed. One in a closed group opens it. */
function goToLetter(pane: Element, from: Element, letter: string): boolean {
  const rows = [...pane.querySelectorAll<HTMLElement>(ROWS)];
  const at = rowBeginningWith(letter, rows.indexOf(from as HTMLElement), rows.map(nameOf));
  const next = at === null ? undefined : rows[at];
  const group = next?.closest("[hidden]");
  if (group) {
    pane.querySelector<HTMLElement>(`[aria-controls="${group.id}"]`)?.click();
    requestAnimationFrame(() => next?.focus());
  } else next?.focus();
  return next !== undefined;
}

/** More than stands above the first row of any list. */
const ABOVE_ROWS = 200;

/** A held key gets to the first row that is drawn before a long list has drawn those above it. */
function isBelowOthers(row: Element | null): boolean {
  for (let around = row; around; around = around.parentElement) if (around.scrollTop > ABOVE_ROWS) return true;
  return false;
}

/**
 * Arrow keys lead from one row to the next, from the field of a search to the first one, and within a row to what can be
 * done with it. A letter leads to the next one that begins with it, Home, End and the page keys to one farther away.
 */
function onKeyDown(event: KeyboardEvent): void {
  const { key, target, altKey, ctrlKey, metaKey, shiftKey, defaultPrevented } = event;
  if (defaultPrevented || altKey || ctrlKey || metaKey || shiftKey || isComposing(event)) return;
  const pane = target instanceof Element ? paneOf(target) : null;
  if (!pane || !(target instanceof HTMLElement)) return;
  const item = target.closest("li");
  const row = target.closest(ROWS) ?? item?.querySelector(ROWS) ?? null;
  // A title that is being written is in the list as well, and the keys are its own.
  const isField = target.matches("input:not([type]),input[type='text'],input[type='search']");
  if (!row && !(isField && !item && key === "ArrowDown")) return;
  if (key === "ArrowRight") item?.querySelector<HTMLElement>("[data-conversation] ~ [aria-haspopup=menu]")?.focus();
  else if (key === "ArrowLeft") takeFocus(row);
  else if (key === "ArrowDown" || key === "ArrowUp") {
    const rows = [...pane.querySelectorAll(ROWS)].filter((stop) => paneOf(stop) === pane && canHoldFocus(stop));
    const next = rows[(row ? rows.indexOf(row) : -1) + (key === "ArrowDown" ? 1 : -1)];
    if (!next && !row) return;
    event.preventDefault();
    if (next instanceof HTMLElement) next.focus();
    else if (key === "ArrowUp" && !isBelowOthers(row)) pane.querySelector("input")?.focus();
  } else if (key !== " " && row === target && (goFar(pane, row, key) || goToLetter(pane, row, key)))
    event.preventDefault();
}

/** Whoever chooses a place by key goes on in it, as soon as it stands. */
function goOnInPlace({ target, detail }: MouseEvent): void {
  const place = target instanceof Element ? target.closest("[data-workspace-rail] [data-row-stop]") : null;
  const page = document.querySelector("main");
  if (detail > 0 || !place || !page || place.hasAttribute("aria-expanded")) return;
  const before = place.matches("[aria-current]") ? undefined : homeOf(page);
  const latest = performance.now() + LOADING_MS;
  const look = () => {
    const { activeElement } = document;
    // Who has gone elsewhere meanwhile stays there.
    if (activeElement !== place && activeElement !== document.body) return;
    const isLate = performance.now() > latest;
    // While its list is loading, only the buttons above that are there.
    const home = isLate || !page.querySelector("[data-slot='skeleton']") ? homeOf(page) : undefined;
    if (home !== before && takeFocus(home)) return;
    if (!isLate) setTimeout(look, LOOK_MS);
  };
  requestAnimationFrame(look);
}

/** The keyboard's ways along rows, and from a place in the sidebar into its page. */
export function useRows(): void {
  useEffect(() => {
    const listeners = new AbortController();
    const { signal } = listeners;
    document.addEventListener("keydown", onKeyDown, { signal });
    // Before the page begins to change.
    document.addEventListener("click", goOnInPlace, { signal, capture: true });
    return () => listeners.abort();
  }, []);
}
