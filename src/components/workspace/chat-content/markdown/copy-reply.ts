import { drawWithin } from "./near-view.tsx";

/**
 * Copies what the browser can't by itself, wherever a selection begins: formulas as they were written, for their typeset
 * parts would come one below the other, and what of a long text wasn't drawn yet.
 */
export function copyReply(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!selection?.rangeCount || !event.clipboardData) return;
  const hasDrawn = drawWithin(selection.getRangeAt(0));
  const copied = document.createElement("div");
  const range = selection.getRangeAt(0);
  const place = range.commonAncestorContainer;
  // A single letter or number of a formula is copied as such.
  const formula = place instanceof Element ? place.closest("[data-formula]") : null;
  copied.append(formula ? formula.cloneNode(true) : range.cloneContents());
  const formulas = copied.querySelectorAll<HTMLElement>("[data-formula]");
  if (formulas.length === 0 && !hasDrawn) return;
  for (const formula of formulas) formula.replaceWith(formula.dataset["formula"] ?? "");
  // The browser leaves out what can't be selected, and what would start anew.
  for (const other of copied.querySelectorAll(".code-header, .select-none, iframe")) other.remove();

  // Only what is laid out has lines, and of a long text that is what stands near the view.
  copied.className = "markdown fixed opacity-0 **:[content-visibility:visible]!";
  document.body.append(copied);
  event.clipboardData.setData("text/plain", copied.innerText);
  event.clipboardData.setData("text/html", copied.innerHTML);
  copied.remove();
  event.preventDefault();
}
