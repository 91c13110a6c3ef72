import { expect, test } from "vitest";
import type { LiveBatch } from "./batches.ts";
import type { AppActivity, Message, MessagePatch, SteerActivity, ToolActivity } from "./records.ts";
import { reduce } from "./reduce.ts";
import { sameActivityRow } from "./row-identity.ts";
import { steerActivityOwnsUser } from "./steers.ts";
import { findTurnHost } from "./turn-host.ts";

const turnId = "t";
const host: Message = { id: "a", role: "agent", content: "", createdAt: "", turnId, agentStatus: "streaming" };

function tool(fields: Partial<ToolActivity> = {}, status = "running"): ToolActivity {
  return { kind: "tool", id: "c1", callId: "c1", turnId, tool: { name: "look", status, startedAt: 100 }, ...fields };
}
const text = (itemId: string, said: string, fields = {}): AppActivity => ({
  kind: "text",
  id: itemId,
  itemId,
  turnId,
  text: said,
  status: "streaming",
  ...fields,
});
/** The host after a batch; the very same one when nothing changed. */
function after(before: Message, batch: Partial<LiveBatch>): Message {
  const messages = [before];
  const next = reduce(messages, { source: "live", host: { id: before.id }, ...batch });
  if (next === messages) return before;
  expect(next[0]).not.toEqual(before);
  return next[0] as Message;
}

test.each<[string, Partial<Message>, MessagePatch, boolean]>([
  ["back from done", { agentStatus: "done" }, { agentStatus: "streaming", content: "x" }, false],
  ["from thinking to done", { agentStatus: "thinking" }, { agentStatus: "done" }, true],
  ["the same write again", { updatedSeq: 7 }, { agentStatus: "streaming", updatedSeq: 7, content: "x" }, false],
  ["a later write", { updatedSeq: 7 }, { agentStatus: "streaming", updatedSeq: 8 }, true],
  ["no status at all", { agentStatus: "done", updatedSeq: 7 }, { updatedSeq: 3, goalId: "g" }, true],
  ["a second start", { turnStartedAt: 5 }, { turnStartedAt: 9 }, false],
  [
    "the stated end after an estimate",
    { turnFinishedAt: 5, turnFinishedAtSource: "estimated" },
    { turnFinishedAt: 6, turnFinishedAtSource: "server" },
    true,
  ],
  [
    "an estimate after the stated end",
    { turnFinishedAt: 5, turnFinishedAtSource: "server" },
    { turnFinishedAt: 6 },
    false,
  ],
])("facts of a turn: %s", (_, known, turn, accepted) => {
  const before = { ...host, ...known };
  expect(after(before, { turn }) !== before).toBe(accepted);
});

test.each<[string, AppActivity, AppActivity, boolean]>([
  ["a live call and its stored copy", tool(), tool({ activityId: 4, itemId: "i1" }), true],
  ["two stored calls that share a call id", tool({ activityId: 4 }), tool({ activityId: 5 }), false],
  ["the same item in another turn", text("i1", ""), text("i1", "", { turnId: "u" }), false],
  ["text and thinking of one item", text("i1", ""), { ...text("i1", ""), kind: "thinking" } as AppActivity, false],
  ["a row known by its id alone", { ...text("", ""), id: "think-a-0" }, { ...text("", ""), id: "think-a-0" }, true],
])("one row or two: %s", (_, a, b, same) => {
  expect([sameActivityRow(a, b), sameActivityRow(b, a)]).toEqual([same, same]);
});

test("a row keeps its place and never goes back", () => {
  let messages = after(host, { items: [tool({ itemId: "i1", index: 4 })] });
  messages = after(messages, { items: [tool({ itemId: "i1", index: 6, id: "other" }, "success")] });
  expect(messages.activities).toMatchObject([{ id: "c1", index: 4, tool: { status: "success" } }]);
  expect(after(messages, { items: [tool({ itemId: "i1" })] })).toBe(messages);
  const newer = after(messages, { items: [tool({ itemId: "i1" }, "reviewing")] });
  expect(newer.activities).toMatchObject([{ tool: { status: "reviewing" } }]);
});

test.each([
  ["live", {}, { itemId: "i1" }],
  ["stored", { itemId: "i1" }, {}],
])(
  "a call that a replay brings again is the stored one, also where only its %s copy names the item",
  (_, kept, live) => {
    const stored = { ...host, activities: [tool({ activityId: 4, lastFanoutSeq: 6, ...kept }, "success")] };
    expect(after(stored, { source: "resume", items: [tool({ lastFanoutSeq: 5, ...live })] })).toBe(stored);
  },
);

test("increments go to their row, in any order of rows, and a repetition to none", () => {
  const said = (itemId: string, index: number, word: string, lastFanoutSeq: number) =>
    ({ kind: "text", turnId, itemId, index, text: word, lastFanoutSeq }) as const;
  const deltas = [said("i2", 2, "c", 5), said("i1", 1, "a", 3), said("i1", 1, "b", 4), said("i2", 2, "d", 6)];
  const told = after(host, { deltas });
  expect(told.activities).toMatchObject([
    { text: "ab", lastFanoutSeq: 4 },
    { text: "cd", lastFanoutSeq: 6 },
  ]);
  expect(after(told, { deltas })).toBe(told);

  const patch = { text: "ab.", finishedAt: 9, lastFanoutSeq: 8 };
  const ended = after(told, { completed: { startRow: text("i1", ""), patch } });
  expect(ended.activities?.[0]).toMatchObject({ text: "ab.", status: "done" });
  expect(after(ended, { deltas: [said("i1", 1, "late", 9)] })).toBe(ended);
});

test("words that the device didn't store with their text come again with a replay", () => {
  const stored = text("i1", "", { status: "done", canonicalOmitted: true, lastFanoutSeq: 4 });
  const started = text("i1", "", { lastFanoutSeq: 1 });
  const said = { kind: "text", turnId, itemId: "i1" } as const;
  const deltas = [
    { ...said, text: "Hel", lastFanoutSeq: 2 },
    { ...said, text: "lo", lastFanoutSeq: 3 },
  ];
  const completed = { startRow: started, patch: { canonicalOmitted: true, lastFanoutSeq: 4 } };
  const replayed = [{ started }, { deltas }, { completed }].reduce(after, { ...host, activities: [stored] });
  expect(replayed.activities).toMatchObject([{ text: "Hello", status: "done", lastFanoutSeq: 4 }]);
  expect(after(replayed, { started })).toBe(replayed);
});

test("words that name no item go into the text that is open, once", () => {
  const said = (word: string, lastFanoutSeq: number) => ({ kind: "text", turnId, text: word, lastFanoutSeq }) as const;
  const open = (itemId: string, lastFanoutSeq: number) => ({ started: text(itemId, "", { lastFanoutSeq }) });
  const close = (itemId: string, lastFanoutSeq: number) => ({
    completed: { startRow: text(itemId, ""), patch: { canonicalOmitted: true, lastFanoutSeq } },
  });
  const first = [open("i1", 1), { deltas: [said("Hel", 2), said("lo", 3)] }, close("i1", 4)];
  const told = [...first, open("i2", 5), { deltas: [said("Bye", 6)] }].reduce(after, host);
  expect(told.activities).toMatchObject([{ text: "Hello", status: "done" }, { text: "Bye" }]);
  expect(told.streamingContent).toBeUndefined();
  expect(after(told, { source: "resume", deltas: [said("lo", 3), said("Bye", 6)] })).toBe(told);
});

test("what is thought after a text stands behind it, also where thinking names no item", () => {
  const thinks = (said: string) => ({ kind: "thinking", turnId, text: said }) as const;
  const says = { kind: "text", turnId, itemId: "i1", text: "Hm." } as const;
  const told = after(host, { deltas: [thinks("a"), thinks("b"), says, thinks("c")] });
  expect(told.activities).toMatchObject([{ text: "ab", status: "done" }, { text: "Hm." }, { text: "c" }]);
});

test("a completion alone makes its row; a seal ends what still runs", () => {
  const patch = { text: "whole", finishedAt: 90 };
  const completed = after(host, { completed: { startRow: text("i9", ""), patch }, items: [tool()] });
  const sealed = after(completed, { seal: { at: 60, aborted: true, tools: true } });
  expect(sealed.activities).toMatchObject([
    { tool: { status: "error", finishedAt: 60, durationMs: 0 } },
    { text: "whole", status: "done", finishedAt: 90 },
  ]);
  const reopened = after(sealed, { reopen: ["tool:c1"] });
  expect(reopened.activities?.[0]).toEqual(tool());
});

const asks = { ...host, awaitingApproval: { approvalId: "q" }, awaitingQuestionItemId: "i1" };
const replied = { ...asks, awaitingApproval: { approvalId: "q", pendingReplyIds: ["m"] } };

test.each<[string, Message, Partial<LiveBatch>, boolean]>([
  ["text goes on", asks, { items: [text("i2", "Fine.")] }, true],
  ["text while a reply is on its way", replied, { items: [text("i2", "Fine.")] }, false],
  ["a tool while a reply is on its way", replied, { items: [tool()] }, true],
  ["the store's own change", asks, { source: "local", items: [tool()] }, false],
  ["it is settled", asks, { approvalSettled: "q" }, true],
  ["another one is settled", asks, { approvalSettled: "r" }, false],
])("an approval's wait ends: %s", (_, before, batch, ends) => {
  const { awaitingApproval, awaitingQuestionItemId } = after(before, batch);
  expect([awaitingApproval, awaitingQuestionItemId]).toEqual(
    ends ? [undefined, undefined] : [before.awaitingApproval, "i1"],
  );
});

test("a replay of what came before a question doesn't end the wait for its answer", () => {
  const rows = [
    text("i0", "Hm.", { status: "done", lastFanoutSeq: 4 }),
    tool({ index: 1, lastFanoutSeq: 5 }, "success"),
  ];
  const waiting = { ...asks, activities: rows };
  const deltas = [{ kind: "text", turnId, itemId: "i0", text: "Hm.", lastFanoutSeq: 3 } as const];
  expect(after(waiting, { source: "resume", deltas, items: [tool()] })).toBe(waiting);
});

test("replies to an approval are told apart", () => {
  const reply = (state: "pending" | "unmatched" | "none", clientMsgId: string) => ({ turnId, state, clientMsgId });
  const sent = Array.from({ length: 20 }, (_, n) => `m${n}`).reduce(
    (before, id) => after(before, { source: "local", approvalReply: reply("pending", id) }),
    asks as Message,
  );
  expect(sent.awaitingApproval?.pendingReplyIds).toEqual(Array.from({ length: 16 }, (_, n) => `m${n + 4}`));
  expect(after(sent, { approvalReply: reply("none", "m0") })).toBe(sent);
  const refused = after(sent, { approvalReply: reply("unmatched", "m9") });
  expect(refused.awaitingApproval).toMatchObject({ approvalId: "q", lastReplyOutcome: "unmatched_approval" });
});

test("a confirmed answer ends the wait for its question only", () => {
  const answer = (replyToQuestionItemId: string) =>
    ({ source: "local", replyInTurn: turnId, replyToQuestionItemId }) as const;
  expect(after(asks, answer("i2"))).toBe(asks);
  expect(after(asks, answer("i1"))).toEqual(host);
});

test("a steer that was dropped goes back into the queue, one that was applied stays", () => {
  const sent: Message = {
    id: "m",
    role: "user",
    content: "and the beach?",
    createdAt: "",
    turnId,
    userStatus: "steered",
    steerId: "s",
    steerPhase: "admitted",
    outboundIntent: { kind: "steer", turnId },
  };
  const fact = (phase: "admitted" | "applied" | "dropped", index?: number): LiveBatch => ({
    source: "live",
    host: { id: "a" },
    steer: { turnId, steerId: "s", clientMsgId: "m", text: sent.content, phase, ...(index !== undefined && { index }) },
  });
  const admitted = reduce([host, sent], fact("admitted"));
  const [reply, queued] = reduce(admitted, fact("dropped"));
  expect(reply?.activities).toMatchObject([{ kind: "steer", phase: "admitted", status: "superseded" }]);
  expect(queued).toEqual({ id: "m", role: "user", content: sent.content, createdAt: "", userStatus: "queued" });

  const applied = reduce(admitted, fact("applied", 3));
  expect(applied[0]?.activities).toMatchObject([{ phase: "applied", index: 3 }]);
  expect(reduce(applied, fact("dropped"))).toBe(applied);
  const row = applied[0]?.activities?.[0] as SteerActivity;
  expect([sent, { ...sent, id: "n" }, { ...sent, turnId: "u" }].map((one) => steerActivityOwnsUser(row, one))).toEqual([
    true,
    false,
    false,
  ]);
});

test.each([
  ["its own reply", "t", false, "mine"],
  ["a reply that waits for its turn", "new", false, "waiting"],
  ["none for a turn that has ended", "new", true, undefined],
])("the frames of a turn find %s", (_, turn, hasEnded, expected) => {
  const others: Message[] = [
    { ...host, id: "mine" },
    { ...host, id: "waiting", turnId: "pending-m" },
    { ...host, id: "of another turn", turnId: "u" },
  ];
  expect(findTurnHost(others, turn, hasEnded)?.id).toBe(expected);
});
