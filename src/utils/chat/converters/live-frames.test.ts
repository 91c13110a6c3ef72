import { expect, test } from "vitest";
import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";
import type { Message } from "../timeline/records.ts";
import { reduce } from "../timeline/reduce.ts";
import { liveBatch } from "./live-frames-batch.ts";

const host: Message = { id: "a", role: "agent", content: "", createdAt: "", turnId: "t", agentStatus: "streaming" };
const frame = (type: ChatFrameType, data: Record<string, unknown>, fanout_seq?: number): ChatEvent => ({
  type,
  turn_id: "t",
  ts: 5000,
  data,
  ...(fanout_seq !== undefined && { fanout_seq }),
});

/** The host after some frames. */
function told(before: Message, ...frames: ChatEvent[]): Message {
  let messages = [before];
  for (const one of frames) {
    const batch = liveBatch(one, messages[0] as Message, { now: 4000 });
    if (batch) messages = reduce(messages, batch);
  }
  return messages[0] as Message;
}

const call = { call_id: "c", name: "look", item_id: "i1", index: 1 };

test.each<[string, ChatEvent[], unknown]>([
  ["an unknown kind is text", [frame("item.started", { item_id: "i1", index: 0, kind: "song" })], { kind: "text" }],
  ["arguments as an object", [frame("tool.start", { ...call, arguments: { q: 1 } })], { tool: { args: '{"q":1}' } }],
  ["arguments as text", [frame("tool.start", { ...call, arguments: "q" })], { tool: { args: "q" } }],
  [
    "a result without a word on its state",
    [frame("tool.start", call), frame("tool.end", { ...call, error_code: "x" })],
    { tool: { status: "error", errorCode: "x" } },
  ],
  [
    "a refused connection without a code",
    [frame("tool.start", call), frame("tool.end", { ...call, connector_error: { code: "expired" }, error_code: null })],
    { tool: { status: "error", connectorError: { code: "expired" } } },
  ],
  ...["", {}, false].map((none): [string, ReturnType<typeof frame>[], object] => [
    `a success with ${JSON.stringify(none)} for a refusal`,
    [frame("tool.start", call), frame("tool.end", { ...call, connector_error: none, error_code: "" })],
    { tool: { status: "success" } },
  ]),
  [
    "a failure that only its text tells, from a source of a newer device",
    [
      frame("tool.start", { ...call, source: { kind: "hardware", id: "x", label: "Lamp" } }),
      frame("tool.end", { ...call, connector_error: null, display: { summary: "Off", content_type: "error" } }),
    ],
    { tool: { status: "error", source: { label: "Lamp" }, displayResult: { summary: "Off" } } },
  ],
  [
    "a source that has no name to show",
    [frame("tool.start", { ...call, source: { kind: "mcp", id: "x", label: {} } })],
    { tool: expect.not.objectContaining({ source: expect.anything() }) },
  ],
  [
    "a result that can't be shown",
    [frame("tool.start", call), frame("tool.end", { ...call, display: { summary: 5 } })],
    { tool: expect.not.objectContaining({ displayResult: expect.anything() }) },
  ],
  ["a result without its call", [frame("tool.end", call)], undefined],
  ["tasks with half an identity", [frame("todo.update", { item_id: "i1", index: 1, todos: [] })], undefined],
  ["a sub-agent without an item", [frame("delegation.status", { status: "running", goal: "x" })], undefined],
  [
    "a sub-agent that only tells an event",
    [frame("delegation.status", { item_id: "i1", index: 1, v: 1, event: "started" })],
    { status: "running" },
  ],
  [
    "a compaction that ended stays so, in its place",
    [
      frame("context.compaction", { state: "started", index: 2 }),
      frame("context.compaction", { state: "done", index: 5 }),
      frame("context.compaction", { state: "running" }),
    ],
    { index: 2, status: "done" },
  ],
  [
    "a turn has one compaction, wherever a further one begins",
    [
      frame("context.compaction", { state: "started", index: 2 }),
      frame("context.compaction", { state: "done", index: 2 }),
      frame("context.compaction", { state: "started", index: 6 }),
    ],
    { index: 2, status: "done" },
  ],
  ["a compaction in a state that nobody knows", [frame("context.compaction", { state: "paused" })], undefined],
  [
    "an omitted text stays as it was streamed",
    [
      frame("text.delta", { item_id: "i1", index: 0, text: "Hi" }),
      frame("item.completed", { item_id: "i1", kind: "text", text: "no", snapshot_omitted: true, canonical: true }),
    ],
    { text: "Hi", canonicalOmitted: true },
  ],
  [
    "the last completion says whether text was left out",
    [
      frame("item.completed", { item_id: "i1", kind: "text", snapshot_omitted: true, canonical: true }),
      frame("item.completed", { item_id: "i1", kind: "text", text: "Hi" }),
    ],
    { text: "Hi", canonicalOmitted: false },
  ],
])("%s", (_, frames, row) => {
  const { activities = [] } = told(host, ...frames);
  if (row) expect(activities).toMatchObject([row]);
  else expect(activities).toEqual([]);
});

test("older devices tell the tasks of the whole reply", () => {
  const todos = [{ id: "1", content: "Ask", status: "completed" }, { content: "Tell", status: "someday" }, { id: "3" }];
  expect(told(host, frame("todo.update", { todos })).todoList).toEqual({
    items: [
      { id: "1", content: "Ask", status: "completed" },
      { id: "todo-2", content: "Tell", status: "pending" },
    ],
    summary: { total: 2, pending: 1, in_progress: 0, completed: 1, cancelled: 0 },
  });
});

test("the device's clock is taken from the first frame that isn't a replay", () => {
  const start = frame("turn.start", {});
  const thinking: Message = { ...host, agentStatus: "thinking" };
  expect(liveBatch(start, thinking, { now: 4000, replayed: true })?.turn).not.toHaveProperty("turnClockOffsetMs");
  const begun = told(thinking, start);
  expect(begun).toMatchObject({ turnStartedAt: 5000, turnClockOffsetMs: 1000 });
  expect(told(begun, { ...start, ts: 9000 })).toBe(begun);
});

test("an end that the device hasn't told is in its time all the same, and gives way to the one that it tells", () => {
  const unheard: ChatEvent = { type: "turn.end", turn_id: "t", data: { reason: "interrupt" } };
  const stopped = told(host, frame("turn.start", {}), unheard);
  expect(stopped).toMatchObject({ aborted: true, turnStartedAt: 5000, turnFinishedAt: 5000 });
  expect(told(stopped, { ...unheard, ts: 7000 })).toMatchObject({ turnFinishedAt: 7000 });
});

const asks = (id: string, state = "pending") => frame("approval", { approval_id: id, state });

test("answers go to the question that was asked, also when it is asked again", () => {
  const text = (itemId: string, index: number) => frame("item.started", { item_id: itemId, index, kind: "text" });
  const asked = told(host, text("i1", 1), asks("q1"));
  expect(asked).toMatchObject({ awaitingApproval: { approvalId: "q1" }, awaitingQuestionItemId: "i1" });

  const waiting: Message = { ...asked, awaitingApproval: { approvalId: "q1", pendingReplyIds: ["m"] } };
  expect(told(waiting, text("i2", 2), asks("q1", ""))).toMatchObject({
    awaitingApproval: { approvalId: "q1", pendingReplyIds: ["m"] },
    awaitingQuestionItemId: "i1",
  });
  const settled = told(waiting, asks("q1", "granted"));
  expect([settled.awaitingApproval, settled.awaitingQuestionItemId]).toEqual([undefined, undefined]);
  expect(told(settled, text("i2", 2), asks("q1")).awaitingQuestionItemId).toBe("i1");
  expect(told(asked, asks(""))).toBe(asked);
});

test("after a resume the device's word on the open question counts", () => {
  const resumed: Message = {
    ...host,
    awaitingClarify: { clarifyId: "" },
    awaitingQuestionItemId: "i7",
    resumeQuestionTarget: { questionItemId: "i7", untilFanoutSeq: 20 },
  };
  const asked = told(resumed, frame("approval", { approval_id: "q" }, 18));
  expect(asked).toMatchObject({ awaitingApproval: { approvalId: "q" }, awaitingQuestionItemId: "i7" });
  expect(asked).not.toHaveProperty("awaitingClarify");
});

test("the targets of old questions are forgotten, the oldest first", () => {
  const ended = Array.from({ length: 40 }, (_, n) => [
    frame("item.started", { item_id: `i${n}`, index: n, kind: "text" }),
    asks(`q${n}`),
    asks(`q${n}`, "resolved"),
  ]).flat();
  const targets = [...(told(host, ...ended).approvalQuestionTarget ?? [])];
  expect([targets.length, targets[0], targets.at(-1)]).toEqual([32, ["q8", "i8"], ["q39", "i39"]]);
});

test("a replay that takes words back leaves the stored ones that were said after it", () => {
  const stored = { kind: "text", id: "x", turnId: "t", itemId: "i1", text: "High tide.", status: "done" } as const;
  const replay = [frame("text.reset", {}, 4), frame("item.started", { item_id: "i1", index: 0, kind: "text" }, 5)];
  const shown = told({ ...host, activities: [stored] }, ...replay).activities;
  expect(shown).toMatchObject([{ text: "High tide." }]);
  expect(shown?.[0]).not.toHaveProperty("visible");
});

test("a card changes in its place", () => {
  const card = (id: string, state = "active") => frame("attachment", { id, kind: "x", state, payload: {} });
  const shown = told(host, card("1"), card("2"), card("1", "resolved"), card("3", "nobody knows"));
  expect(shown.chatAttachments?.map(({ id, state }) => `${id} ${state}`)).toEqual(["1 resolved", "2 active"]);
});

test("an answer that ends in a failure never looks whole, and keeps the reason that came before", () => {
  const text = frame("item.completed", { item_id: "i1", index: 0, kind: "text", text: "High" });
  const end = frame("turn.end", { reason: "error" });
  const reason = frame("error", { code: "provider_timeout" });
  const shown = [[end], [reason, end]].map((frames) => told(host, text, ...frames).errorRecovery?.code);
  expect(shown).toEqual(["", "provider_timeout"]);
});
