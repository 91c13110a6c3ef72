import { expect, test, vi } from "vitest";
import { randomFrom } from "#test/support/random.ts";
import { mergeTexts } from "./merge-texts.ts";

const lines = (...all: string[]) => all.join("\n");

test.each([
  ["only one has written", "a\nb", "a\nb", "a\nb\nc", "a\nb\nc"],
  ["at different places", "a\nb\nc", "A\nb\nc", "a\nb\nc\nd", "A\nb\nc\nd"],
  ["at the same place, both stay", "a\nb", "a\nB", "a\nb\nc", "a\nB\nc"],
  ["the same words", "a", "a\nb", "a\nb", "a\nb"],
  ["what one took away stays away", "a\nb\nc", "a\nc", "a\nb\nc\nd", "a\nc\nd"],
  ["into an empty text", "", "mine", "theirs", "mine\ntheirs"],
])("%s", (_, base, ours, theirs, merged) => expect(mergeTexts(base, ours, theirs)).toBe(merged));

test("whoever joins texts hears whether two have written at the same place", () => {
  const hasMet = (base: string, ours: string, theirs: string) => {
    const onMeet = vi.fn();
    mergeTexts(base, ours, theirs, onMeet);
    return onMeet.mock.calls.length > 0;
  };
  expect([
    hasMet("a\nb", "A\nb", "a\nB"),
    hasMet("a\nb\nc", "A\nb\nc", "a\nb\nC"),
    hasMet("a", "a\nb", "a\nb"),
    hasMet("a", "b", "b\nc"),
  ]).toEqual([true, false, false, false]);
});

test("no new word of either is ever lost", () => {
  const below = randomFrom(7);
  const change = (text: readonly string[], who: string) => {
    const changed = [...text];
    for (let at = 0; at < 3; at++) changed.splice(below(changed.length + 1), below(2), `${who}${at}`);
    return changed;
  };
  for (let round = 0; round < 500; round++) {
    const base = Array.from({ length: below(8) }, (_, at) => `line ${at % 5}`);
    const [ours, theirs] = [change(base, "ours"), change(base, "theirs")];
    const merged = mergeTexts(lines(...base), lines(...ours), lines(...theirs)).split("\n");
    const written = [...ours, ...theirs].filter((line) => !base.includes(line));
    expect(merged).toEqual(expect.arrayContaining(written));
  }
});
