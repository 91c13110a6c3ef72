import { expect, test } from "vitest";
import { searchFor } from "./search-words.ts";

test.each([
  ["muller", "Anna Müller"],
  ["MÜLLER anna", "Anna Mu\u0308ller"],
  ["strasse", "Lange Straße"],
  ["STRAßE", "lange strasse"],
  ["istanbul", "İSTANBUL"],
  ["οδοσ", "ΟΔΟΣ"],
  ["l'annee", "L’Année"],
  ["ｔｏｌｖ　２", "Tolv 2"],
  ["カメラ", "ｶﾒﾗ"],
  ["한국", "한국".normalize("NFD")],
  ["  ", "anything"],
  ["", ""],
])("%j finds %j", (query, text) => expect(searchFor(query)(text)).toBe(true));

test("every word has to stand somewhere, in whichever text", () => {
  const fits = searchFor("notes ada");
  expect([fits("Ada", "My notes"), fits("Ada", "My photos"), searchFor("か")("が")]).toEqual([true, false, false]);
});
