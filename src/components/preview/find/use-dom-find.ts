import { useEffect, useEffectEvent, useId, useRef } from "react";
import { type DomTextIndex, pageStartsOf, rangeForMatch, readDomText, revealRange } from "./dom-text.ts";
import { highlightName, paintFindRanges } from "./paint.tsx";
import { type FindMatch, type FindStatus, isSameMatch } from "./search.ts";
import type { FindInput } from "./use-preview-find.ts";

/** A document may grow many times a second. A long one takes a while to be read again, and the page has more to do. */
const PAUSE_MS = 60;
const PAUSE_SHARE = 4;
const CHANGES = {
  childList: true,
  characterData: true,
  subtree: true,
  attributes: true,
  attributeFilter: ["data-preview-find-limited"],
};

const isSearchable = (status: FindStatus): boolean => status === "ready" || status === "limit";

/**
 * Searches what stands in a part of the page, as it is at any time, and marks what is found. The result names the marks.
 */
export function useDomFind(root: Element | null, find: FindInput | undefined, status: FindStatus): string {
  const name = highlightName(useId());
  const index = useRef<DomTextIndex>(undefined);
  const revealed = useRef<{ match: FindMatch; query: string }>(undefined);
  const report = find?.report;

  useEffect(() => {
    index.current = undefined;
    revealed.current = undefined;
    if (!report) return undefined;
    if (!isSearchable(status) || !root) {
      report({ status, sections: [] });
      return undefined;
    }
    let pause = PAUSE_MS;
    const read = () => {
      const begun = performance.now();
      const found = readDomText(root);
      index.current = found;
      report({
        status: found.limited || status === "limit" ? "limit" : "ready",
        sections: [found.text],
        pageStarts: pageStartsOf(found),
        sourceVersion: root.getAttribute("data-source-version") ?? undefined,
      });
      pause = Math.max(PAUSE_MS, (performance.now() - begun) * PAUSE_SHARE);
    };
    read();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const readLater = () => {
      timer = undefined;
      read();
    };
    const observer = new MutationObserver(() => void (timer ??= setTimeout(readLater, pause)));
    observer.observe(root, CHANGES);
    return () => {
      clearTimeout(timer);
      observer.disconnect();
    };
  }, [root, report, status]);

  const matches = find?.matches;
  const active = find?.active;
  const query = find?.query ?? "";
  const reveal = useEffectEvent((range: Range, match: FindMatch) => {
    const last = revealed.current;
    if (!root || (last?.query === query && isSameMatch(last.match, match))) return;
    revealed.current = { match, query };
    revealRange(range, root);
    // Text far from the view has had a guessed height until now.
    requestAnimationFrame(() => revealRange(range, root));
  });
  useEffect(() => {
    const read = index.current;
    if (!matches || !read || !root || !isSearchable(status)) return undefined;
    const ranges = matches.flatMap((match) => rangeForMatch(read, match) ?? []);
    const activeRange = active && rangeForMatch(read, active);
    if (active && activeRange) reveal(activeRange, active);
    else revealed.current = undefined;
    return paintFindRanges(name, ranges, activeRange, root.ownerDocument.defaultView ?? undefined);
  }, [root, matches, active, status, name]);
  return name;
}
