import { expect, test } from "vitest";
import { demoScenario } from "./demo.ts";
import { framesOf, rowsOf, type ScriptedTurn } from "./scripted.ts";
import type { Step } from "./steps.ts";

const ids: ScriptedTurn = {
  sessionId: "morvane:u1:main:s1",
  agentId: "main",
  turnId: "turn-1",
  at: 1_800_000_000_000,
  user: { text: "tides", clientMsgId: "m-1" },
};

test("a whole turn keeps its order, numbers and places", () => {
  const steps: Step[] = [
    { think: "Look it up." },
    { tool: "web_search", args: { q: "tides" }, result: "3 hits" },
    { say: "High tide 😀 14:10", chunk: 11 },
  ];
  const told = framesOf(steps, ids).map(({ socket, frame: { type, fanout_seq, seq, data } }) =>
    socket === "chat" ? [type, fanout_seq, seq, data.index, data.text] : [type, data.phase],
  );
  expect(told).toEqual([
    ["turn.start", 1, undefined, undefined, undefined],
    ["turn.start", undefined],
    ["turn.progress", "thinking"],
    ["item.started", 2, 1, 0, undefined],
    ["reasoning.delta", 3, 2, 0, "Look i"],
    ["reasoning.delta", 4, 3, 0, "t up."],
    ["item.completed", 5, 4, undefined, "Look it up."],
    ["turn.progress", "tool"],
    ["tool.start", 6, 5, 1, undefined],
    ["tool.end", 7, 6, 1, undefined],
    ["turn.progress", "replying"],
    ["item.started", 8, 7, 2, undefined],
    ["text.delta", 9, 8, 2, "High tide 😀"],
    ["text.delta", 10, 9, 2, " 14:10"],
    ["item.completed", 11, 10, undefined, "High tide 😀 14:10"],
    ["turn.end", 12, undefined, undefined, undefined],
    ["turn.end", undefined],
  ]);
});

/** Reads text off the increments alone, as a client does that knows nothing of the stored rows. */
function textByItem(steps: Step[], turn: ScriptedTurn): Record<string, string> {
  const texts: Record<string, string> = {};
  for (const { frame } of framesOf(steps, turn)) {
    if (frame.type === "text.reset") for (const item of Object.keys(texts)) delete texts[item];
    if (frame.type !== "text.delta") continue;
    const item = String(frame.data.item_id);
    texts[item] = (texts[item] ?? "") + String(frame.data.text);
  }
  return texts;
}

const branches: Step[] = [
  { say: "wrong" },
  { reset: true },
  { say: "One moment." },
  { ask: "Red or blue?", on: { red: [{ say: "Red it is." }], else: [{ say: "Blue then." }] } },
];

const turns: [string, Step[], ScriptedTurn][] = [
  ["a reset and an answered question", branches, { ...ids, answers: ["Red "] }],
  ["the first choice", branches, ids],
  ...demoScenario.turns.map(({ when, steps }): [string, Step[], ScriptedTurn] => [when ?? "", steps, ids]),
];

test.each(turns)("live and stored texts are the same: %s", (_, steps, turn) => {
  const rows = rowsOf(steps, turn);
  const stored = rows.filter((row) => row.kind === "text" && row.status !== "superseded");
  expect(Object.fromEntries(stored.map((row) => [row.item_id, row.content]))).toEqual(textByItem(steps, turn));

  const last = framesOf(steps, turn).at(-1)?.frame;
  const host = rows.find((row) => row.role === "assistant" && !row.kind);
  expect(host).toMatchObject(
    last?.type === "error"
      ? { status: "error", error: { code: last.data.code } }
      : { status: "done", content: last?.data.final_text, turn_completed_at: last?.ts },
  );
  expect(rows.filter((row) => row.status === "running" || row.status === "streaming")).toEqual([]);
});
