import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as moment } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import type { DeviceTraits, Step } from "#sim/device/scenario/steps.ts";
import { A, B, messagesOf, openChat, replyIn } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import { shown, timeless } from "#test/timeline/shown.ts";
import { t } from "#src/i18n/chat.ts";
import type { ChatClient } from "#src/services/chat/chat-client.ts";
import { getEventsClient } from "#src/services/chat/events-client.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { useConnectionStore } from "../connection/index.ts";
import { startEventsConnection } from "./account-events/index.ts";
import { onTurnSnapshot, onTurnStart } from "./account-events/turns.ts";
import { deriveSessionLiveStatus } from "#src/utils/chat/converters/live-status.ts";
import { getDeliveryReceiptForSession } from "./delivery/receipts.ts";
import { getDraft } from "./drafts/index.ts";
import { chatFlows } from "./flows.ts";
import { startStreamLivenessSupervisor } from "./sockets/liveness.ts";
import { useChatStore } from "./store.ts";
import { retryStatusView } from "#src/utils/chat/timeline/views/retry.ts";
import { useTurnStateStore } from "./turn-state.ts";
import { turnPatch } from "./turns.ts";

const chat = () => useChatStore.getState();
const send = (text: string, options = {}) => chat().sendMessage(text, "main", [], options);
const said = (convId?: string) =>
  messagesOf(convId).map(({ role, content, userStatus }) => `${role}: ${content} ${userStatus ?? ""}`.trim());
const isIdle = (convId = A) => !chat().turnIdBySession.has(convId) && !chat().messageQueue[convId];
/** The device answers in real time, however fast the page's clock goes. */
async function idleWithin(seconds: number): Promise<void> {
  for (let second = 0; second < seconds && !isIdle(); second++) {
    await vi.advanceTimersByTimeAsync(1000);
    await moment(5);
  }
}

const slow: Step[] = [{ think: "Hm." }, { hold: "mid" }, { say: "High tide at 14:10." }];
type Around = { hearsOfAccount?: boolean; device?: DeviceTraits };
const page = async (steps: Step[] = slow, { hearsOfAccount = true, device = {} }: Around = {}) => {
  const home = await openChat({ turns: [{ when: "tides", steps }], device });
  if (hearsOfAccount) {
    onTestFinished(startEventsConnection());
    await until(() => getEventsClient().isConnected());
  }
  const texts = (type: string) => home.sent(type === "chat.send" ? "content" : "text", type);
  /** The first turn has come to where it waits. */
  const begin = async () => {
    await send("tides");
    await home.world.holds.held("mid");
    await until(() => chat().currentTurnId === messagesOf()[0]?.turnId && replyIn());
  };
  return { ...home, texts, begin };
};

/** Until its services are "up", nothing gets to the device, which is there all the same. */
async function restart(device: SimulatedDevice): Promise<void> {
  device.services = "starting";
  device.drop({ how: "cut" });
  await until(() => !chatFlows.getChatClient().isConnected());
}

beforeEach(() => void vi.spyOn(console, "warn").mockReturnValue());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const BOTH = [
  ["", true],
  [" without the account's events", false],
] as const;

test.each(BOTH)("quick messages leave one after the other%s, in the user's order", async (_, hearsOfAccount) => {
  const { texts, begin, world, client } = await page(slow, { hearsOfAccount });
  await begin();
  // Whoever shows the chat from outside asks there.
  const runsInAccount = () => useTurnStateStore.getState().turnStateBySession.has(A);
  await until(runsInAccount);
  for (const text of ["two", "three", "four", "five"]) await send(text);
  const [, two, three, four] = messagesOf()
    .filter(({ role }) => role === "user")
    .map(({ id }) => id);
  chat().moveQueuedMessage(A, four ?? "", two ?? "");
  chat().cancelQueuedMessage(A, three ?? "", { edit: true });
  expect([texts("chat.send"), getDraft(A)]).toEqual([["tides"], "three"]);
  world.holds.release("mid");
  await until(() => isIdle() && !runsInAccount());
  // A message that met a running turn would have been refused, and sent once more.
  expect(texts("chat.send")).toEqual(["tides", "four", "two", "five"]);
  const { messages } = await client.getChatSessionHistory("main", A);
  expect(messages.filter(({ role }) => role === "user").map(({ content }) => content)).toEqual(texts("chat.send"));
});

test.each<[string, ChatEvent["type"], object]>([
  ["an error", "error", { code: "provider_auth" }],
  ["its acknowledgement", "chat.send.ack", { status: "rejected", code: "provider_auth" }],
])("a message that the device refuses with %s says why, each time, and the next one leaves", async (_, type, data) => {
  const told = vi.fn();
  onTestFinished(showNoticesWith({ info: told, warning: told, error: told }));
  const { device } = await page();
  device.drop({ how: "half-open" });
  await send("tides");
  await send("two");
  const refuse = () => {
    const turnId = chat().currentTurnId ?? "";
    const event = { type, turn_id: turnId, data: { ...data, session_id: A } };
    chatFlows.applyChatEvent(event, { sessionId: A, by: "server" });
    return turnId;
  };
  const isOnItsWay = (text: string) =>
    said()[1] === `user: ${text} sending` && chat().currentTurnId?.startsWith("turn-") === true;
  const turnId = refuse();
  await until(() => isOnItsWay("two"));
  expect([said()[0], told.mock.calls[0]?.[0]]).toEqual(["user: tides failed", t("chat:providerError.provider_auth")]);
  expect(chat().feedbackPhaseByTurn.has(turnId)).toBe(false);

  // Tried again, it has the id that the device has refused before.
  refuse();
  void chat().retryMessage(messagesOf()[0]?.id ?? "", "main");
  await until(() => isOnItsWay("tides"));
  refuse();
  expect([said(), told.mock.calls.length]).toEqual([["user: two failed", "user: tides failed"], 3]);
});

test("an error of a turn that never was leaves no reply behind", async () => {
  const { world } = await page([{ fail: { code: "provider_auth" } }], { hearsOfAccount: false });
  await send("tides");
  await until(() => isIdle() && replyIn()?.agentStatus === "error");
  const before = said();
  const asked = () => world.journal.entries.filter(({ path }) => path.endsWith("/history")).length;
  const times = asked();
  const event: ChatEvent = { type: "error", turn_id: "turn-lost", data: { code: "provider_auth", session_id: A } };
  chatFlows.applyChatEvent(event, { sessionId: A, by: "server" });
  await until(() => asked() > times);
  expect(said()).toEqual(before);
});

test.each(BOTH)("messages leave while another conversation is on screen%s", async (_, hearsOfAccount) => {
  const { texts, begin, world } = await page(slow, { hearsOfAccount });
  await begin();
  for (const text of ["two", "three"]) await send(text);
  chat().setActiveConversation(B);
  await until(() => chatFlows.getChatConnectionBinding().sessionId === B && chatFlows.getChatClient().isConnected());
  const opened = () => world.journal.entries.filter(({ path, status }) => path === "/ws/chat" && status === 101).length;
  // One for each conversation that was shown, and one for all that goes on in the first.
  await until(() => opened() === 3);
  const closed = vi.fn();
  onTestFinished(chatFlows.getChatClient().onClose(closed));
  world.holds.release("mid");
  await until(() => isIdle() && replyIn()?.content === "You said: three");
  expect([texts("chat.send"), chatFlows.getChatConnectionBinding().sessionId]).toEqual([["tides", "two", "three"], B]);
  expect([opened(), closed.mock.calls.length]).toEqual([3, 0]);
});

test.each<[string, boolean, Step[], string | undefined]>([
  ["is over", false, [], undefined],
  ["is over, on a device that tells a text once", true, [], undefined],
  ["has failed", true, [{ fail: { code: "provider_timeout" } }], "error"],
])("of a turn that %s while another chat is shown, the history alone stays", async (_, omit, end, tone) => {
  const { begin, world } = await page([{ say: "High tide at 14:10.", omit, hold: "mid" }, ...end]);
  await begin();
  await until(() => Object.values(chat().streamingByMsgId).join() === "High t");
  chat().setActiveConversation(B);
  await until(() => chatFlows.getChatConnectionBinding().sessionId === B && chatFlows.getChatClient().isConnected());
  world.holds.release("mid");
  await until(() => isIdle() && !deriveSessionLiveStatus(messagesOf(), undefined).working);
  expect([chat().streamingByMsgId, deriveSessionLiveStatus(messagesOf(), undefined).statusTone]).toEqual([{}, tone]);
  const left = timeless(shown(messagesOf()));
  useChatStore.setState({ messagesByConv: {}, historyDeltaCursorByConv: {} });
  await chat().loadChatSessionHistory("main", A);
  expect(left).toEqual(timeless(shown(messagesOf())));
});

test("an answer that broke off with the power of its device is over when that is back, and what waits leaves", async () => {
  const { begin, device, texts } = await page([{ say: "High tide" }, ...slow]);
  await begin();
  await send("two");
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.power.cut();
  await until(() => !chatFlows.getChatClient().isConnected());
  await vi.advanceTimersByTimeAsync(5000);
  device.power.back();
  await idleWithin(60);
  expect([isIdle(), texts("chat.send")]).toEqual([true, ["tides", "two"]]);
  expect(messagesOf()[1]).toMatchObject({ content: "High tide", aborted: true });
});

test("a turn that the device still lists after it has lost its power doesn't hold what waits", async () => {
  const { begin, device, texts } = await page(slow, { device: { listsLostTurns: true } });
  await begin();
  await send("two");
  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(startStreamLivenessSupervisor());
  // Its sockets say each half minute that they live.
  for (const client of [chatFlows.getChatClient(), getEventsClient()])
    vi.spyOn(client, "getLastFrameAt").mockImplementation(() => Date.now());
  // Such a silence is a long piece of work, as far as anybody knows.
  await vi.advanceTimersByTimeAsync(90_000);
  expect([isIdle(), texts("chat.send")]).toEqual([false, ["tides"]]);
  device.power.cut();
  await until(() => !chatFlows.getChatClient().isConnected());
  await vi.advanceTimersByTimeAsync(5000);
  device.power.back();
  await idleWithin(900);
  expect([isIdle(), texts("chat.send")]).toEqual([true, ["tides", "two"]]);
});

test("a clock that is set forward doesn't make the device younger than an answer", async () => {
  const { begin } = await page();
  await begin();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  vi.setSystemTime(Date.now() + 48 * 3_600_000);
  const { client } = useConnectionStore.getState().result ?? expect.fail();
  const asked = vi.spyOn(client, "getSystemOverview").mockResolvedValue({ uptime_seconds: 3600 });
  onTestFinished(startStreamLivenessSupervisor());
  for (const client of [chatFlows.getChatClient(), getEventsClient()])
    vi.spyOn(client, "getLastFrameAt").mockImplementation(() => Date.now());
  await vi.advanceTimersByTimeAsync(90_000);
  expect(asked).toHaveBeenCalled();
  expect(isIdle()).toBe(false);
});

test("a turn out of sight that began right after the device had listed those that run goes on to its end", async () => {
  const { texts, begin, world } = await page(slow, { hearsOfAccount: false });
  await begin();
  await send("two");
  chat().setActiveConversation(B);
  await until(() => chatFlows.getChatConnectionBinding().sessionId === B);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTurnSnapshot({ type: "turn.snapshot", ts: 1, data: { active: [] } });
  const { turnId = "" } = replyIn() ?? {};
  onTurnStart({ type: "turn.start", turn_id: turnId, ts: 2, data: { session_id: A, agent_id: "main" } });
  vi.advanceTimersByTime(3000);
  expect(chat().turnIdBySession.get(A)).toBe(turnId);
  vi.useRealTimers();
  world.holds.release("mid");
  await until(() => isIdle());
  expect(texts("chat.send")).toEqual(["tides", "two"]);
});

const failure: Step = { fail: { code: "provider_timeout" } };
test.each<[string, Step[], isNumbered: boolean]>([
  ["is over", [], true],
  ["has failed", [failure], true],
  ["has failed on a device that doesn't number its frames", [failure], false],
])("what never arrived of an answer is there once the turn %s", async (_, end, isNumbered) => {
  const { begin, world } = await page([{ say: "Look: " }, ...slow, ...end], { hearsOfAccount: false });
  await begin();
  const { applyChatEvent } = chatFlows;
  vi.spyOn(chatFlows, "applyChatEvent").mockImplementation((event, origin) => {
    const { fanout_seq, ...others } = event;
    const told = isNumbered || fanout_seq === undefined ? event : others;
    if (!/^(item|text)/.test(event.type)) applyChatEvent(told, origin);
  });
  world.holds.release("mid");
  const texts = () => replyIn()?.activities?.flatMap((row) => (row.kind === "text" ? row.text : []));
  await until(() => texts()?.join("") === "Look: High tide at 14:10.");
  expect(isIdle()).toBe(true);
});

test("an answer that broke off with its device doesn't look whole", async () => {
  const { begin, client, answer } = await page([{ say: "High tide" }, ...slow], { hearsOfAccount: false });
  await begin();
  // What it had stored until then is all that it knows of the turn when it is back.
  const stored = await client.getChatSessionHistory("main", A);
  answer(`GET /api/v1/chat/agents/main/sessions/${encodeURIComponent(A)}/history`, { ...stored, active_turn: null });
  const data = { ready: true, in_flight: false, session_id: A, agent_id: "main" };
  chatFlows.applyChatEvent({ type: "turn.resume.ack", data }, { sessionId: A, by: "server" });
  await until(() => isIdle());
  expect(replyIn()).toMatchObject({ content: "High tide", agentStatus: "done", aborted: true });
});

test("the first words of an answer stay, also when a device doesn't say which step they belong to", async () => {
  const steps: Step[] = [{ say: "Look it up." }, { tool: "web_search" }, { say: "High tide at 14:10." }];
  await page(steps, { hearsOfAccount: false });
  const { applyChatEvent } = chatFlows;
  vi.spyOn(chatFlows, "applyChatEvent").mockImplementation(({ type, turn_id, data }, origin) => {
    const { item_id: _item, index: _index, ...told } = data;
    if (!type.startsWith("item.")) applyChatEvent({ type, ...(turn_id && { turn_id }), data: told }, origin);
  });
  await send("tides");
  const texts = () => replyIn()?.activities?.flatMap((row) => (row.kind === "text" ? row.text : []));
  await until(() => texts()?.join(" ") === "Look it up. High tide at 14:10.");
});

test("an answer that came with a gap is whole in the end, also when the device doesn't number its frames", async () => {
  await page([{ say: "High tide at 14:10, low tide at 20:25." }], { hearsOfAccount: false });
  const { applyChatEvent } = chatFlows;
  let words = 0;
  vi.spyOn(chatFlows, "applyChatEvent").mockImplementation(({ type, turn_id, data }, origin) => {
    const isLost = type === "item.completed" || (type === "text.delta" && ++words === 2);
    if (!isLost) applyChatEvent({ type, ...(turn_id && { turn_id }), data }, origin);
  });
  await send("tides");
  const texts = () => replyIn()?.activities?.flatMap((row) => (row.kind === "text" ? row.text : []));
  await until(() => texts()?.join() === "High tide at 14:10, low tide at 20:25.");
  expect(messagesOf()).toHaveLength(2);
});

test("nothing is asked for again when the end of a turn tells its last texts, with other spaces between them", async () => {
  await page([{ say: "Look." }, { tool: "look" }, { say: "High tide. " }, { think: "Hm." }, { say: "Low tide." }]);
  const { applyChatEvent } = chatFlows;
  const asks = vi.spyOn(chatFlows, "loadIncrementalHistory");
  vi.spyOn(chatFlows, "applyChatEvent").mockImplementation((event, origin) => {
    const isEnd = event.type === "turn.end";
    const data = isEnd ? { ...event.data, final_text: "High tide.\n\nLow tide." } : event.data;
    applyChatEvent({ ...event, data }, origin);
  });
  await send("tides");
  await until(() => isIdle() && replyIn()?.agentStatus === "done");
  expect(asks).not.toHaveBeenCalled();
});

test("a step that was lost with the connection is there in the end, also when the device numbers nothing", async () => {
  const { begin, world } = await page([{ say: "Wait." }, { tool: "look" }, { hold: "mid" }, { say: "At 14:10." }], {
    hearsOfAccount: false,
  });
  const { applyChatEvent } = chatFlows;
  vi.spyOn(chatFlows, "applyChatEvent").mockImplementation(({ type, turn_id, data }, origin) => {
    if (!type.startsWith("tool.")) applyChatEvent({ type, ...(turn_id && { turn_id }), data }, origin);
  });
  await begin();
  const data = { ready: true, in_flight: true, turn_id: chat().currentTurnId };
  chatFlows.applyChatEvent({ type: "turn.resume.ack", data }, { sessionId: A, by: "server" });
  world.holds.release("mid");
  await until(() => isIdle() && replyIn()?.activities?.some(({ kind }) => kind === "tool"));
});

test("an answer comes to its end also where the device numbers only its words and calls", async () => {
  const steps: Step[] = [{ say: "Low tide." }, { reset: true }, { tool: "look" }, { say: "High tide at 14:10." }];
  await page(steps, { hearsOfAccount: false });
  const { applyChatEvent } = chatFlows;
  let seq = 0;
  vi.spyOn(chatFlows, "applyChatEvent").mockImplementation(({ type, turn_id, data }, origin) => {
    if (["text.delta", "reasoning.delta", "tool.start"].includes(type)) seq++;
    applyChatEvent({ type, ...(turn_id && { turn_id }), seq, data }, origin);
  });
  await send("tides");
  await until(() => isIdle() && replyIn()?.agentStatus === "done");
  const calls = replyIn()?.activities?.flatMap((row) => (row.kind === "tool" ? row.tool.status : []));
  expect([replyIn()?.content, calls]).toEqual(["High tide at 14:10.", ["success"]]);
});

test.each<[string, (row: ChatEvent["data"]) => object]>([
  ["that there is one", ({ id, turn_id }) => ({ msg_id: id, turn_id })],
  ["that there is one, of no turn", ({ id }) => ({ msg_id: id })],
  ["its words, and not by which number it is stored", ({ role, content }) => ({ role, content })],
])("the report of a scheduled task shows once, also where the device only tells %s", async (_, told) => {
  const { client, device } = await page(slow, { hearsOfAccount: false });
  await send("hello");
  await until(() => isIdle() && replyIn()?.content);
  await chatFlows.loadIncrementalHistory(A);
  device.append(A, { role: "assistant", content: "Rain." });
  const { messages } = await client.getChatSessionHistory("main", A);
  const data = { session_id: A, agent_id: "main", kind: "cron", ...told(messages.at(-1) ?? {}) };
  chatFlows.applyChatEvent({ type: "message.appended", data }, { sessionId: A, by: "server" });
  await until(() => messagesOf().length === 3);
  await chat().loadChatSessionHistory("main", A, { forceTail: true });
  expect(messagesOf().map(({ content }) => content)).toEqual(["hello", "You said: hello", "Rain."]);
});

test("what another client writes into a chat that was begun here stands behind what was said there", async () => {
  const { device, client } = await page([{ say: "At 14:10." }]);
  await send("tides");
  await until(() => isIdle() && replyIn()?.content);
  device.append(A, { role: "user", content: "from the phone" });
  await until(() => messagesOf().length === 3);
  // Some devices tell of each stored answer, and not all say of which turn.
  const { messages } = await client.getChatSessionHistory("main", A);
  const { id: msg_id, content } = messages.find(({ role, kind }) => role === "assistant" && !kind) ?? {};
  const data = { session_id: A, agent_id: "main", msg_id, role: "assistant", kind: "message", content };
  chatFlows.applyChatEvent({ type: "message.appended", data }, { sessionId: A, by: "server" });
  device.append(A, { role: "user", content: "and the wind?" });
  await until(() => messagesOf().some((message) => message.content === "and the wind?"));
  await chatFlows.loadIncrementalHistory(A);
  const texts = ["tides", "At 14:10.", "from the phone", "and the wind?"];
  expect(messagesOf().map((message) => message.content)).toEqual(texts);
});

test("what another client writes while an answer runs stands behind that answer", async () => {
  const { device, world } = await page();
  await send("hello");
  await until(() => isIdle() && replyIn()?.content);
  await chatFlows.loadIncrementalHistory(A);
  await send("tides");
  await world.holds.held("mid");
  await until(() => messagesOf().length === 4);
  device.append(A, { role: "user", content: "from the phone" });
  await until(() => messagesOf().length === 5);
  const texts = messagesOf().flatMap(({ role, content }) => (role === "user" ? content : []));
  expect(texts).toEqual(["hello", "tides", "from the phone"]);
  world.holds.release("mid");
  await until(() => isIdle());
});

test("only other words for an answer that is there make the page ask for it again", async () => {
  const { world } = await page([{ say: "High tide at 14:10." }], { hearsOfAccount: false });
  await send("tides");
  await until(() => isIdle() && replyIn()?.content);
  const { turnId, content } = replyIn() ?? {};
  const asked = () => world.journal.entries.filter(({ path }) => path.endsWith("/history")).length;
  const tell = (words: unknown) => {
    const data = { session_id: A, agent_id: "main", msg_id: 99, role: "assistant", kind: "message", content: words };
    const event = { type: "message.appended", turn_id: turnId ?? "", data } as const;
    chatFlows.applyChatEvent(event, { sessionId: A, by: "server" });
  };
  const before = asked();
  tell(content);
  tell("Low tide at 14:10.");
  await until(() => asked() > before);
  await chatFlows.loadIncrementalHistory(A);
  expect([asked() - before, messagesOf().length]).toEqual([2, 2]);
});

test.each(["approval", "clarify"] as const)(
  "what an answer refers to is looked up when nothing was said before the question: %s",
  async (type) => {
    const { begin, device, world } = await page([{ tool: "delete_file" }, { hold: "mid" }], { hearsOfAccount: false });
    await begin();
    const { turnId = "" } = replyIn() ?? {};
    const active_turn = { turn_id: turnId, awaiting_question_item_id: "i1" };
    const json = { code: 200, data: { session_id: A, messages: [], activities: [], active_turn } };
    const path = `/api/v1/chat/agents/main/sessions/${encodeURIComponent(A)}/history`;
    // The page may look there for another reason as well, and only its last look counts.
    for (let look = 0; look < 3; look++) device.fail(`GET ${path}`, { status: 200, json });
    const event = { type, turn_id: turnId, data: { [`${type}_id`]: "q", state: "pending" } };
    chatFlows.applyChatEvent(event, { sessionId: A, by: "server" });
    await until(() => replyIn()?.awaitingQuestionItemId === "i1");
    world.holds.release("mid");
  },
);

test("a waiting message goes into the running turn, once; one that comes too late goes out next", async () => {
  const { texts, begin, world } = await page([{ think: "Hm." }, { hold: "mid" }, { think: "I see." }, { hold: "end" }]);
  await begin();
  for (const text of ["at the lake", "and the wind?"]) await send(text);
  const [taken, late] = messagesOf().filter(({ userStatus }) => userStatus === "queued");
  chat().steerQueuedMessage(A, taken?.id ?? "");
  chat().steerQueuedMessage(A, taken?.id ?? "");
  await until(() => messagesOf().find(({ id }) => id === taken?.id)?.steerAckedAt);
  world.holds.release("mid");
  await world.holds.held("end");
  chat().steerQueuedMessage(A, late?.id ?? "");
  await until(() => messagesOf().find(({ id }) => id === late?.id)?.steerAckedAt);
  await send("at last");
  // Straight from the composer.
  await send("how deep?", { intent: { kind: "steer", turnId: chat().currentTurnId } });
  await until(() => messagesOf().find(({ content }) => content === "how deep?")?.steerAckedAt);
  world.holds.release("end");
  await until(() => isIdle());
  expect([texts("chat.steer"), texts("chat.send")]).toEqual([
    ["at the lake", "and the wind?", "how deep?"],
    ["tides", "and the wind?", "how deep?", "at last"],
  ]);
});

test("a remark for a turn that ended unheard goes out as the next message", async () => {
  const { texts } = await page();
  useChatStore.setState((state) => turnPatch(state, A, "turn-over"));
  await send("late");
  chat().steerQueuedMessage(A, messagesOf()[0]?.id ?? "");
  expect(said()).toEqual(["user: late sending"]);
  await until(() => messagesOf()[0]?.userStatus === "queued");
  chatFlows.releaseCurrentTurnAndDrain(A, "turn-over");
  await until(() => isIdle());
  expect([texts("chat.steer"), texts("chat.send")]).toEqual([["late"], ["late"]]);
});

test("a remark that nobody proves goes out as the next message", async () => {
  const { texts, begin, world, device } = await page();
  await begin();
  await send("lost");
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.drop({ how: "half-open" });
  chat().steerQueuedMessage(A, messagesOf().find(({ userStatus }) => userStatus === "queued")?.id ?? "");
  await until(() => getDeliveryReceiptForSession(A));
  await vi.advanceTimersByTimeAsync(15_000);
  await until(() => chatFlows.getChatClient().getLastInboundFrameAt() > 0);
  await vi.advanceTimersByTimeAsync(15_000);
  world.holds.release("mid");
  await until(() => isIdle());
  expect([texts("chat.steer"), texts("chat.send")]).toEqual([[], ["tides", "lost"]]);
});

test("an answer goes to the question that the turn waits for", async () => {
  const { texts } = await page([{ ask: "Where?", on: { sylt: [{ say: "At 14:10." }], else: [{ say: "Hm." }] } }]);
  await send("tides");
  await until(() => replyIn()?.awaitingClarify);
  const { turnId = "", awaitingQuestionItemId: questionItemId = "" } = replyIn() ?? {};
  const intent = { kind: "answer", turnId, questionItemId };
  const warning = vi.fn<(text: string) => void>();
  onTestFinished(showNoticesWith({ info: () => {}, warning, error: () => {} }));
  const long = "Sylt ".repeat(10_000);
  await send(long, { intent });
  await until(() => warning.mock.calls.length);
  expect([warning.mock.calls[0]?.[0], getDraft(A)]).toEqual([t("chat:composer.answerTooLong"), long]);
  await send("Sylt", { intent });
  await until(() => isIdle());
  expect(said()).toEqual(["user: tides read", "agent: At 14:10.", "user: Sylt sent"]);
  expect([texts("chat.answer"), texts("chat.send")]).toEqual([["Sylt"], ["tides"]]);
});

test.each(["cut", "half-open"] as const)(
  "an answer that was lost with its connection (%s) comes all the same",
  async (how) => {
    const { device, texts } = await page([
      { ask: "Where?", on: { sylt: [{ say: "At 14:10." }], else: [{ say: "Hm." }] } },
    ]);
    await send("tides");
    await until(() => replyIn()?.awaitingClarify);
    const { turnId = "", awaitingQuestionItemId: questionItemId = "" } = replyIn() ?? {};
    vi.useFakeTimers({ shouldAdvanceTime: true });
    device.drop({ how, socket: "chat" });
    await send("Sylt", { intent: { kind: "answer", turnId, questionItemId } });
    await vi.advanceTimersByTimeAsync(14_900);
    await vi.advanceTimersByTimeAsync(200);
    await until(() => isIdle());
    expect(said()).toEqual(["user: tides read", "agent: At 14:10.", "user: Sylt sent"]);
    expect(texts("chat.answer")).toEqual(["Sylt"]);
  },
);

test("an answer that didn't arrive while its turn ran is answered when it is sent again", async () => {
  const { texts } = await page([{ ask: "Where?", on: { else: [] } }]);
  await send("tides");
  await until(() => replyIn()?.awaitingClarify);
  const { turnId = "", awaitingQuestionItemId: questionItemId = "" } = replyIn() ?? {};
  await chat().cancelCurrentTurn(A);
  await until(() => isIdle());
  const outboundIntent = { kind: "answer", turnId, questionItemId } as const;
  const failed = {
    id: "m1",
    role: "user",
    content: "Sylt",
    createdAt: "",
    userStatus: "failed",
    outboundIntent,
  } as const;
  useChatStore.setState({ messagesByConv: { [A]: [...messagesOf(), failed] } });
  await chat().retryMessage("m1", "main");
  await until(() => isIdle() && replyIn()?.content === "You said: Sylt");
  expect([texts("chat.send"), texts("chat.answer")]).toEqual([["tides", "Sylt"], []]);
});

test.each([
  ["before the turn's end", [{ drop: "cut", refuse: 1 }]],
  ["after it", []],
] satisfies [string, Step[]][])(
  "a conversation goes on although an answer's proof was lost %s",
  async (_when, lost) => {
    const { texts } = await page([{ ask: "Where?", on: { sylt: [...lost, { say: "At 14:10." }], else: [] } }], {
      hearsOfAccount: false,
    });
    await send("tides");
    await until(() => replyIn()?.awaitingClarify);
    const { turnId = "", awaitingQuestionItemId: questionItemId = "" } = replyIn() ?? {};
    vi.useFakeTimers({ shouldAdvanceTime: true });
    vi.spyOn(chatFlows, "adoptInboundReplyBubble").mockReturnValueOnce();
    await send("Sylt", { intent: { kind: "answer", turnId, questionItemId } });
    await send("thanks");
    await vi.advanceTimersByTimeAsync(10_000);
    await until(() => isIdle() && replyIn()?.content === "You said: thanks");
    await vi.advanceTimersByTimeAsync(15_000);
    await until(() => !getDeliveryReceiptForSession(A));
    const answer = messagesOf().find(({ content }) => content === "Sylt");
    expect([answer?.userStatus, answer?.turnId, texts("chat.answer")]).toEqual(["read", turnId, ["Sylt"]]);
  },
);

test.each([
  ["that is shown", A],
  ["of another conversation", B],
])("Stop ends the turn %s once, and what waits goes on", async (_where, shown) => {
  const { texts, frames, begin } = await page();
  await begin();
  await send("two");
  chat().setActiveConversation(shown);
  await until(
    () => chatFlows.getChatConnectionBinding().sessionId === shown && chatFlows.getChatClient().isConnected(),
  );
  await chat().cancelCurrentTurn(A);
  await until(() => isIdle());
  expect([texts("chat.send"), frames("chat.cancel").length]).toEqual([["tides", "two"], 1]);
  const stopped = messagesOf().find(({ role, turnId }) => role === "agent" && turnId === messagesOf()[0]?.turnId);
  expect(stopped?.agentStatus).toBe("done");
});

test("Stop reaches the device although the socket is dead without a sign of it", async () => {
  const { device, world, begin } = await page();
  await begin();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.drop({ how: "half-open", socket: "chat" });
  await chat().cancelCurrentTurn(A);
  await vi.advanceTimersByTimeAsync(2000);
  await until(() => world.journal.entries.some(({ path, executed }) => path.endsWith("/cancel") && executed));
  await until(() => isIdle());
});

test("a message that was stopped and never arrived has no reply", async () => {
  const { device, texts } = await page();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.drop({ how: "half-open", socket: "chat" });
  await send("tides");
  await chat().cancelCurrentTurn(A);
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => isIdle());
  await vi.advanceTimersByTimeAsync(6000);
  await until(() => messagesOf()[0]?.userStatus === "failed");
  expect([said(), texts("chat.send")]).toEqual([["user: tides failed"], []]);
});

test("Stop without any way to the device is told to it as soon as there is one", async () => {
  const { device, frames, begin } = await page();
  await begin();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.lan = false;
  await device.settled();
  await chat().cancelCurrentTurn(A);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([isIdle(), frames("chat.cancel"), replyIn()?.turnFinishedAtSource]).toEqual([true, [], "estimated"]);
  device.lan = true;
  await device.settled();
  await vi.advanceTimersByTimeAsync(30_000);
  await until(() => frames("chat.cancel").length === 1);
  await send("two");
  await until(() => said().includes("agent: You said: two"));
});

test("a waiting message that finds no way to the device leaves once there is one again", async () => {
  const { texts, begin, device, world } = await page();
  await begin();
  await send("two");
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await restart(device);
  world.holds.release("mid");
  // The account's socket says that the turn is over.
  chatFlows.releaseCurrentTurnAndDrain(A, messagesOf()[0]?.turnId ?? "");
  expect(chat().messageQueue[A]).toBeUndefined();
  await vi.advanceTimersByTimeAsync(25_000);
  await until(() => chat().messageQueue[A]);
  device.services = "up";
  await vi.advanceTimersByTimeAsync(30_000);
  await until(() => isIdle());
  expect(texts("chat.send")).toEqual(["tides", "two"]);
});

test("what is sent while the device is away for long waits in sight, and leaves when it is back", async () => {
  const { texts, device } = await page();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await restart(device);
  const sent = send("one");
  useConnectionStore.setState({ phase: "failed" });
  await vi.advanceTimersByTimeAsync(30_000);
  await sent;
  expect(said()).toEqual(["user: one queued"]);
  device.services = "up";
  await vi.advanceTimersByTimeAsync(30_000);
  expect(texts("chat.send")).toEqual([]);
  useConnectionStore.setState({ phase: "connected" });
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => isIdle() && texts("chat.send").length > 0);
  expect([said(), texts("chat.send")]).toEqual([["user: one read", "agent: You said: one"], ["one"]]);
});

test("what is written without a way to the device leaves in its order once there is one again", async () => {
  const { texts, device } = await page();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await restart(device);
  const sent = ["one", "two"].map((text) => send(text));
  await vi.advanceTimersByTimeAsync(30_000);
  await Promise.all(sent);
  expect(said()).toEqual(["user: one queued", "user: two queued"]);
  device.services = "up";
  await vi.advanceTimersByTimeAsync(30_000);
  await until(() => isIdle() && texts("chat.send").length > 1);
  expect(texts("chat.send")).toEqual(["one", "two"]);
});

test("what is sent while the device's services start anew leaves with them, an answer as well as a message", async () => {
  const { texts, device } = await page([{ ask: "Where?", on: { sylt: [{ say: "At 14:10." }], else: [] } }]);
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await restart(device);
  const stopped = send("never mind");
  await until(() => chat().feedbackPhaseByTurn.size);
  await chat().cancelCurrentTurn(A);
  expect([said(), getDraft(A), chat().feedbackPhaseByTurn.size]).toEqual([[], "never mind", 0]);
  const sent = send("tides");
  await vi.advanceTimersByTimeAsync(8000);
  expect(said()).toEqual(["user: tides sending"]);
  device.services = "up";
  await until(() => replyIn()?.awaitingClarify);
  await Promise.all([stopped, sent]);
  const { turnId = "", awaitingQuestionItemId: questionItemId = "" } = replyIn() ?? {};
  await restart(device);
  await send("Sylt", { intent: { kind: "answer", turnId, questionItemId } });
  await vi.advanceTimersByTimeAsync(8000);
  device.services = "up";
  await until(() => isIdle());
  expect(said()).toEqual(["user: tides read", "agent: At 14:10.", "user: Sylt sent"]);
  expect(texts("chat.send")).toEqual(["tides"]);
});

test("pictures go along although the device was away when their message was sent; for one too many its sender is told", async () => {
  const { device, files, sent } = await page();
  writeFileSync(join(files, "coast.svg"), "<svg/>");
  const pictures = Array.from({ length: 6 }, () => ({ type: "image", name: "coast.svg", path: "/coast.svg", size: 6 }));
  const warning = vi.fn<(text: string) => void>();
  onTestFinished(showNoticesWith({ info: warning, warning, error: warning }));
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await restart(device);
  const leaving = chat().sendMessage("Where is it?", "main", pictures);
  await until(() => [...chat().feedbackPhaseByTurn.values()].some(({ phase }) => phase === "recovering"));
  device.services = "up";
  await leaving;
  await until(() => sent("media").length > 0);
  expect([sent("media"), warning.mock.calls]).toEqual([[4], [["Only 4 pictures fit into one message.", undefined]]]);
});

test("a picture that the line cuts off goes along all the same; its sender hears of one that can't be had", async () => {
  const { device, files, sent } = await page();
  writeFileSync(join(files, "coast.svg"), "<svg/>");
  const pictures = ["coast", "gone"].map((name) => ({ type: "image", name: `${name}.svg`, path: `/${name}.svg` }));
  const warning = vi.fn<(text: string) => void>();
  onTestFinished(showNoticesWith({ info: warning, warning, error: warning }));
  const view = "GET /api/v1/file/view";
  device.fail(view, "reset");
  device.fail(view, { status: 503 });
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await chat().sendMessage("Where is it?", "main", pictures);
  await until(() => sent("media").length > 0);
  expect([sent("media"), warning.mock.calls]).toEqual([[1], [[expect.stringContaining("“gone.svg”"), undefined]]]);
});

test("a message that doesn't get out keeps its text, and goes out once when it is sent again", async () => {
  const { texts, device } = await page();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await restart(device);
  const sent = send("one");
  await vi.advanceTimersByTimeAsync(30_000);
  await sent;
  expect(said()).toEqual(["user: one failed"]);
  device.services = "up";
  const [failed] = messagesOf();
  await Promise.all([1, 2].map(() => chat().retryMessage(failed?.id ?? "", "main")));
  await until(() => isIdle());
  expect([said(), texts("chat.send")]).toEqual([["user: one read", "agent: You said: one"], ["one"]]);
  expect(messagesOf()[0]?.clientMsgId).toBe(failed?.clientMsgId);
  await chat().retryAgentReply(replyIn()?.id ?? "", "main");
  await until(() => isIdle());
  expect(texts("chat.send")).toEqual(["one", "one"]);
});

test("who asks again for what was sent as a plan gets a plan, also when only the device's history has the message", async () => {
  const { sent } = await page();
  await send("one", { responseMode: "plan" });
  await until(() => isIdle());
  useChatStore.setState({ messagesByConv: {}, historyDeltaCursorByConv: {} });
  await chat().loadChatSessionHistory("main", A);
  await chat().retryAgentReply(replyIn()?.id ?? "", "main");
  await until(() => isIdle());
  expect(sent("response_mode")).toEqual(["plan", "plan"]);
});

test.each([
  ["never came, and leaves once more", false],
  ["came, though its answers were lost", true],
])("a message of which nothing is heard is settled within half a minute: it %s", async (_how, came) => {
  const { device, client, open } = await page();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.drop({ how: "half-open" });
  await send("one");
  await send("two");
  const [one] = messagesOf();
  expect([one?.userStatus, messagesOf()[1]?.userStatus]).toEqual(["sending", "queued"]);
  if (came) {
    const socket = open("chat", { session_id: A });
    await socket.send("chat.send", { turn_id: one?.turnId, content: "one", client_msg_id: one?.clientMsgId });
    await socket.until("turn.end");
  }
  await vi.advanceTimersByTimeAsync(15_000);
  await until(() => isIdle());
  expect(said()).toEqual(["user: one read", "agent: You said: one", "user: two read", "agent: You said: two"]);
  const { messages } = await client.getChatSessionHistory("main", A);
  expect(messages.filter(({ role }) => role === "user")).toHaveLength(2);
});

test("without any answer a message counts as not sent after half a minute", async () => {
  const { device } = await page();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.drop({ how: "half-open", refuse: 99 });
  await send("one");
  await vi.advanceTimersByTimeAsync(29_000);
  expect(said()).toEqual(["user: one sending"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([said(), isIdle()]).toEqual([["user: one failed"], true]);
});

test.each([
  ["is shown", A],
  ["isn't shown", B],
])(
  "a message that meets another client's turn waits for its end, also where the conversation %s",
  async (_how, shown) => {
    const { device, world, texts } = await page();
    chat().setActiveConversation(shown);
    device.startTurn(A, [{ say: "News", hold: "news" }, { say: " of today" }]);
    await world.holds.held("news");
    await send("one", { targetConversationId: A, preserveActiveConversation: true });
    await until(() => messagesOf().some(({ userStatus }) => userStatus === "queued"));
    world.holds.release("news");
    await until(() => isIdle());
    expect([texts("chat.send"), messagesOf().filter(({ role }) => role === "user").length]).toEqual([
      ["one", "one"],
      1,
    ]);
    expect(replyIn()?.content).toBe("You said: one");
  },
);

test("an answer that falls silent is found out and goes on, and nobody looks for it where nobody sees it", async () => {
  const { begin, world, device, frames } = await page();
  await begin();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const seen = vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  onTestFinished(startStreamLivenessSupervisor());
  device.drop({ how: "half-open" });
  world.holds.release("mid");
  await vi.advanceTimersByTimeAsync(120_000);
  expect([frames("chat.resume").length, isIdle()]).toEqual([1, false]);
  seen.mockReturnValue("visible");
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.advanceTimersByTimeAsync(1500);
  await until(() => isIdle());
  expect(replyIn()?.content).toBe("High tide at 14:10.");
});

test("words that were taken back stay away when somebody comes back to a turn that began elsewhere", async () => {
  const steps: Step[] = [{ say: "Low tide." }, { reset: true }, { tool: "look" }, { hold: "mid" }];
  const { world } = await page(steps, { hearsOfAccount: false });
  const { applyChatEvent } = chatFlows;
  // Such devices number words and calls alone, so the page has to know that all of it comes again.
  const heard = vi.spyOn(chatFlows, "applyChatEvent").mockImplementation((event, origin) => {
    const { fanout_seq, ...others } = event;
    applyChatEvent(fanout_seq === undefined ? event : others, origin);
  });
  const calls = () => heard.mock.calls.filter(([{ type }]) => type === "tool.end").length;
  const ask = (client: ChatClient) => client.sendChat({ content: "tides" });
  const turnId = await chatFlows.withTransientChatConnection("main", A, ask);
  chatFlows.requestFocusedResumeFromLifecycle("main", A, turnId);
  await until(() => calls() === 1);
  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(startStreamLivenessSupervisor());
  await vi.advanceTimersByTimeAsync(1500);
  await until(() => calls() === 2);
  expect(replyIn()?.activities?.map(({ kind, visible }) => [kind, visible])).toEqual([
    ["text", false],
    ["tool", undefined],
  ]);
  world.holds.release("mid");
});

test.each<[ChatEvent["type"], object]>([
  ["attachment", { id: "a1", name: "tides.csv", path: "/tides.csv" }],
  ["todo.update", { items: [{ id: "1", content: "Look", status: "completed" }] }],
  ["delegation.status", { item_id: "i1", index: 0, status: "completed", goal: "Look" }],
])("a late %s begins no turn that has ended, or that the page doesn't know", async (type, data) => {
  const { texts } = await page([{ say: "High tide at 14:10." }]);
  await send("tides");
  await until(() => isIdle() && replyIn()?.agentStatus === "done");
  const turnId = replyIn()?.turnId ?? "";
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 60_000 });
  for (const turn_id of [turnId, "turn-before-the-reload"])
    chatFlows.applyChatEvent({ type, turn_id, data: { ...data, session_id: A } }, { sessionId: A, by: "server" });
  expect([isIdle(), said().length, replyIn()?.agentStatus]).toEqual([true, 2, "done"]);
  await send("two");
  await until(() => texts("chat.send").length === 2);
});

test("a card that is shown changes when the device says so without naming its turn", async () => {
  await page([{ say: "High tide at 14:10." }]);
  await send("tides");
  await until(() => isIdle() && replyIn()?.agentStatus === "done");
  const card = (state: string, turn_id?: string): ChatEvent => {
    return { type: "attachment", ...(turn_id && { turn_id }), data: { id: "c1", kind: "x", state, payload: {} } };
  };
  for (const event of [card("active", replyIn()?.turnId), card("resolved"), { ...card("active"), data: { id: "c2" } }])
    chatFlows.applyChatEvent(event, { sessionId: A, by: "server" });
  expect(replyIn()?.chatAttachments).toMatchObject([{ id: "c1", state: "resolved" }]);
  expect(isIdle()).toBe(true);
});

test("that the device tries again by itself stays in view while it does, also when the chat is loaded anew", async () => {
  const payload = { code: "provider_timeout", cta: "dismiss", reason: "", recoverable: true, will_retry: true };
  const notice = { category: "interactive", kind: "interactive.notice", payload };
  const { begin, world } = await page([{ think: "Hm." }, { card: notice }, { hold: "mid" }, { say: "High tide." }]);
  const kinds = () => {
    const reply = replyIn();
    const ownsTurn = reply?.turnId !== undefined && chat().turnIdBySession.get(A) === reply.turnId;
    return reply && (retryStatusView(reply, ownsTurn).chatAttachments ?? []).map(({ kind }) => kind);
  };
  await begin();
  await until(() => kinds()?.length === 1);
  await chat().loadChatSessionHistory("main", A);
  expect(kinds()).toEqual([notice.kind]);
  world.holds.release("mid");
  await until(() => isIdle());
  expect([kinds(), replyIn()?.content]).toEqual([[], "High tide."]);
});
