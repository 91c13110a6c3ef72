import { drawWithin } from "./near-view.tsx";

/** A part of these means something only within them: items of a list, cells, lines of code. */
const isHolder = (element: Element | null): element is Element =>
  element?.matches("ol,ul,table,thead,tbody,tr,pre,code,a,strong,em,del,span") === true;

const elementOf = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement);

function partOf(range: Range): HTMLElement {
  const { commonAncestorContainer: place } = range;
  // A single letter or number of a formula is copied as such.
  const formula = place instanceof Element ? place.closest("[data-formula]") : null;
  let part: Node = formula ? formula.cloneNode(true) : range.cloneContents();
  let holder = formula?.parentElement ?? elementOf(place);
  for (; isHolder(holder); holder = holder.parentElement) {
    const around = holder.cloneNode();
    around.appendChild(part);
    part = around;
  }
  const copied = document.createElement("div");
  copied.append(part);
  return copied;
}

/** What is written in these keeps its lines and blanks only by its looks. */
const KEEP_LINES = "[class*='whitespace-pre'],.markdown-plain";

/** A letter would make one blank of several, and none of those that a line begins with. */
const withBlanks = (text: string): string => text.replaceAll("\t", "    ").replace(/^ | (?= )/gm, "\u00A0");

function writeOutLines(within: Element): void {
  const texts = document.createTreeWalker(within, NodeFilter.SHOW_TEXT);
  const broken: Text[] = [];
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (/\n|\t| {2}/.test(text.data) && !text.parentElement?.closest("pre")) broken.push(text);
  }
  for (const text of broken)
    text.replaceWith(
      ...withBlanks(text.data)
        .split("\n")
        .flatMap((line, at) => (at ? [document.createElement("br"), line] : [line])),
    );
}

/**
 * Copies text without its looks: a letter has its own, and the colours of a dark page can't be read in it. Formulas are
 * copied as they were written, for their typeset parts would come one below the other.
 */
export function copyReply(event: ClipboardEvent): void {
  const selection = getSelection();
  if (!selection?.rangeCount || selection.isCollapsed || event.defaultPrevented || !event.clipboardData) return;
  const hasDrawn = drawWithin(selection.getRangeAt(0));
  const range = selection.getRangeAt(0);
  const copied = partOf(range);
  const formulas = copied.querySelectorAll<HTMLElement>("[data-formula]");
  const place = elementOf(range.commonAncestorContainer);
  const isReading = place?.closest("main,.markdown") && !(place as HTMLElement).isContentEditable;
  if (!isReading && formulas.length === 0 && !hasDrawn) return;
  for (const formula of formulas) formula.replaceWith(formula.dataset["formula"] ?? "");
  // The browser leaves out what can't be selected, and what would start anew.
  for (const other of copied.querySelectorAll(".code-header, .select-none, iframe")) other.remove();

  let text = selection.toString();
  if (formulas.length > 0 || hasDrawn) {
    // Only what is laid out has lines, and of a long text that is what stands near the view.
    copied.className = "markdown fixed opacity-0 **:[content-visibility:visible]!";
    document.body.append(copied);
    text = copied.innerText;
    copied.remove();
  }
  if (place?.closest(KEEP_LINES)) writeOutLines(copied);
  else for (const part of copied.querySelectorAll(KEEP_LINES)) writeOutLines(part);
  event.clipboardData.setData("text/plain", text);
  event.clipboardData.setData("text/html", copied.innerHTML);
  event.preventDefault();
}
