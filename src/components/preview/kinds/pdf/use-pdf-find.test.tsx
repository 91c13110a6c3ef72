import { expect, test } from "vitest";
import { readPdfText } from "./use-pdf-find.ts";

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
