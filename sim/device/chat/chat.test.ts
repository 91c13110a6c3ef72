import { afterEach, expect, test } from "vitest";
import type { HistoryPage } from "#shared/chat-history.ts";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { framesOf, rowsOf } from "../scenario/scripted.ts";
import type { DeviceTraits, Scenario, Step } from "../scenario/steps.ts";
import { TestClient, type TestSocket } from "../test-client.ts";

const SESSION = "morvane:u1:main:s1";
const HISTORY = `/api/v1/chat/agents/main/sessions/${SESSION}/history`;

const tides: Step[] = [
  { think: "Look it up." },
  { say: "High tide is at 14:10 and low tide at 20:25. ", holdAfter: 3, hold: "mid" },
  { tool: "web_search", args: { q: "tides" }, result: "3 hits" },
  { say: "The next spring tide is on Sunday." },
];

let client: TestClient;
afterEach(() => client.close());

async function start(turns: Scenario["turns"] = [], device: DeviceTraits = {}): Promise<TestSocket> {
  const sessions = [{ agent: "main", id: SESSION }];
  client = await TestClient.start({ scenario: { name: "test", device, sessions, turns } });
  return client.open("chat", { session_id: SESSION });
}

const untimed = (frame: ChatEvent) => ({ ...frame, ts: 0 });
const untimedAll = (frames: ChatEvent[]) => frames.map(untimed);
const scripted = (steps: Step[], turnId = "turn-1") => {
  const ids = { sessionId: SESSION, agentId: "main", turnId, user: { text: "tides", clientMsgId: "m-1" } };
  const sent = framesOf(steps, ids);
  const on = (socket: string) => untimedAll(sent.filter((one) => one.socket === socket).map(({ frame }) => frame));
  return { chat: on("chat"), events: on("events"), rows: rowsOf(steps, ids) };
};
const send = { turn_id: "turn-1", content: "tides", client_msg_id: "m-1" };
const history = async (query = "") => (await client.ask("GET", HISTORY + query)).data as HistoryPage;

test("a whole turn: receipts, the turn on both sockets, and the same turn in the history", async () => {
  const steps = tides.filter((step) => !("hold" in step));
  const chat = await start([{ when: "tides", steps }]);
  const events = client.open("events");
  await events.until("turn.snapshot");
  await chat.send("chat.resume", { agent_id: "main", epoch: 0, session_id: SESSION });
  await chat.send("chat.send", send);
  await chat.until("turn.end");
  await events.until("conversation.title");

  const { chat: told, events: account, rows } = scripted(steps);
  const scope = { session_id: SESSION, agent_id: "main" };
  expect(untimedAll(chat.frames)).toEqual([
    {
      ts: 0,
      type: "capabilities",
      data: { contract_version: 4, features: ["multiple_quotes", "steer", "steer_lifecycle"] },
    },
    { ts: 0, type: "turn.resume.ack", data: { ready: true, in_flight: false, ...scope } },
    {
      ts: 0,
      type: "chat.send.ack",
      turn_id: "turn-1",
      data: {
        status: "accepted",
        accepted: true,
        duplicate: false,
        turn_id: "turn-1",
        session_id: SESSION,
        client_msg_id: "m-1",
        message_id: 1,
        seq: 1,
      },
    },
    ...told,
  ]);
  expect(untimedAll(events.frames)).toEqual([
    { ts: 0, type: "turn.snapshot", data: { active: [] } },
    ...account,
    { ts: 0, type: "conversation.title", data: { ...scope, title: "tides", source: "generated" } },
  ]);
  const page = await history();
  expect(page).toMatchObject({ has_more: false, has_more_newer: false, active_turn: null });
  const timeless = (row: object) =>
    JSON.parse(JSON.stringify(row, (key, value: unknown) => (key.endsWith("_at") ? 0 : value)));
  expect(page.messages.map(timeless)).toEqual(rows.map(timeless));
});

test("after a cut in mid-answer a resume brings every frame again, with its old number, and then the rest", async () => {
  const chat = await start([{ when: "tides", steps: tides }]);
  await chat.send("chat.send", send);
  await client.world.holds.held("mid");
  client.device.drop({ how: "cut", refuse: 1 });
  expect(await chat.ended).toBe(1006);
  expect(await client.open("chat", { session_id: SESSION }).ended).toBe(503);

  const page = await history();
  expect(page.active_turn).toMatchObject({ turn_id: "turn-1", awaiting_interaction: false });
  expect(page.messages.find(({ kind }) => kind === "text")?.status).toBe("streaming");

  const again = client.open("chat", { session_id: SESSION });
  await again.send("chat.resume", { agent_id: "main", epoch: 1, session_id: SESSION });
  const ack = await again.until("turn.resume.ack");
  const live_seq = page.active_turn?.live_seq;
  expect(ack.data).toMatchObject({ in_flight: true, latest_fanout_seq: live_seq, user_content: "tides" });
  client.world.holds.release("mid");
  await again.until("turn.end");
  expect(untimedAll(again.frames.slice(2))).toEqual(scripted(tides).chat);
});

test("a message that comes twice runs once; another one has to wait", async () => {
  const chat = await start([{ steps: [{ hold: "start" }, { say: "Done." }], repeat: true }]);
  await chat.send("chat.send", send);
  await client.world.holds.held("start");
  const other = client.open("chat", { session_id: SESSION });
  await other.send("chat.send", { ...send, turn_id: "turn-2" });
  await other.send("chat.send", { turn_id: "turn-3", content: "and?", client_msg_id: "m-2" });
  const refused = await other.until("error");
  client.world.holds.release("start");
  await other.until("turn.end");
  await other.send("chat.send", { ...send, turn_id: "turn-4" });
  const late = await other.until("chat.send.ack", ({ turn_id }) => turn_id === "turn-4");

  const first = await other.until("chat.send.ack");
  expect(first.data).toMatchObject({ status: "duplicate_in_flight", orig_turn_id: "turn-1", message_id: 1 });
  expect(refused).toMatchObject({ turn_id: "turn-3", data: { code: "turn_in_flight", active_turn_id: "turn-1" } });
  expect(late.data).toMatchObject({ status: "completed", duplicate: true, orig_turn_id: "turn-1", message_id: 1 });
  expect((await history()).messages.filter(({ role }) => role === "user")).toHaveLength(1);
});

test("an approval waits for its answer, steers join at the next step, and a cancel keeps the text so far", async () => {
  const on = { yes: [{ hold: "work" }, { say: "Moved." }, { hold: "end" }] satisfies Step[], else: [] };
  const chat = await start([{ steps: [{ approve: "Move 312 files?", on }] }]);
  await chat.send("chat.send", send);
  const { data: asked } = await chat.until("approval");
  const { active_turn } = await history();
  const answer = { turn_id: "turn-1", question_item_id: active_turn?.awaiting_question_item_id };
  await chat.send("chat.answer", { ...answer, text: "Yes", client_msg_id: "a-1" });
  await client.world.holds.held("work");
  await chat.send("chat.answer", { ...answer, text: "Yes!", client_msg_id: "a-2" });
  await chat.send("chat.steer", { turn_id: "turn-1", text: "only photos", client_msg_id: "s-1" });
  await chat.until("steer.admitted");
  client.world.holds.release("work");
  await client.world.holds.held("end");
  await chat.send("chat.cancel", { turn_id: "turn-1" });
  const end = await chat.until("turn.end");
  await chat.send("chat.steer", { turn_id: "turn-1", text: "too late", client_msg_id: "s-2" });
  const late = await chat.until("error");

  const outcomes = chat.frames.filter(({ type }) => type === "chat.send.ack").map(({ data }) => data.outcome);
  expect(outcomes).toEqual([undefined, "answered_approval", "unmatched_approval", "steer"]);
  expect(await chat.until("approval", ({ state }) => state === "resolved")).toMatchObject({
    data: { approval_id: asked.approval_id },
  });
  const order = chat.frames.map(({ type }) => type);
  expect(order.indexOf("steer.applied")).toBeLessThan(order.lastIndexOf("item.started"));
  expect(end.data).toMatchObject({ reason: "interrupt", final_text: "Moved." });
  expect(late.data.code).toBe("steer_unavailable");
  const { messages } = await history();
  expect(messages.filter(({ role }) => role === "user").map(({ content }) => content)).toEqual([
    "tides",
    "Yes",
    "Yes!",
  ]);
  expect(messages.find(({ role, kind }) => role === "assistant" && !kind)).toMatchObject({
    status: "aborted",
    content: "Moved.",
  });
});

test("a turn that is stopped in mid-sentence keeps every word that was heard", async () => {
  const chat = await start([{ steps: [{ say: "One two three four five", chunk: 4, holdAfter: 3, hold: "mid" }] }]);
  await chat.send("chat.send", send);
  await client.world.holds.held("mid");
  expect((await client.ask("POST", HISTORY.replace("history", "turns/turn-1/cancel"))).status).toBe(200);
  const { data } = await chat.until("turn.end");
  const heard = chat.frames.filter(({ type }) => type === "text.delta").map((frame) => frame.data.text);
  const { messages } = await history();
  expect(heard.join("")).toBe("One two thre");
  expect([data.final_text, ...messages.slice(1).map(({ content }) => content)]).toEqual(Array(3).fill("One two thre"));
});

test("what a client can't say is refused and stops nothing", async () => {
  const chat = await start();
  await chat.until("capabilities");
  const nonsense = [
    "{",
    "[]",
    "7",
    '{"type":7}',
    '{"type":"__proto__"}',
    '{"type":"chat.send","data":{"content":"x"}}',
  ];
  for (const text of nonsense) chat.socket.send(text);
  chat.socket.send(Buffer.from([0xff, 0x00]));
  await chat.send("ping", {});
  await chat.send("chat.send", { turn_id: "turn-1", content: "still there?" });
  const { data } = await chat.until("turn.end");
  expect(data.final_text).toBe("You said: still there?");
  expect(chat.frames.filter(({ type }) => type === "error").map((frame) => frame.data.code)).toEqual(
    Array.from({ length: nonsense.length + 2 }, () => "bad_request"),
  );
  expect(client.world.journal.unknown.map(({ frame }) => frame?.type)).toEqual(["__proto__", "ping"]);
});

test.each([
  ["a wrong token", { token: "x" }, 401, []],
  ["another contract version", { contract_version: "3" }, 4426, ["capabilities", "error"]],
])("a socket with %s is refused", async (_, query, code, frames) => {
  await start();
  const refused = client.open("chat", query);
  expect(await refused.ended).toBe(code);
  expect(refused.frames.map(({ type }) => type)).toEqual(frames);
});

test("older and stricter devices", async () => {
  const traits = { plainText: true, storesWhileRunning: false, strictHistory: true, notReady: 1, noAcks: true };
  const chat = await start(
    [{ steps: [{ think: "Hm." }, { say: "Old " }, { hold: "mid" }, { say: "friend" }] }],
    traits,
  );
  await chat.send("chat.send", send);
  await client.world.holds.held("mid");
  const running = await history();
  client.device.append(SESSION, { role: "user", content: "Meanwhile" });
  const meanwhile = (await history()).messages.at(-1);
  await chat.send("chat.resume", { agent_id: "main", epoch: 0 });
  expect((await chat.until("turn.resume.ack")).data).toMatchObject({ ready: false, retry_after_ms: 100 });
  client.world.holds.release("mid");
  const end = await chat.until("turn.end");
  expect(running.messages.map(({ role }) => role)).toEqual(["user"]);
  expect(running.history_generation).toBe(1);
  expect(end.data.final_text).toBe("Old friend");
  expect(chat.frames.some(({ type, data }) => type === "chat.send.ack" || data.item_id !== undefined)).toBe(false);
  // Who has asked for news since its question was stored gets the answer with the next ones.
  const reply = (await history()).messages.filter(({ role }) => role === "assistant");
  expect(reply[0]?.content).toBe("Old friend");
  expect(Math.min(...reply.map(({ updated_seq }) => updated_seq))).toBeGreaterThan(meanwhile?.updated_seq ?? Infinity);
});

test("a goal is told on both sockets from its start to its end", async () => {
  const chat = await start([{ steps: [{ hold: "work" }] }]);
  const events = client.open("events");
  await events.until("turn.snapshot");
  await chat.send("chat.send", { ...send, goal: { text: "Sort the photos" } });
  await client.world.holds.held("work");
  const control = (action: string) =>
    client.ask("POST", "/api/v1/agents/main/goal/control", { session_id: SESSION, action });
  expect((await control("pause")).data).toMatchObject({ state: "paused", goal_text: "Sort the photos" });
  await control("resume");
  client.world.holds.release("work");
  await events.until("goal.status", ({ state }) => state === "completed");
  await chat.until("goal.status", ({ state }) => state === "completed");
  for (const { frames } of [chat, events]) {
    const states = frames.filter(({ type }) => type === "goal.status").map(({ data }) => data.state);
    expect(states).toEqual(["running", "paused", "running", "completed"]);
  }
  expect((await control("clear")).data).toBeNull();
});

test("other clients of the account hear of a message, the sender doesn't", async () => {
  const chat = await start();
  const token = await client.exchange("app-2");
  const [own, other] = [client.open("events"), client.open("events", { token })];
  await Promise.all([own.until("turn.snapshot"), other.until("turn.snapshot")]);
  await chat.send("chat.send", send);
  await other.until("message.appended", ({ content }) => content === "tides");
  client.device.append(SESSION, { role: "assistant", content: "The weekly report is ready." });
  const heard = await own.until("message.appended");
  expect(heard.data).toMatchObject({ session_id: SESSION, role: "assistant", content: "The weekly report is ready." });
});

test("what is said to a device whose scenario has grown since its last run comes after all of it", async () => {
  const sessions = [{ agent: "main", id: "s", turns: [{ user: "Earlier", steps: [{ say: "Yes." }] }] }];
  const memory = { name: "Study", agents: [], sessions: [], removedSessions: [], counters: { row: 1, write: 1 } };
  client = await TestClient.start({ scenario: { name: "grown", sessions, turns: [] }, memory });
  client.device.append("s", { role: "user", content: "Now" });
  const { data } = await client.ask("GET", "/api/v1/chat/agents/main/sessions/s/history");
  expect((data as HistoryPage).messages.at(-1)?.content).toBe("Now");
});

test("what waited for an answer ends with the power", async () => {
  const chat = await start([{ when: "tides", steps: [{ say: "Let me see." }, { approve: "Shall I?", on: {} }] }]);
  await chat.send("chat.send", send);
  await chat.until("approval");
  client.device.power.cut();
  client.device.power.back();
  const again = client.open("chat", { session_id: SESSION });
  await again.send("chat.resume", { agent_id: "main", epoch: 0, session_id: SESSION });
  expect((await again.until("turn.resume.ack")).data).toMatchObject({ in_flight: false });
  const { active_turn, messages } = await history();
  expect(active_turn).toBeNull();
  expect(messages.filter(({ status }) => ["streaming", "running"].includes(status ?? ""))).toEqual([]);
  expect(messages.find(({ role, kind }) => role === "assistant" && !kind)).toMatchObject({
    status: "aborted",
    content: "Shall I?",
    turn_completed_at: expect.any(Number) as number,
  });
});
