import { useCallback, useMemo, useState } from "react";
import { canPaintRanges } from "./paint.tsx";
import { type FindMatch, type FindSource, indexFindText, nextMatchIndex, searchFindIndex } from "./search.ts";

/** What a view of a document is given while the search is open. */
export type FindInput = {
  query: string;
  matches: readonly FindMatch[];
  active: FindMatch | undefined;
  /** Tells the text of the document, each time that it changes. */
  report: (source: FindSource) => void;
};

const EMPTY_SOURCE: FindSource = { status: "loading", sections: [] };
const closed = (scope: string) => ({ scope, open: false, query: "", position: 0, source: EMPTY_SOURCE });

export type PreviewFindState = ReturnType<typeof usePreviewFind>;

/** The search in one preview. The scope names what is previewed: with another one, it begins anew. */
export function usePreviewFind(scope: string) {
  const [kept, setKept] = useState(() => closed(scope));
  const state = kept.scope === scope ? kept : closed(scope);
  if (state !== kept) setKept(state);
  const { open, query, source, position } = state;

  const change = useCallback(
    (changes: Partial<ReturnType<typeof closed>>) => setKept((now) => ({ ...now, ...changes })),
    [],
  );
  const report = useCallback(
    (told: FindSource) => {
      const source: FindSource = canPaintRanges() ? told : { status: "unsupported", sections: [] };
      // What comes late belongs to a document that isn't shown any more, or to a search that has ended.
      setKept((now) => (now.scope === scope && now.open ? { ...now, source } : now));
    },
    [scope],
  );

  const { sections } = source;
  const index = useMemo(() => indexFindText(sections), [sections]);
  const { matches, limited } = useMemo(() => searchFindIndex(index, query), [index, query]);
  const count = matches.length;
  const activeIndex = count ? position % count : 0;
  const active = matches[activeIndex];
  const find = useMemo<FindInput | undefined>(
    () => (open ? { query, matches, active, report } : undefined),
    [open, query, matches, active, report],
  );
  return {
    open,
    query,
    source,
    find,
    activeIndex,
    activePage: active && source.pageStarts?.findLast(({ offset }) => offset <= active.start)?.page,
    count,
    limited: limited || source.status === "limit",
    setOpen: useCallback((open: boolean) => setKept((now) => (open ? { ...now, open } : closed(now.scope))), []),
    changeQuery: useCallback((query: string) => change({ query, position: 0 }), [change]),
    resetSource: useCallback(() => change({ source: EMPTY_SOURCE, position: 0 }), [change]),
    navigate: (direction: 1 | -1) => change({ position: nextMatchIndex(activeIndex, count, direction) }),
  };
}
