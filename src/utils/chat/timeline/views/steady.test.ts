import { expect, test } from "vitest";
import type { TimelineBatch } from "../batches.ts";
import type { Message } from "../records.ts";
import { reduce } from "../reduce.ts";
import { steadyMessages } from "./steady.ts";

const said: Message = { id: "u", role: "user", content: "Hello", createdAt: "" };
const host: Message = { id: "a", role: "agent", content: "", createdAt: "", turnId: "t", agentStatus: "thinking" };
type Live = Omit<Extract<TimelineBatch, { host?: unknown }>, "source" | "host">;
const apply = (messages: Message[], change: Live) =>
  reduce(messages, { source: "live", host: { id: host.id, create: host }, ...change });
const word = (text: string, itemId = "i1"): Live => ({ deltas: [{ kind: "text", itemId, turnId: "t", text }] });

test.each<[string, Live, boolean]>([
  ["more words", word(" world"), true],
  ["more words of the reply's own body", { deltas: [{ kind: "text", turnId: "t", text: " body" }] }, true],
  ["another text", word("And", "i2"), false],
  ["a text that was taken back", { withdrawText: {} }, false],
  ["a change of the turn", { turn: { agentStatus: "done" } }, false],
])("the list is put together anew for %s: %s", (_, change, isSteady) => {
  const steady = steadyMessages();
  const begun = apply(apply([said], word("Hello")), { deltas: [{ kind: "text", turnId: "t", text: "A" }] });
  expect(steady(begun)).toBe(begun);
  const next = apply(begun, change);
  expect(next).not.toBe(begun);
  expect(steady(next)).toBe(isSteady ? begun : next);
  expect(steady([said])).toEqual([said]);
});
