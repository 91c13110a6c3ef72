import { expect, test } from "vitest";
import {
  isGraphemeAppend,
  MAX_FRAGMENTS,
  nextText,
  type SoftRevealState,
  withoutFinished,
} from "./soft-reveal-state.ts";

type Step = { text: string; scope?: string; structure?: string; enabled?: boolean; environment?: unknown };

/** What stands, what fades in and what came without a fade, after these steps. */
function parts(...steps: Step[]): [string, string[], string] {
  let state: SoftRevealState | undefined;
  for (const { text, scope = "a", structure = "p", enabled = true, environment } of steps) {
    state = nextText(state, text, scope, structure, enabled, environment);
    const { prefix, fragments, overflow } = state;
    expect(prefix + fragments.map(({ text }) => text).join("") + overflow).toBe(text);
  }
  return [state!.prefix, state!.fragments.filter(({ active }) => active).map(({ text }) => text), state!.overflow];
}

test.each<[string, Step[], [string, string[], string]]>([
  ["the first text stands at once", [{ text: "ab" }], ["ab", [], ""]],
  ["what follows fades in", [{ text: "a" }, { text: "ab" }, { text: "abc" }], ["a", ["b", "c"], ""]],
  ["another text begins anew", [{ text: "a" }, { text: "ab" }, { text: "x" }], ["x", [], ""]],
  ["another owner, too", [{ text: "a" }, { text: "ab", scope: "b" }], ["ab", [], ""]],
  ["half a flag isn't appended to", [{ text: "a🇳" }, { text: "a🇳🇴" }], ["a🇳🇴", [], ""]],
  ["a new element stops what runs", [{ text: "a" }, { text: "ab" }, { text: "abc", structure: "pp" }], ["a", [], "c"]],
  ["so does the end", [{ text: "a" }, { text: "ab" }, { text: "ab", enabled: false }], ["a", [], ""]],
  ["and calmer surroundings", [{ text: "a" }, { text: "ab" }, { text: "ab", environment: 1 }], ["a", [], ""]],
])("%s", (_, steps, expected) => {
  expect(parts(...steps)).toEqual(expected);
});

test("too many pieces at once come without a fade until some have finished", () => {
  const text = "x".repeat(MAX_FRAGMENTS + 3);
  let state: SoftRevealState | undefined;
  for (let end = 1; end <= text.length; end++) state = nextText(state, text.slice(0, end), "a", "", true, 0);
  expect([state!.fragments.length, state!.overflow]).toEqual([MAX_FRAGMENTS, "xx"]);
  const folded = withoutFinished(state!, 9);
  expect([folded.prefix.length, folded.fragments[0]!.id]).toEqual([11, 10]);
});

test.each([
  ["e", "e\u0301", false],
  ["👨\u200d👩", "👨\u200d👩\u200d👧", false],
  ["a", "a b", true],
  ["好", "好的", true],
  ["", "a", true],
  ["ab", "a", false],
])("%j to %j gains whole characters: %s", (previous, text, expected) => {
  expect(isGraphemeAppend(previous, text)).toBe(expected);
});
