import { expect, test } from "vitest";
import { decideHistoryGeneration, type HistoryGenerationSource, readHistoryGenerationAuthority } from "./generation.ts";

const own = { session_id: "s", agent_id: "a" };

test.each<[string, HistoryGenerationSource, unknown, object]>([
  ["a page", "history-http", { ...own, history_generation: 3 }, { stamp: 3 }],
  ["a page that names nobody", "history-http", { history_generation: 3 }, { stamp: 3 }],
  [
    "another session's page",
    "history-http",
    { ...own, session_id: "t", history_generation: 3 },
    { rejected: "session" },
  ],
  ["another agent's page", "history-http", { ...own, agent_id: "b", history_generation: 3 }, { rejected: "agent" }],
  ["an event", "account-event", { data: own, history_generation: 3 }, { stamp: 3 }],
  ["an event without data", "account-event", { ...own, history_generation: 3 }, { rejected: "data" }],
  ["no record", "history-http", [], { rejected: "envelope" }],
])("whose generation it is: %s", (_, source, value, read) => {
  expect(readHistoryGenerationAuthority(source, value, "s", "a")).toEqual(read);
});

const at = (historyGeneration: number, historyEpoch = 1) => ({ historyGeneration, historyEpoch });

test.each<[string, boolean, object, unknown, object]>([
  ["an old device names none", false, { historyEpoch: 1 }, undefined, { advanced: false, state: { historyEpoch: 1 } }],
  ["the first", true, { historyEpoch: 1 }, 3, { advanced: true, state: at(3, 2) }],
  ["the same", true, at(3), 3, { advanced: false, state: at(3) }],
  ["a higher one", false, at(3), 4, { advanced: true, state: at(4, 2) }],
  ["a lower one", false, at(3), 2, { rejected: "lower" }],
  ["none where one was known", false, at(3), undefined, { rejected: "missing" }],
  ["no number", true, at(3), "4", { rejected: "invalid" }],
  ["an answer from before", true, at(3, 2), 4, { rejected: "stale-epoch" }],
])("what a generation does: %s", (_, isStrict, state, stamp, decision) => {
  expect(decideHistoryGeneration(isStrict, { historyEpoch: 0, ...state }, stamp, 1)).toEqual(decision);
});
