import { expect, test } from "vitest";
import { textPieces } from "./text-pieces.ts";

test.each([
  ["lines", "A short line.\n".repeat(5000), /\n$/],
  ["words", "word ".repeat(20_000), / $/],
  ["no borders", "x".repeat(50_000), /x$/],
  ["families", "👩‍👩‍👧‍👦".repeat(4000), /👩‍👩‍👧‍👦$/u],
  ["accents", `x${"e\u0301".repeat(20_000)}`, /e\u0301$/],
  ["nothing but accents", "\u0301".repeat(20_000), /./],
  ["halves of characters", "\ud83d".repeat(20_000), /./],
])("a text of %s is cut between them, and nothing is lost", (_, text, border) => {
  const pieces = textPieces(text);
  expect(pieces.join("")).toBe(text);
  expect(pieces.filter((piece) => piece.length > 8000 || !border.test(piece))).toEqual([]);
  // Appended text changes only the last piece.
  expect(textPieces(text + text).slice(0, pieces.length - 1)).toEqual(pieces.slice(0, -1));
});
