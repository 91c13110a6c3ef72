import { expect, test } from "vitest";
import { demoScenario } from "#sim/device/scenario/demo.ts";
import { framesOf, rowsOf, type ScriptedTurn } from "#sim/device/scenario/scripted.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { shown } from "#test/timeline/shown.ts";
import { reduceDelta, tailBatch } from "../converters/history.ts";
import { liveBatch } from "../converters/live-frames-batch.ts";
import type { Message } from "./records.ts";
import { reduce } from "./reduce.ts";

const turn: ScriptedTurn = {
  sessionId: "morvane:u1:main:s1",
  agentId: "main",
  turnId: "turn-1",
  user: { text: "tides", clientMsgId: "m-1" },
};

const question: Message = {
  id: "m-1",
  role: "user",
  content: "tides",
  createdAt: "",
  turnId: "turn-1",
  userStatus: "sent",
};
const host: Message = {
  id: "a-1",
  role: "agent",
  content: "",
  createdAt: "",
  turnId: "turn-1",
  agentStatus: "thinking",
};

function live(steps: Step[], ids: ScriptedTurn): Message[] {
  let messages = [question, host];
  for (const { socket, frame } of framesOf(steps, ids)) {
    const current = messages.find(({ id }) => id === host.id);
    const batch = socket === "chat" && current ? liveBatch(frame, current, { now: frame.ts ?? 0 }) : undefined;
    if (batch) messages = reduce(messages, batch);
  }
  return messages;
}

const everything: Step[] = [
  { think: "Look it up, but not in the old table." },
  { say: "The old table says 13:50." },
  { reset: true },
  { compact: "succeeded", takes: 400 },
  { todo: [["Ask the harbour", "in_progress"]] },
  {
    tool: "web_search",
    args: { q: "tides" },
    takes: 700,
    result: "3 hits",
    label: "Search",
    source: { kind: "builtin", id: "web", label: "Web" },
  },
  { tool: "call_harbour", status: "error", result: "nobody answers" },
  {
    delegate: [
      { goal: "Read the chart", preview: "14:10" },
      { goal: "Read the log", status: "failed" },
    ],
  },
  { todo: [["Ask the harbour", "completed"]] },
  { card: { id: "card-1", payload: { lines: ["14:10"], refs: [] } } },
  { card: { id: "card-1", state: "resolved", payload: { lines: ["14:12"], refs: [] } } },
  { show: { sub_tasks: [{ id: "s1", label: "Boat", status: "running" }], suggestions: ["Another day"] } },
  { show: { sub_tasks: [{ id: "s1", label: "Boat", status: "succeeded" }], permission_request: { paths: ["/sea"] } } },
  { ask: "Harbour or beach?", on: { harbour: [{ think: "Harbour." }, { say: "High tide is at 14:12." }] } },
];

const scripts: [string, Step[], Partial<ScriptedTurn>?][] = [
  ...demoScenario.turns.map(({ when, steps }): [string, Step[]] => [when ?? "", steps]),
  ["everything", everything],
  ["text that only the finished message carries", [{ think: "Hm." }, { say: "High tide is at 14:10.", omit: true }]],
  ["stopped by the user", [{ say: "High tide" }, { end: "interrupt" }]],
  ["a failure after some text", [{ say: "High tide" }, { fail: { code: "provider_timeout", recoverable: true } }]],
  ["a failure and nothing else", [{ fail: { code: "provider_error", message: "boom" } }]],
  [
    "a device that knows no items",
    [{ think: "Hm." }, { say: "High " }, { tool: "look" }, { think: "Ah." }, { say: "tide." }],
    { plainText: true },
  ],
];

test.each(scripts)("live frames and stored rows give the same timeline: %s", (_, steps, traits) => {
  const ids = { ...turn, ...traits };
  const rows = rowsOf(steps, ids);
  const page = { messages: rows.filter(({ status }) => status !== "superseded") };
  const changes = { messages: rows.filter(({ kind }) => !kind), activities: rows.filter(({ kind }) => kind) };

  const followed = live(steps, ids);
  const expected = shown(reduce([], tailBatch(page)));
  const answers = expected.slice(2);
  expect([...shown(followed), ...answers]).toEqual(expected);
  expect(shown(reduce(followed, tailBatch(page)))).toEqual(expected);
  const merged = reduceDelta(followed, changes);
  expect(shown(merged)).toEqual(expected);
  // What comes a second time changes nothing, so nothing is drawn again.
  expect(reduceDelta(merged, structuredClone(changes))).toBe(merged);
  expect(shown(reduceDelta([], changes))).toEqual(expected);
});
