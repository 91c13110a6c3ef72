import { expect, onTestFinished, test } from "vitest";
import { ensureLocaleLoaded, i18n } from "#src/i18n/index.ts";
import type { Message } from "../timeline/records.ts";
import { reduce } from "../timeline/reduce.ts";
import { activeTurnMeta, resumeAckTurnMeta } from "./history-active-turn.ts";
import { attachmentActivity, deltaActivityItems, deltaMessagesToAppMessages } from "./history-delta.ts";
import { pageBatch, reduceDelta, tailBatch } from "./history.ts";
import { toAppMessages } from "./history-messages.ts";

const reply = { id: 2, role: "assistant", turn_id: "t", status: "done", content: "High tide." };

test.each<[string, object, boolean]>([
  ["as it should be", {}, true],
  ["a negative id", { id: -1 }, false],
  ["no turn", { turn_id: "" }, false],
  ["half a write number", { updated_seq: 1.5 }, false],
  ["a status of steps", { status: "superseded" }, false],
  ["an unknown role that is shown", { role: "ghost" }, false],
  ["an unknown role that is hidden", { role: "ghost", visible: false }, true],
])("changed message row: %s", (_, fields, kept) => {
  expect(deltaMessagesToAppMessages([{ ...reply, ...fields }])).toHaveLength(kept ? 1 : 0);
});

const step = { id: 3, role: "assistant", turn_id: "t", kind: "text", item_id: "i1", item_index: 1, content: "High" };

test.each<[string, object, unknown]>([
  ["text without an item", { item_id: "" }, []],
  ["no word of who speaks", { role: undefined }, [{ kind: "text", text: "High" }]],
  [
    "thinking of an older device",
    { kind: "reasoning", reasoning: "Hm." },
    [{ kind: "thinking", text: "Hm.", status: "done" }],
  ],
  ["an end before the start", { started_at: 9, finished_at: 5 }, [{ startedAt: 9 }]],
  ["a compaction in no known state", { kind: "context_compaction", context_compaction: { state: "?" } }, []],
  [
    "a tool that failed, of a device that only says that it is done",
    { kind: "tool", role: "tool", status: "done", display_result: { summary: "No.", content_type: "error" } },
    [{ kind: "tool", tool: { status: "error", displayResult: { summary: "No." } } }],
  ],
  [
    "a tool with a wrong display",
    { kind: "tool", role: "tool", source: { kind: "magic" }, display_result: { summary: 1 } },
    [{ kind: "tool", tool: { status: "success" } }],
  ],
])("stored step: %s", (_, fields, rows) => {
  const items = deltaActivityItems([{ ...step, ...fields }]);
  expect(items.map(({ activity }) => activity)).toMatchObject(rows as object[]);
  for (const { activity } of items) expect(activity).not.toHaveProperty("finishedAt");
});

test("rows of a turn are one reply, also those of a device that names no turns", () => {
  const question = { role: "user", content: "?" };
  const rows = [
    question,
    { role: "assistant", content: "One." },
    { role: "tool", name: "look" },
    { role: "assistant", content: "Two." },
    7,
    question,
    { role: "assistant", reasoning: "Hm." },
    { role: "assistant", kind: "cron_summary", content: "Rain." },
    { role: "assistant", kind: "cron_summary", content: "Sun." },
  ];
  const shown = toAppMessages(rows, 100).map(({ id, content, activities = [] }) => [
    id,
    content,
    activities.map(({ kind }) => kind).join(),
  ]);
  expect(shown).toEqual([
    ["hist-row-100", "?", ""],
    ["hist-row-101", "One.\n\nTwo.", "tool"],
    ["hist-row-105", "?", ""],
    ["hist-row-106", "", "thinking"],
    ["hist-row-107", "Rain.", ""],
    ["hist-row-108", "Sun.", ""],
  ]);
});

test("a reply stays one, whichever of its rows a device tells of as changed messages", () => {
  const messages = [
    { id: 1, role: "user", turn_id: "t", content: "?" },
    step,
    { id: 4, role: "tool", turn_id: "t", name: "look", call_id: "c" },
    { ...reply, id: 5 },
  ];
  const shown = reduce([], tailBatch({ messages }));
  const ids = (list: readonly Message[]) => list.map(({ id, activities = [] }) => [id, activities.length]);
  expect(ids(reduceDelta(shown, { messages }))).toEqual(ids(shown));
  expect(ids(reduceDelta([], { messages }))).toEqual(ids(shown));
});

const live = { id: "a", role: "agent", createdAt: "", turnId: "t", lastFanoutSeq: 9 } as const;

test.each<[string, Partial<Message>, object, Partial<Message>]>([
  [
    "a running answer goes on, of which only finished steps are stored",
    { content: "", agentStatus: "streaming" },
    { messages: [{ ...step, kind: "tool", role: "tool" }], active_turn: { turn_id: "t" } },
    { agentStatus: "streaming" },
  ],
  [
    "an answer stays that ended after the page was read",
    { content: "High tide.", agentStatus: "done" },
    { messages: [{ ...step, kind: "tool", role: "tool" }] },
    { content: "High tide.", agentStatus: "done" },
  ],
  [
    "an answer comes whose words never did",
    { content: "", agentStatus: "done" },
    { messages: [{ ...reply, last_fanout_seq: 8 }] },
    { content: "High tide." },
  ],
  [
    "words that a running answer has taken back don't come after its end",
    { content: "", agentStatus: "done" },
    { messages: [{ ...reply, status: "streaming", last_fanout_seq: 8 }], active_turn: { turn_id: "t" } },
    { content: "" },
  ],
  [
    "words that came twice, of a device that numbers nothing, stand there once",
    {
      agentStatus: "done",
      activities: [{ kind: "text", id: "x", turnId: "t", itemId: "i1", text: "HighHigh", status: "done" }],
    },
    { messages: [step] },
    { activities: [expect.objectContaining({ text: "High" })] },
  ],
])("a page: %s", (_, fields, page, expected) => {
  const known: Message[] = [{ ...live, content: "", ...fields }];
  expect(reduce(known, tailBatch(page))).toMatchObject([expected]);
  expect(reduceDelta(known, page)).toMatchObject([expected]);
});

test("steps that have no number of their own stay with their turn, whichever page brings them", () => {
  const turn = (id: number) => [
    { id, role: "user", turn_id: `t${id}`, content: `${id}?` },
    { ...step, id: undefined, activity_id: id, turn_id: `t${id}`, content: `${id}.` },
    { ...reply, id: id + 1, turn_id: `t${id}`, content: `${id}.` },
  ];
  const messages = reduce(reduce([], tailBatch({ messages: turn(5) })), pageBatch({ messages: turn(1) }, "older"));
  expect(messages.map(({ content, activities = [] }) => [content, activities.length])).toEqual([
    ["1?", 0],
    ["1.", 1],
    ["5?", 0],
    ["5.", 1],
  ]);
});

test("a turn's rows that nobody sees don't take its reply away, whenever they come", () => {
  const question = { id: 1, role: "user", turn_id: "t", content: "?" };
  const answer = { ...reply, id: 3 };
  const shown = (messages: Message[]) =>
    messages.filter(({ visible }) => visible !== false).map(({ content }) => content);
  const live: Message = { id: "a", role: "agent", turnId: "t", content: "High tide.", createdAt: "" };
  const known = reduce([], tailBatch({ messages: [question, answer] }));
  for (const id of [2, 4]) {
    const unseen = { ...reply, id, content: "For the model.", visible: false };
    const page = [question, answer, unseen].toSorted((a, b) => a.id - b.id);
    expect(shown(reduce([], tailBatch({ messages: page })))).toEqual(["?", "High tide."]);
    expect(shown(reduce(known, tailBatch({ messages: page })))).toEqual(["?", "High tide."]);
    expect(shown(reduceDelta(known, { messages: [unseen] }))).toEqual(["?", "High tide."]);
    expect(shown(reduceDelta(reduceDelta([live], { messages: [unseen] }), { messages: [answer] }))).toEqual([
      "High tide.",
    ]);
  }
  const gone = reduceDelta(known, { messages: [{ ...answer, visible: false }] });
  expect([shown(gone), shown(reduceDelta(gone, { messages: [answer] }))]).toEqual([["?"], ["?", "High tide."]]);
});

test("a question keeps its moment, whatever language the page speaks", async () => {
  onTestFinished(async () => {
    await i18n.changeLanguage("en");
  });
  await ensureLocaleLoaded("zh-CN");
  await i18n.changeLanguage("zh-CN");
  const at = Date.UTC(2026, 10, 5, 8, 30, 5);
  const [question] = toAppMessages([{ role: "user", content: "?", created_at: at }]);
  expect(Date.parse(question?.createdAt ?? "")).toBe(at);
});

test.each([
  ["cron_summary", "i1"],
  ["message", undefined],
  ["text", undefined],
])("a reply of the kind %s that is no step is shown", (kind, item_id) => {
  const [shown] = toAppMessages([{ ...reply, kind, item_id, content: "Watered." }]);
  expect(shown).toMatchObject({ role: "agent", content: "Watered.", agentStatus: "done" });
});

test("pieces of text without an item don't repeat the reply that was stored whole", () => {
  const [shown] = toAppMessages([{ ...step, item_id: undefined }, reply]);
  expect(shown?.content).toBe("High tide.");
});

test("a question comes with everything that was sent, a reply with six files at most", () => {
  const files = (...names: string[]) => names.map((name) => ({ type: "file", name, path: `/${name}` }));
  const [question, answer] = toAppMessages([
    {
      id: 1,
      role: "user",
      turn_id: "t",
      content: "?",
      client_msg_id: "m",
      reply_to_item_id: "i0",
      attachments: files("a"),
    },
    { ...reply, attachments: files("a", "b", "c", "d") },
    { ...step, attachments: files("a", "e", "f", "g") },
  ]);
  expect(question).toMatchObject({ clientMsgId: "m", replyToItemId: "i0", attachments: [{ name: "a" }] });
  expect(answer?.attachments?.map(({ name }) => name).join("")).toBe("abcdef");
});

test.each<[string, object, object]>([
  ["nothing was said", { content: "" }, { content: expect.stringMatching(/\w/) }],
  ["some text had come", { content: "High" }, { content: "High", errorRecovery: { code: "provider_timeout" } }],
  ["the text is the failure", { content: "Error: boom" }, { content: expect.not.stringContaining("boom") }],
])("a stored failure: %s", (_, fields, shown) => {
  const error = { code: "provider_timeout", message: "boom", recoverable: true };
  const [failed] = toAppMessages([{ ...reply, status: "error", error, ...fields }]);
  expect(failed).toMatchObject({ agentStatus: "error", ...shown });
});

test("a failure of an unknown kind stands beside the text of the steps", () => {
  const error = { code: "new_kind", message: "boom" };
  const [failed] = toAppMessages([{ ...reply, status: "error", error, content: "" }, step]);
  expect(failed).toMatchObject({ content: "High", errorRecovery: { reason: expect.stringMatching(/\w/) } });
});

test.each<[string, object, string, string, string]>([
  ["the device went down", { active_turn: null }, "streaming", "done", "aborted"],
  ["the device goes on with another turn", { active_turn: { turn_id: "u" } }, "streaming", "done", "aborted"],
  ["a step was never closed", { active_turn: null }, "done", "done", "success"],
  ["the turn runs", { active_turn: { turn_id: "t" } }, "streaming", "streaming", "running"],
  ["an older device doesn't say", {}, "streaming", "streaming", "running"],
])("stored rows that never ended: %s", (_, answer, status, agentStatus, toolStatus) => {
  const tool = { id: 3, role: "tool", kind: "tool", turn_id: "t", item_id: "i2", name: "look", status: "running" };
  const rows = [{ ...reply, status }, tool];
  const whole = reduce([], tailBatch({ ...answer, messages: rows }));
  const changed = reduceDelta([], { ...answer, messages: rows.slice(0, 1), activities: rows.slice(1) });
  const shown = { agentStatus, activities: [{ tool: { status: toolStatus } }] };
  expect([whole, changed]).toMatchObject([[shown], [shown]]);
});

test("a list of tasks that the device took back isn't the turn's, however its rows come", () => {
  const tasks = (id: number, content: string, status: string) => {
    const todo_list = { v: id, items: [{ id: "1", content, status: "pending" }] };
    return { ...step, id, activity_id: id, item_id: `t${id}`, item_index: id, kind: "todo_update", status, todo_list };
  };
  const rows = [tasks(5, "Look", "done"), tasks(6, "Guess", "superseded")];
  const whole = reduce([], tailBatch({ messages: [...rows, reply] }));
  const changed = reduceDelta([], { messages: [reply], activities: rows });
  expect([whole, changed].map(([one]) => one?.todoList?.items[0]?.content)).toEqual(["Look", "Look"]);
});

test("used-up credits that only a step tells of give the reply their card, once", () => {
  const text = 'HTTP 402: {"success":false,"error":"insufficient credits"}';
  const answer = {
    messages: [{ ...reply, content: "", updated_seq: 4 }],
    activities: [{ ...step, content: text, updated_seq: 5 }],
  };
  const [failed] = reduceDelta([], answer);
  expect(failed).toMatchObject({ agentStatus: "error", errorRecovery: { cta: { kind: "top_up" } } });
  // Who opens the conversation later sees the same.
  const [opened] = reduce([], tailBatch({ messages: [...answer.activities, ...answer.messages] }));
  expect([opened?.content, opened?.errorRecovery]).toEqual([failed?.content, failed?.errorRecovery]);
  const dismissed = [{ ...failed, errorRecovery: undefined } as never];
  expect(reduceDelta(dismissed, answer)[0]?.errorRecovery).toBeUndefined();

  const partial = reduce([], tailBatch({ messages: [reply] }));
  expect(reduceDelta(partial, { activities: answer.activities })[0]).toMatchObject({
    content: "High tide.",
    errorRecovery: { code: "user_credits_insufficient" },
  });
});

test("a card that was stored as a row of its own counts only under its own id", () => {
  const attachment = { id: "card", kind: "x", state: "active", payload: {} };
  const row = { kind: "attachment", activity_id: 1, turn_id: "t", status: "done", attachment };
  expect(attachmentActivity(row)).toMatchObject({ id: "card" });
  for (const wrong of [{ call_id: "other" }, { status: "superseded" }, { created_seq: -1 }, { attachment: {} }]) {
    expect(attachmentActivity({ ...row, ...wrong })).toBeUndefined();
  }
});

test("the turn in flight, as a resume and as the history tell of it", () => {
  expect(resumeAckTurnMeta({ in_flight: false, turn_id: "t" })).toBeUndefined();
  expect(
    resumeAckTurnMeta({
      in_flight: true,
      turn_id: "t",
      started_at: -1,
      latest_fanout_seq: 9,
      awaiting_question_item_id: "i1",
    }),
  ).toEqual({
    turnId: "t",
    startedAt: "unknown",
    awaitingInteraction: true,
    awaitingQuestionItemId: "i1",
    liveSeq: 9,
  });
  expect(activeTurnMeta({ turn_id: "t", started_at: 7, awaiting_interaction: false })).toEqual({
    turnId: "t",
    startedAt: 7,
    awaitingInteraction: false,
  });
  // Not every device says whether the turn waits.
  expect(activeTurnMeta({ turn_id: "t" })).toEqual({ turnId: "t", startedAt: "unknown" });
});
