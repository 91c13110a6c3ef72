import type { KeyboardEvent } from "react";

/** Arrow keys lead from one conversation to the next, and from the search field to the first one. */
export function moveAlongConversations(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-conversation]")];
  const from =
    event.target instanceof Element ? event.target.closest("li")?.querySelector("[data-conversation]") : null;
  const at = rows.findIndex((row) => row === from);
  if (at < 0 && !(event.target instanceof HTMLInputElement && step > 0)) return;
  event.preventDefault();
  const next = rows[at + step];
  if (next) next.focus();
  else if (step < 0) event.currentTarget.querySelector("input")?.focus();
}
