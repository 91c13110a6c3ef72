import { useState } from "react";
import type { PreviewKind } from "../resolve-kind.ts";
import { canReadParsedDocument } from "./parsed-source.ts";
import type { PreviewFindState } from "./use-preview-find.ts";

const SEARCHED_AS_DRAWN: ReadonlySet<PreviewKind | undefined> = new Set(["text", "markdown", "docx", "pdf"]);
const IS_TEXT: ReadonlySet<PreviewKind | undefined> = new Set(["text", "markdown"]);

export type PreviewRepresentation = ReturnType<typeof usePreviewRepresentation>;

const original = (scope: string, readAttempt: number) => ({
  scope,
  readAttempt,
  mode: "original" as "original" | "parsed",
  jumpPage: undefined as number | undefined,
  jumpVersion: undefined as string | undefined,
  /** Nobody asked for the text but the search, which can't read the original. */
  isForSearch: false,
});

/** Whether a document is shown as it is, or as the text that the device has made of it. */
export function usePreviewRepresentation(
  kind: PreviewKind | undefined,
  filename: string,
  find: PreviewFindState,
  scope: string,
  hasParsedReader: boolean,
) {
  const [kept, setKept] = useState(() => original(scope, 0));
  const state = kept.scope === scope ? kept : original(scope, kept.readAttempt + 1);
  if (state !== kept) setKept(state);
  const { mode, jumpPage, jumpVersion, readAttempt } = state;

  const originalSearch = SEARCHED_AS_DRAWN.has(kind);
  const parsedSearch = hasParsedReader && canReadParsedDocument(filename) && !IS_TEXT.has(kind);
  const change = (next: typeof mode) => {
    if (next === mode) return;
    find.resetSource();
    setKept({ ...original(scope, readAttempt), mode: next });
  };
  return {
    mode,
    jumpPage,
    jumpVersion,
    readAttempt,
    originalSearch,
    parsedSearch,
    canSearch: originalSearch || parsedSearch,
    canIndex: mode === "parsed" ? parsedSearch : originalSearch,
    /** The search opens. */
    open: () => {
      if (originalSearch || mode !== "original" || !parsedSearch) return;
      find.resetSource();
      setKept({ ...original(scope, readAttempt), mode: "parsed", isForSearch: true });
    },
    /** The search closes, and leaves the file as it found it. */
    close: () => {
      if (state.isForSearch) change("original");
    },
    change,
    /** Leaves the text for a page of the original. */
    jump: (page: number) => {
      const jumpVersion = find.source.sourceVersion;
      find.setOpen(false);
      setKept({ ...original(scope, readAttempt), jumpPage: page, jumpVersion });
    },
    reload: () => {
      find.resetSource();
      setKept({ ...original(scope, readAttempt + 1), mode, isForSearch: state.isForSearch });
    },
  };
}
