import { expect, test } from "vitest";
import {
  findWorkspaceHistoryTarget,
  type HistoryEntry,
  MAX_HISTORY_ENTRIES,
  reduceWorkspaceHistory,
  type WorkspaceHistory,
} from "./workspace-history.ts";

const visit = (index: number, more: Partial<HistoryEntry> = {}): HistoryEntry => ({
  index,
  key: `k${index}`,
  href: `/${index}`,
  eligible: true,
  ...more,
});
const at = (current: number, ...entries: HistoryEntry[]): WorkspaceHistory => ({
  entries,
  current: entries.find(({ index }) => index === current),
});
const three = [visit(1), visit(2), visit(3)];
const gone = new Set(["deleted"]);
const target = (state: WorkspaceHistory, direction: -1 | 1) => findWorkspaceHistoryTarget(state, direction, gone)?.key;

test.each<[string, WorkspaceHistory, string, HistoryEntry, (string | undefined)[]]>([
  // The keys that stay, then where back and forward lead.
  [
    "a new place drops what lay ahead",
    at(2, ...three),
    "PUSH",
    visit(3, { key: "new" }),
    ["k1 k2 new", "k2", undefined],
  ],
  ["a replaced one keeps it", at(3, ...three), "REPLACE", visit(2, { key: "new" }), ["k1 new k3", "k1", "k3"]],
  ["a known one becomes current", at(3, ...three), "BACK", visit(1), ["k1 k2 k3", undefined, "k2"]],
  ["an unknown one begins anew", at(3, ...three), "GO", visit(2, { key: "other" }), ["other", undefined, undefined]],
  ["the first one", { entries: [] }, "PUSH", visit(7), ["k7", undefined, undefined]],
  ["so does a reset", at(3, ...three), "RESET", visit(4), ["k4", undefined, undefined]],
])("%s", (_, state, action, entry, expected) => {
  const next = reduceWorkspaceHistory(state, entry, action);
  expect([next.entries.map(({ key }) => key).join(" "), target(next, -1), target(next, 1)]).toEqual(expected);
});

test("a long history keeps what lies around the current place", () => {
  const full = Array.from({ length: MAX_HISTORY_ENTRIES }, (_, index) => visit(index));
  const ends = ({ entries }: WorkspaceHistory) => [entries.length, entries[0]?.index, entries.at(-1)?.index];
  const last = MAX_HISTORY_ENTRIES - 1;
  expect(ends(reduceWorkspaceHistory(at(last, ...full), visit(last + 1), "PUSH"))).toEqual([last + 1, 1, last + 1]);
  const overfull = at(last, ...full, visit(last + 1), visit(last + 2));
  expect(ends(reduceWorkspaceHistory(overfull, visit(0), "REPLACE"))).toEqual([last + 1, 0, last]);
});

test("back passes by the same place, what can't be shown, and deleted conversations", () => {
  const entries = [
    visit(1),
    visit(2, { conversationId: "deleted" }),
    visit(3, { eligible: false }),
    visit(4, { href: "/5" }),
    visit(5),
  ];
  expect([target(at(5, ...entries), -1), target({ entries }, -1)]).toEqual(["k1", undefined]);
});
