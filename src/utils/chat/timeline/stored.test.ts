import { expect, test } from "vitest";
import type { HistoryBatch, LiveKnowledge, TurnItem } from "./batches.ts";
import type { AppActivity, Message, TextActivity, ThinkingActivity, TodoActivity } from "./records.ts";
import { reduce } from "./reduce.ts";

const turnId = "t";
const host = (fields: Partial<Message> = {}): Message => ({
  id: "a",
  role: "agent",
  content: "",
  createdAt: "",
  turnId,
  agentStatus: "done",
  ...fields,
});
const said = (itemId: string, text: string, fields: Partial<TextActivity> = {}): TextActivity => ({
  kind: "text",
  id: itemId,
  itemId,
  index: Number(itemId.slice(1)),
  turnId,
  text,
  status: "done",
  ...fields,
});
const item = (activity: AppActivity, fields: Partial<TurnItem> = {}): TurnItem => ({ turnId, activity, ...fields });
const delta = (messages: Message[], batch: Partial<HistoryBatch>) => reduce(messages, { source: "delta", ...batch });
const tail = (messages: Message[], snapshot: Message[], live: LiveKnowledge = {}) =>
  reduce(messages, { source: "tail", snapshot, live });
const ids = (messages: Message[]) => messages.map(({ id }) => id).join(" ");

test.each<[string, Message[], TurnItem, string]>([
  ["the shown host takes the row", [host({ visible: false }), host({ id: "b" })], item(said("i1", "x")), "a:0 b:1"],
  ["a turn without a host gets one", [host({ id: "q", turnId: "u" })], item(said("i1", "x")), "q:0 hist-turn-t:1"],
  ["a row that left makes none", [host({ id: "q", turnId: "u" })], item(said("i1", "x"), { tombstone: true }), "q:0"],
])("rows of a turn: %s", (_, messages, row, expected) => {
  const next = delta(messages, { turnItems: [row] });
  expect(next.map(({ id, activities = [] }) => `${id}:${activities.length}`).join(" ")).toBe(expected);
});

test("the list of tasks only moves forward, also over several hosts of a turn", () => {
  const todo = (v: number): TodoActivity => {
    return {
      kind: "todo",
      id: "",
      turnId,
      itemId: "i1",
      v,
      items: [{ id: "1", content: `step ${v}`, status: "pending" }],
    };
  };
  const shown = (messages: Message[]) => messages.map(({ todoList }) => todoList?.items[0]?.content);
  const frozen = host({ id: "frozen", activities: [todo(5)] });
  expect(shown(delta([frozen, host()], { turnItems: [item(todo(5))] }))).toEqual([undefined, undefined]);
  expect(shown(delta([frozen, host()], { turnItems: [item(todo(6))] }))).toEqual([undefined, "step 6"]);
});

test("a summary of the chat stands once, also where the device has stored it at another place", () => {
  const summary = { kind: "context_compaction", id: "context-compaction", turnId, status: "done" } as const;
  const stored = item({ ...summary, activityId: 9, index: 5 });
  const next = delta([host({ activities: [{ ...summary, index: 2 }] })], { turnItems: [stored] });
  expect(next[0]?.activities).toMatchObject([{ index: 2, activityId: 9 }]);
});

const from = (source: "text" | "owner" | "live" | "legacy", updatedSeq?: number, lastFanoutSeq?: number) => ({
  source,
  ...(updatedSeq !== undefined && { updatedSeq }),
  ...(lastFanoutSeq !== undefined && { lastFanoutSeq }),
});

test.each<[string, Partial<Message>, Partial<Message>, string]>([
  ["the later write", { historyBodyAuthority: from("owner", 4) }, { updatedSeq: 5 }, "new"],
  ["the earlier write", { historyBodyAuthority: from("owner", 6) }, { updatedSeq: 5 }, "old"],
  ["the device's own word at the same write", { historyBodyAuthority: from("text", 5) }, { updatedSeq: 5 }, "new"],
  [
    "live text that has seen as much",
    { historyBodyAuthority: from("live", undefined, 9) },
    { lastFanoutSeq: 9 },
    "old",
  ],
  [
    "a mixed body against another",
    { historyBodyAuthority: from("legacy") },
    { historyBodyAuthority: from("text", 5) },
    "old",
  ],
  ["a mixed body against the device's own word", { historyBodyAuthority: from("legacy") }, { updatedSeq: 5 }, "new"],
  ["a row of facts without text", { activities: [said("i1", "old")] }, { content: "" }, "old"],
])("whose text a reply shows: %s", (_, known, copy, expected) => {
  const messages = [host({ content: "old", ...known })];
  expect(delta(messages, { messages: [host({ id: "hist-1", content: "new", ...copy })] })[0]?.content).toBe(expected);
});

test.each<[string, Partial<ThinkingActivity>]>([
  ["that has only just begun", { itemId: "i0" }],
  ["of which words are missing", { text: "m.", lastFanoutSeq: 3 }],
])("a thought %s is the stored one, also where nothing numbers both", (_, seen) => {
  const thought = (fields: Partial<ThinkingActivity>): ThinkingActivity => {
    return { kind: "thinking", id: "", turnId, text: "", status: "done", ...fields };
  };
  const begun = host({ agentStatus: "streaming", activities: [thought({ ...seen, status: "streaming" })] });
  const [ended] = tail([begun], [host({ activities: [thought({ activityId: 4, text: "Hm.", lastFanoutSeq: 4 })] })]);
  expect(ended?.activities).toMatchObject([{ text: "Hm.", status: "done" }]);
});

test("two thoughts stay two where nothing numbers them, also when the second is news", () => {
  const thoughts = ["Hm.", "Hm. So."].map((text, at): ThinkingActivity => {
    return { kind: "thinking", id: `${at}`, turnId, text, status: "done", lastFanoutSeq: at };
  });
  const [reply] = tail([host({ activities: thoughts.slice(0, 1) })], [host({ activities: thoughts })]);
  expect(reply?.activities).toMatchObject(thoughts);
});

test("a question whose turn ended unheard waits for nobody", () => {
  const asks = host({ agentStatus: "streaming", awaitingApproval: { approvalId: "q" }, awaitingQuestionItemId: "i1" });
  for (const load of [tail, (messages: Message[], copies: Message[]) => delta(messages, { messages: copies })]) {
    const [stopped] = load([asks], [host({ id: "hist-1", aborted: true })]);
    expect(stopped).toMatchObject({ agentStatus: "done", aborted: true });
    expect(Object.keys(stopped ?? {}).filter((name) => name.startsWith("awaiting"))).toEqual([]);
  }
});

test("text that was taken back never stays in a body", () => {
  const written = { textBodyAuthority: from("text", 5), updatedSeq: 5 };
  const messages = [host({ content: "Wrong. Right.", historyBodyAuthority: from("owner", 9) })];
  const turnItems = [item(said("i1", "Wrong. ", written), { tombstone: true }), item(said("i2", "Right.", written))];
  expect(delta(messages, { turnItems })[0]?.content).toBe("Right.");
});

test("a turn of 700 steps keeps what runs, and its answer", () => {
  const running: AppActivity[] = Array.from({ length: 10 }, (_, n) => {
    return {
      kind: "tool",
      id: `r${n}`,
      callId: `r${n}`,
      turnId,
      itemId: `i${n + 800}`,
      index: n + 800,
      tool: { name: "run", status: "running" },
    };
  });
  const steps = Array.from({ length: 700 }, (_, n) => said(`i${n}`, `${n}`));
  const [trimmed] = delta([], { turnItems: [...steps, ...running].map((row) => item(row)) });
  const kept = trimmed?.activities?.map(({ itemId }) => itemId);
  expect(kept).toEqual([...steps.slice(0, 589), steps[699], ...running].map((row) => row?.itemId));
  expect(trimmed?.activitiesTruncated).toBe(true);
});

test("a late snapshot neither brings a question back nor takes the next one away", () => {
  const waiting = host({ agentStatus: "streaming", lastFanoutSeq: 20, awaitingClarify: { clarifyId: "q2" } });
  const active = { turnId, startedAt: "unknown", awaitingInteraction: false } as const;
  expect(delta([waiting], { activeTurn: { ...active, liveSeq: 12 } })).toEqual([waiting]);
  expect(delta([waiting], { activeTurn: { ...active, liveSeq: 20 } })[0]).not.toHaveProperty("awaitingClarify");
  // Not every device says whether the turn waits.
  expect(delta([waiting], { activeTurn: { turnId, startedAt: "unknown", liveSeq: 20 } })).toEqual([waiting]);
  const asked = delta([host({ agentStatus: "streaming" })], {
    activeTurn: { ...active, awaitingInteraction: true, awaitingQuestionItemId: "i4", liveSeq: 9 },
  });
  expect(asked[0]).toMatchObject({
    awaitingClarify: { clarifyId: "" },
    awaitingQuestionItemId: "i4",
    resumeQuestionTarget: { questionItemId: "i4", untilFanoutSeq: 9 },
  });
});

test("a page that is older than the last frames takes no card back, also when it is newer than the page before", () => {
  const heard = host({ agentStatus: "streaming", updatedSeq: 1, followedUpTo: 20, suggestions: ["Sylt"] });
  const page = (lastFanoutSeq: number) =>
    host({ id: "hist-2", agentStatus: "streaming", updatedSeq: 4, lastFanoutSeq, suggestions: ["Föhr"] });
  expect(tail([heard], [page(12)])).toMatchObject([{ suggestions: ["Sylt"] }]);
  expect(tail([heard], [page(21)])).toMatchObject([{ suggestions: ["Föhr"] }]);
});

test("a question stands once, also where the device doesn't keep the id that it was sent with", () => {
  const asked = (id: string, content: string): Message => ({ id, role: "user", content, createdAt: "", turnId });
  const [first, second] = [asked("m-1", "High tide?"), asked("m-2", "At Sylt")];
  const stored = [asked("hist-1", "High tide?"), host({ id: "hist-2" }), asked("hist-3", "At Sylt")];
  expect(ids(tail([first, host(), second], stored))).toBe("m-1 a m-2");
  expect(ids(tail([first, host()], stored))).toBe("m-1 a hist-3");
});

test("the last words of a turn come too late for a reply whose stored end was faster", () => {
  const messages = delta([host({ agentStatus: "streaming", streamingContent: "High ", streamingFanoutSeq: 1 })], {
    messages: [host({ id: "hist-1", content: "High tide.", agentStatus: "error", updatedSeq: 5, lastFanoutSeq: 3 })],
  });
  const late = { kind: "text" as const, text: "tide.", lastFanoutSeq: 2 };
  expect(reduce(messages, { source: "live", host: { id: "a" }, deltas: [late] })).toBe(messages);
  expect(messages).toMatchObject([{ id: "a", content: "High tide." }]);
});

test("what was written here finds its place once the device says what another computer wrote before it", () => {
  const question = (id: string, turnId: string, more: Partial<Message> = {}) =>
    host({ id, role: "user", content: id, turnId, ...more });
  const ours = [question("ours", "t1", { clientMsgId: "ours" }), host({ id: "reply", turnId: "t1" })];
  // Their reply has come over the socket already.
  const shown = [...ours, question("hist-1", "t0"), host({ id: "hist-2", turnId: "t0" })];
  const told = [question("hist-3", "t1", { clientMsgId: "ours" }), host({ id: "hist-4", turnId: "t1" })];
  expect(ids(delta(shown, { messages: told }))).toBe("hist-1 hist-2 ours reply");
});

test("a jump keeps the running turn and unsent text, and drops the rest", () => {
  const messages = [
    host({ id: "old", turnId: "u" }),
    host({ id: "running", agentStatus: "streaming" }),
    { id: "m", role: "user", content: "later", createdAt: "", userStatus: "queued" } as const,
  ];
  const page = [host({ id: "hist-5", turnId: "v" }), host({ id: "hist-7", turnId: "w" })];
  const activeTurn = { turnId, startedAt: 5, awaitingInteraction: false };
  const jumped = reduce(messages, {
    source: "pagination",
    page: "around",
    messages: page,
    activeTurn,
    more: { newer: true },
  });
  expect(ids(jumped)).toBe("hist-5 hist-7 running m");
  expect(jumped[1]?.newerMissing).toBe(true);
});

const question = (id: string, fields: Partial<Message> = {}): Message => ({
  id,
  role: "user",
  content: id,
  createdAt: "",
  userStatus: "sent",
  ...fields,
});

test.each<[string, number[], number[], string]>([
  ["what stands before the page stays", [1, 2, 3, 4], [3, 4, 5], "1 2 3 4 5"],
  ["what the device no longer has goes", [1, 2, 3, 4], [2, 4], "1 2 4"],
  ["what came after a late page stays", [3, 4, 5], [2, 3, 4], "2 3 4 5"],
  ["a list that the page doesn't reach leaves, to be loaded again", [1, 2], [5, 6], "+5 6"],
])("the newest page: %s", (_, known, page, expected) => {
  const stored = (numbers: number[]) => numbers.map((n) => host({ id: `hist-${n}`, turnId: `t${n}`, updatedSeq: n }));
  const shown = tail(stored(known), stored(page)).map(
    ({ id, olderMissing }) => `${olderMissing ? "+" : ""}${id.slice(5)}`,
  );
  expect(shown.join(" ")).toBe(expected);
});

test("after a snapshot only the send in flight is on its way, and what the device has was sent", () => {
  const sending = ["lost", "arrived", "flying"].map((id) => question(id, { userStatus: "sending" }));
  const snapshot = [question("hist-3", { clientMsgId: "arrived", userStatus: "read" })];
  const states = tail(sending, snapshot, { sendingMessageIds: new Set(["flying"]) }).map(
    ({ id, userStatus }) => `${id} ${userStatus}`,
  );
  expect(states.toSorted()).toEqual(["arrived read", "flying sending", "lost failed"]);
});

test("output that the device stored only in part stays, and says so", () => {
  const rows = [
    said("i1", "a", { lastFanoutSeq: 10 }),
    said("i2", "b", { lastFanoutSeq: 20 }),
    said("i3", "c", { lastFanoutSeq: 25 }),
  ];
  const live = host({ content: "c", activities: rows, lastFanoutSeq: 25 });
  const stored = host({
    id: "hist-2",
    content: "b",
    lastFanoutSeq: 20,
    persistTruncatedAfterFanoutSeq: 20,
    activities: rows.slice(0, 2),
  });
  const [reply] = tail([live], [stored], { recentlyEndedTurnIds: new Set([turnId]) });
  expect(reply).toMatchObject({ content: "c", persistUnsaved: true });
  expect(reply?.activities?.map(({ persistUnsaved = false }) => persistUnsaved)).toEqual([false, false, true]);
});

test("details of a call come from who has seen more, its times from the other", () => {
  const call = (lastFanoutSeq: number, output: string, startedAt: number, activityId?: number): AppActivity => ({
    kind: "tool",
    id: "c",
    callId: "c",
    turnId,
    lastFanoutSeq,
    ...(activityId !== undefined && { activityId }),
    tool: { name: "look", status: "success", output, startedAt, finishedAt: startedAt + 1 },
  });
  const merged = (storedReach: number) =>
    tail(
      [host({ activities: [call(40, "live", 100)] })],
      [host({ id: "hist-1", activities: [call(storedReach, "stored", 200, 7)] })],
    )[0]?.activities?.[0];
  expect(merged(38)).toMatchObject({ activityId: 7, tool: { output: "live", startedAt: 200 } });
  expect(merged(41)).toMatchObject({ activityId: 7, tool: { output: "stored", startedAt: 100 } });
});

test("kept replies and summaries of scheduled tasks stand behind their turns", () => {
  const snapshot = [question("hist-1", { turnId }), host({ id: "hist-3", turnId: "u" })];
  const messages = [
    host({ id: "cron-2", turnId: "c2" }),
    host({ id: "hist-3", turnId: "u" }),
    host({ id: "kept" }),
    host({ id: "cron-1", turnId: "c1" }),
  ];
  const flushedCron = { ids: ["cron-1", "cron-2"], afterMsgId: "gone", afterTurnId: turnId };
  expect(ids(tail(messages, snapshot, { keptReclaimedTurnId: turnId, flushedCron }))).toBe(
    "hist-1 kept cron-1 cron-2 hist-3",
  );
});
