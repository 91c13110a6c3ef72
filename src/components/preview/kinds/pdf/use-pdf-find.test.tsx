import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import type { VirtualizerHandle } from "virtua";
import { readPdfText, usePdfFind } from "./use-pdf-find.ts";

/** A document whose pages have these texts. */
const documentOf = (texts: string[], numPages = texts.length) => ({
  numPages,
  getPage: async (at: number) => ({
    getTextContent: async () => ({
      items: [{ type: "beginMarkedContent" }, { str: texts[(at - 1) % texts.length], hasEOL: true }, { str: "end" }],
    }),
  }),
});
type Read = Parameters<typeof readPdfText>[0];

test("the text of a document is read page by page, up to its limits", async () => {
  const read = (pdf: object, cancelled = () => false) => readPdfText(pdf as Read, cancelled);
  expect(await read(documentOf(["a", "b"]))).toEqual({ status: "ready", sections: ["a\nend", "b\nend"] });
  const long = await read(documentOf(["x"], 2500));
  expect([long?.status, long?.sections.length]).toEqual(["limit", 2000]);
  const heavy = await read(documentOf(["x".repeat(3 * 1024 * 1024)], 3));
  expect([heavy?.status, heavy?.sections.length]).toEqual(["limit", 1]);
  let pages = 0;
  expect(await read(documentOf(["a"], 9), () => ++pages > 5)).toBeUndefined();
});

test("who has gone on from a match isn't brought back to it while the rest of the document is read", () => {
  const shown: number[] = [];
  const list = { current: { scrollToIndex: (page: number) => shown.push(page) } as unknown as VirtualizerHandle };
  const root = document.createElement("div");
  /** Each further page that is read makes all matches anew. */
  const findOn = (section: number) => {
    const active = { section, start: 3, end: 5 };
    return { query: "so", matches: [active], active, report: () => {} };
  };
  const { rerender } = renderHook((page: number) => usePdfFind(undefined, findOn(page), root, list, undefined), {
    initialProps: 7,
  });
  rerender(7);
  rerender(7);
  rerender(9);
  expect(shown).toEqual([7, 9]);
});
