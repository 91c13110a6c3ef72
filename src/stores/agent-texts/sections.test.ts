import { expect, test } from "vitest";
import { type Section, type SectionChange, SectionChangedError, withChange } from "./sections.ts";

const house = { title: "The house", body: "Two floors" };
const bins = { title: "Bins", body: "Tuesday" };
const plain = { title: "", body: "Likes tea" };
const seen = [house, bins, plain];
const more = { title: "Holidays", body: "Greenhouse" };
const edited = { title: "Bins", body: "Wednesday" };

test.each<[what: string, now: Section[], change: Omit<SectionChange, "seen">, result: Section[]]>([
  ["an edit", seen, { was: bins, now: edited }, [house, edited, plain]],
  ["the agent has added one before it", [more, ...seen], { was: bins, now: edited }, [more, house, edited, plain]],
  [
    "the agent has written on in it",
    [house, { ...bins, body: "Tuesday\nPaper on the first", since: 3 }],
    { was: bins, now: edited },
    [house, { ...edited, body: "Wednesday\nPaper on the first", since: 3 }],
  ],
  [
    "the agent has written on in one without a title",
    [house, bins, { title: "", body: "Likes tea\nNo milk" }],
    { was: plain, now: { title: "", body: "Likes green tea" } },
    [house, bins, { title: "", body: "Likes green tea\nNo milk" }],
  ],
  ["the agent has thrown it away", [house], { was: bins, now: edited }, [house, edited]],
  ["it has arrived already", [house, edited], { was: bins, now: edited }, [house, edited]],
  ["a new one", seen, { now: more }, [...seen, more]],
  ["a new one that has arrived already", [...seen, more], { now: more }, [...seen, more]],
  ["one like another", seen, { now: bins }, [...seen, bins]],
  ["a deletion", [more, ...seen], { was: bins }, [more, house, plain]],
  ["a deletion that has happened already", [house], { was: bins }, [house]],
])("%s", (_, sections, change, result) => expect(withChange(sections, { ...change, seen })).toEqual(result));

test("what the agent has written since isn't deleted unread", () => {
  const sections = [house, { ...bins, body: "Tuesday, and Friday in summer" }];
  expect(() => withChange(sections, { was: bins, seen })).toThrow(SectionChangedError);
});
