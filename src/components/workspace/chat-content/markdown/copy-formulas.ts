import type { ClipboardEvent } from "react";

/** Copies formulas as they were written. Their typeset parts would come one below the other, and each of them twice. */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!selection?.rangeCount) return;
  const copied = document.createElement("div");
  copied.append(selection.getRangeAt(0).cloneContents());
  const formulas = copied.querySelectorAll<HTMLElement>("[data-formula]");
  if (formulas.length === 0) return;
  for (const formula of formulas) formula.replaceWith(formula.dataset["formula"] ?? "");
  for (const header of copied.querySelectorAll(".code-header")) header.remove();

  // Only what is laid out has lines, and of a long text that is what stands near the view.
  copied.className = "markdown fixed opacity-0 **:[content-visibility:visible]!";
  document.body.append(copied);
  event.clipboardData.setData("text/plain", copied.innerText);
  event.clipboardData.setData("text/html", copied.innerHTML);
  copied.remove();
  event.preventDefault();
}
