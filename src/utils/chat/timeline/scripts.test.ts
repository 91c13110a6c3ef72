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

type Frame = ReturnType<typeof framesOf>[number]["frame"];

function live(steps: Step[], ids: ScriptedTurn, asSent = (frame: Frame) => frame): Message[] {
  let messages = [question, host];
  for (const { socket, frame: told } of framesOf(steps, ids)) {
    const frame = asSent(told);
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

const unnamed = <T extends object>(told: T): T =>
  Object.fromEntries(Object.entries(told).filter(([name]) => !/^(item_id|(item_)?index)$/.test(name))) as T;
type StoredRow = ReturnType<typeof rowsOf>[number];

test.each<[string, (frame: Frame) => Frame, (row: StoredRow) => StoredRow]>([
  [
    "its words",
    (frame) => (frame.type.endsWith(".delta") ? { ...frame, data: unnamed(frame.data) } : frame),
    (row) => row,
  ],
  ["stored thoughts", (frame) => frame, (row) => (row.kind === "reasoning" ? unnamed(row) : row)],
  [
    "running tools",
    (frame) => (frame.type === "tool.start" ? { ...frame, data: unnamed(frame.data) } : frame),
    (row) => row,
  ],
])("the timeline is the same for a device that names no items with %s", (_, asSent, asStored) => {
  const nameless = (messages: Message[]): unknown =>
    JSON.parse(
      JSON.stringify(shown(messages), (name, value: unknown) => (/^(itemId|index)$/.test(name) ? undefined : value)),
    );
  const page = tailBatch({
    messages: rowsOf(everything, turn)
      .filter(({ status }) => status !== "superseded")
      .map(asStored),
  });
  expect(nameless(reduce(live(everything, turn, asSent), page))).toEqual(nameless(reduce([], page)));
});
