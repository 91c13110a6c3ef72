import type { FindMatch, PageStart } from "./search.ts";
import { MAX_FIND_CHARACTERS } from "./normalize.ts";

type TextSpan = { node: Text; start: number; end: number };

/** The text that a reader sees in a part of the page, and the nodes that it stands in. */
export type DomTextIndex = { text: string; spans: TextSpan[]; limited: boolean };

const BLOCKS = "p,pre,li,td,th,h1,h2,h3,h4,h5,h6,section,article,blockquote";
const UNREAD = "script,style,[aria-hidden=true],[hidden],[data-preview-find-ignore]";
const LIMITED = "data-preview-find-limited";

// Nodes of a frame belong to the frame's own window, so their kind is told by its number.
const isText = (node: Node | null | undefined): node is Text => node?.nodeType === Node.TEXT_NODE;

export function readDomText(root: Element): DomTextIndex {
  const spans: TextSpan[] = [];
  const pieces: string[] = [];
  let length = 0;
  let limited = root.hasAttribute(LIMITED);
  let lastBlock: Element | null | undefined;
  /** Text nodes that follow each other mostly stand in the same element. */
  let around: { parent: Element; block: Element | null; isUnread: boolean } | undefined;
  const add = (text: string) => {
    pieces.push(text);
    length += text.length;
  };
  const walker = root.ownerDocument.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (!isText(node)) {
      const element = node as Element;
      if (element.hasAttribute(LIMITED)) limited = true;
      const next = element.nextSibling;
      if (element.localName === "br" && !(isText(next) && next.data.startsWith("\n"))) add("\n");
      continue;
    }
    const parent = node.parentElement;
    if (!parent || !node.data) continue;
    if (around?.parent !== parent)
      around = { parent, block: parent.closest(BLOCKS), isUnread: parent.closest(UNREAD) !== null };
    if (around.isUnread) continue;
    if (lastBlock !== undefined && around.block !== lastBlock) add("\n\n");
    lastBlock = around.block;
    if (length + node.data.length > MAX_FIND_CHARACTERS) return { text: pieces.join(""), spans, limited: true };
    spans.push({ node, start: length, end: length + node.data.length });
    add(node.data);
  }
  return { text: pieces.join(""), spans, limited };
}

/** Where the pages of the original begin in a text that names them. */
export function pageStartsOf({ spans }: DomTextIndex): PageStart[] {
  const starts: PageStart[] = [];
  for (const { node, start } of spans) {
    const named = node.parentElement?.closest("[data-source-page]")?.getAttribute("data-source-page");
    const page = named ? Number(named) : undefined;
    if (!starts.length || starts.at(-1)?.page !== page) starts.push({ offset: start, page });
  }
  return starts;
}

/** The first of the spans that ends at the place or behind it. */
function spanAt(spans: readonly TextSpan[], place: number): TextSpan | undefined {
  let [low, high] = [0, spans.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((spans[middle]?.end ?? 0) < place) low = middle + 1;
    else high = middle;
  }
  return spans[low];
}

/** The place of a match in the page; none when that text has gone. */
export function rangeForMatch({ spans }: DomTextIndex, { start, end }: Pick<FindMatch, "start" | "end">) {
  const [first, last] = [spanAt(spans, start + 1), spanAt(spans, end)];
  if (!first?.node.isConnected || !last?.node.isConnected) return undefined;
  const range = first.node.ownerDocument.createRange();
  range.setStart(first.node, Math.min(Math.max(0, start - first.start), first.node.length));
  range.setEnd(last.node, Math.max(0, Math.min(end - last.start, last.node.length)));
  return range;
}

const SCROLLS = /auto|scroll|overlay/;

/** Brings the line of a match into the middle of all that scrolls around it. */
export function revealRange(range: Range, root: Element): void {
  const box = (element: Element) => element.getBoundingClientRect();
  const { startContainer } = range;
  const view = root.ownerDocument.defaultView;
  let element = isText(startContainer) ? startContainer.parentElement : (startContainer as Element);
  for (; element; element = element === root ? null : element.parentElement) {
    const canScroll =
      element.scrollHeight > element.clientHeight && SCROLLS.test(view?.getComputedStyle(element).overflowY ?? "");
    if (!canScroll) continue;
    const [match, around] = [range.getBoundingClientRect(), box(element)];
    if (match.top >= around.top && match.bottom <= around.bottom) continue;
    element.scrollTop += match.top - around.top - (element.clientHeight - match.height) / 2;
  }
}
