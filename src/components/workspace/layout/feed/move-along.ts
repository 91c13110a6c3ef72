import type { KeyboardEvent } from "react";

/**
 * Arrow keys lead from one conversation to the next, from the search field to the first one, and within a row to what
 * can be done with it.
 */
export function moveAlongConversations(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  const item = event.target instanceof Element ? event.target.closest("li") : null;
  const from = item?.querySelector<HTMLElement>("[data-conversation]");
  if (event.key === "ArrowRight") item?.querySelector<HTMLElement>("[aria-haspopup=menu]")?.focus();
  if (event.key === "ArrowLeft") from?.focus();
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-conversation]")];
  const at = rows.findIndex((row) => row === from);
  // A title that is being written is in the list as well, and the keys are its own.
  const isInSearch = event.target instanceof HTMLInputElement && !item;
  if (at < 0 && !(isInSearch && step > 0)) return;
  event.preventDefault();
  const next = rows[at + step];
  if (next) next.focus();
  else if (step < 0) event.currentTarget.querySelector("input")?.focus();
}

/** A row that has the focus and goes from its place leaves the focus to its neighbour. */
export async function leavingFocus(change: () => Promise<unknown>): Promise<void> {
  const rows = [...document.querySelectorAll<HTMLElement>("[data-conversation]")];
  const at = rows.findIndex((row) => row.parentElement?.contains(document.activeElement));
  const keepFocus = () => {
    const { activeElement } = document;
    // A question that has been answered holds the focus until it has faded, and then gives it back to the row.
    const isLeft = activeElement === document.body || activeElement?.closest("[role=alertdialog][data-state=closed]");
    if (at < 0 || !isLeft || rows[at]?.isConnected) return;
    // The only one has no neighbour, but may stand elsewhere now.
    const next = rows[at + 1] ?? rows[at - 1] ?? document.querySelector<HTMLElement>("[data-conversation]");
    next?.focus({ preventScroll: true });
  };
  const changed = change();
  // Some changes show before the device has answered, which can take long.
  requestAnimationFrame(keepFocus);
  await changed;
  requestAnimationFrame(keepFocus);
}
