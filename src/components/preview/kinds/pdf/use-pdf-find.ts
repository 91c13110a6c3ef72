import type { PDFDocumentProxy } from "pdfjs-dist";
import type { TextContent } from "pdfjs-dist/types/src/display/api";
import { type RefObject, useEffect, useEffectEvent, useId, useRef } from "react";
import type { VirtualizerHandle } from "virtua";
import { rangeForMatch, readDomText, revealRange } from "../../find/dom-text.ts";
import { MAX_FIND_CHARACTERS } from "../../find/normalize.ts";
import { highlightName, paintFindRanges } from "../../find/paint.tsx";
import { type FindMatch, type FindSource, isSameMatch } from "../../find/search.ts";
import type { FindInput } from "../../find/use-preview-find.ts";

const MOST_PAGES = 2000;
/** The longest wait for one more page. All of them can take much longer over a slow network. */
export const PDF_FIND_TIMEOUT_MS = 30_000;

/** The text of a page as its text layer draws it. */
export const textOfPage = ({ items }: TextContent): string =>
  items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");

/** How often it is told what was read so far. */
const TELL_MS = 400;

/** The text of all pages. None of them is drawn for it. What is read of a long one can be searched meanwhile. */
export async function readPdfText(
  pdf: Pick<PDFDocumentProxy, "numPages" | "getPage">,
  cancelled: () => boolean,
  onSome?: (source: FindSource) => void,
): Promise<FindSource | undefined> {
  const sections: string[] = [];
  let length = 0;
  let told = performance.now();
  for (let at = 1; at <= Math.min(pdf.numPages, MOST_PAGES); at++) {
    if (cancelled()) return undefined;
    const page = await pdf.getPage(at);
    if (cancelled()) return undefined;
    const text = textOfPage(await page.getTextContent());
    if (cancelled()) return undefined;
    length += text.length;
    if (length > MAX_FIND_CHARACTERS) return { status: "limit", sections };
    sections.push(text);
    if (performance.now() - told < TELL_MS || at === pdf.numPages) continue;
    told = performance.now();
    onSome?.({ status: "limit", sections: [...sections] });
  }
  return { status: pdf.numPages > MOST_PAGES ? "limit" : "ready", sections };
}

/** Searches all pages of a document and marks what is found on those that are drawn. The result names the marks. */
export function usePdfFind(
  pdf: PDFDocumentProxy | undefined,
  find: FindInput | undefined,
  root: HTMLElement | null,
  list: RefObject<VirtualizerHandle | null>,
  failed: "changed" | "failed" | undefined,
): string {
  const name = highlightName(useId());
  const sought = useRef<FindMatch>(undefined);
  const revealed = useRef<FindMatch>(undefined);
  const report = find?.report;

  useEffect(() => {
    if (!report) return undefined;
    report({ status: failed === "changed" ? "changed" : failed ? "error" : "loading", sections: [] });
    if (failed || !pdf) return undefined;
    let hasEnded = false;
    const end = (source?: FindSource) => {
      if (hasEnded) return;
      hasEnded = true;
      clearTimeout(timer);
      if (source) report(source);
    };
    const giveUp = () => end({ status: "error", sections: [] });
    let timer = setTimeout(giveUp, PDF_FIND_TIMEOUT_MS);
    const goOn = (source: FindSource) => {
      clearTimeout(timer);
      timer = setTimeout(giveUp, PDF_FIND_TIMEOUT_MS);
      report(source);
    };
    readPdfText(pdf, () => hasEnded, goOn).then(end, (error: unknown) => {
      if (!hasEnded) console.warn("[preview] the text of a document can't be read", error);
      end({ status: "error", sections: [] });
    });
    return () => end();
  }, [pdf, report, failed]);

  const active = find?.active;
  const showPage = useEffectEvent((section: number) => {
    const row = root?.querySelector(`[data-find-page="${section}"] .textLayer`);
    // A page that is there needs no jump to its top: the match itself is brought into view.
    if (!row) list.current?.scrollToIndex(section, { align: "start" });
  });
  useEffect(() => {
    // While more of a long document is read, it is told again and again. The reader may have gone on from there.
    if (isSameMatch(sought.current, active)) return;
    sought.current = active;
    revealed.current = undefined;
    if (active) showPage(active.section);
  }, [active]);

  const matches = find?.matches;
  useEffect(() => {
    if (!matches || !root) return undefined;
    const bySection = Map.groupBy(matches, (match) => match.section);
    let unpaint = () => {};
    const paint = () => {
      const ranges: Range[] = [];
      let activeRange: Range | undefined;
      for (const row of root.querySelectorAll<HTMLElement>("[data-find-page]")) {
        const layer = row.querySelector(".textLayer");
        const found = bySection.get(Number(row.dataset["findPage"]));
        if (!layer || !found) continue;
        const text = readDomText(layer);
        for (const match of found) {
          const range = rangeForMatch(text, match);
          if (!range) continue;
          ranges.push(range);
          if (isSameMatch(match, active)) activeRange = range;
        }
      }
      unpaint();
      unpaint = paintFindRanges(name, ranges, activeRange);
      if (activeRange && !isSameMatch(revealed.current, active)) {
        revealed.current = active;
        revealRange(activeRange, root);
      }
    };
    paint();
    const observer = new MutationObserver(paint);
    observer.observe(root, {
      childList: true,
      subtree: true,
      characterData: true,
      attributeFilter: ["data-find-page"],
    });
    return () => {
      observer.disconnect();
      unpaint();
    };
  }, [matches, active, name, root]);
  return name;
}
