import { expect, onTestFinished, test, vi } from "vitest";
import type { Step } from "#sim/device/scenario/steps.ts";
import { getEventsClient } from "#src/services/chat/events-client.ts";
import { t } from "#src/i18n/chat.ts";
import { subscribeAgentRemotelyDeleted } from "#src/services/notifications/agent-deleted.ts";
import { type Notice, showNoticesWith } from "#src/utils/notices.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { toAgentFromLocal, useWorkspaceStore } from "../../workspace/index.ts";
import { useDelegationStateStore } from "../delegation-state.ts";
import { chatFlows } from "../flows.ts";
import { useGoalStateStore } from "../goal-state.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { safeReconnectEvents, startEventsConnection } from "./index.ts";
import { onAgentDeleted, onDelegationStatus, onGoalStatus, onMessageAppended } from "./sessions.ts";
import { onTurnEnd, onTurnSnapshot, onTurnStart } from "./turns.ts";

const id = (name: string) => `morvane:u1:main:${name}`;
const stored = (name: string) => ({
  agent: "main",
  id: id(name),
  title: `About ${name}`,
  turns: [{ user: "?", steps: [{ say: `Answer of ${name}` }] }],
});
const chat = () => useChatStore.getState();
const row = (name: string) => chat().conversationsByAgent["main"]?.find((one) => one.id === id(name));
const texts = (name: string) => chat().messagesByConv[id(name)]?.map(({ content }) => content);
const running = () => [...useTurnStateStore.getState().turnIdToSession.values()];

/** A window that is connected, with its list loaded and a conversation open. */
async function windowOn(...names: string[]) {
  const home = await chatForTest({ sessions: names.map(stored) });
  // With the first word of a connection the page catches up.
  const snapshot = new Promise((resolve) => onTestFinished(getEventsClient().on("turn.snapshot", resolve)));
  onTestFinished(startEventsConnection());
  await snapshot;
  await chat().fetchSessions("main");
  await chat().loadChatSessionHistory("main", id("a"));
  return home;
}

test("what another client does shows at once", async () => {
  const { client, device, world } = await windowOn("a", "b", "c");
  const work: Step[] = [{ think: "Hm." }, { hold: "mid" }, { say: "High tide at 14:10." }];
  device.startTurn(id("b"), work);
  await until(() => running().length === 1);
  world.holds.release("mid");
  await until(() => running().length === 0);
  await until(() => row("b")?.lastMessage === "High tide at 14:10.");
  expect(row("b")?.isRead).toBe(false);

  await client.patchChatSession("main", id("b"), { title: "Tides" });
  await until(() => row("b")?.title === "Tides");
  await client.deleteChatSession("main", id("c"));
  await until(() => !row("c"));

  device.startTurn(id("a"), [{ say: "Here, too." }]);
  await until(() => texts("a")?.at(-1) === "Here, too.");
});

test("who looks at a conversation is told that its news couldn't be loaded, with another try", async () => {
  const { device } = await windowOn("a");
  useWorkspaceStore.setState({ currentAgentId: "main" });
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  const told = Promise.withResolvers<Notice>();
  const error = (_: string, notice: Notice = {}) => told.resolve(notice);
  onTestFinished(showNoticesWith({ info: () => {}, warning: () => {}, error }));
  device.fail(`GET /api/v1/chat/agents/main/sessions/${encodeURIComponent(id("a"))}/history`, { status: 500 });
  device.startTurn(id("a"), [{ say: "News." }]);
  (await told.promise).action?.onClick();
  await until(() => texts("a")?.at(-1) === "News.");
});

test("an answer is unread until its conversation is seen", async () => {
  const { client, device } = await windowOn("a");
  onTestFinished(() => chat().setConversationsInView([]));
  device.startTurn(id("a"), [{ say: "One." }]);
  await until(() => row("a")?.isRead === false);
  chat().setConversationsInView([id("a")]);
  const isReadThere = async () => (await client.getChatSession("main", id("a"))).is_read;
  await until(isReadThere);
  device.startTurn(id("a"), [{ say: "Two." }]);
  await until(() => row("a")?.lastMessage === "Two.");
  await until(isReadThere);
  expect(row("a")?.isRead).toBe(true);
});

test("how a turn failed elsewhere is known until it was seen, also by a window that comes later", async () => {
  const { device } = await windowOn("a", "b");
  const fail: Step = { fail: { code: "provider_timeout", message: "timed out", recoverable: true } };
  device.startTurn(id("b"), [{ say: "The bill is" }, fail]);
  await until(() => row("b")?.ending === "replyFailed");
  expect(row("b")).toMatchObject({ isRead: false, lastMessage: "Answer of b" });
  // As after a reload: the device's list says nothing of it.
  useChatStore.setState({ conversationsByAgent: {}, messagesByConv: {} });
  await chat().fetchSessions("main");
  await until(() => row("b")?.ending === "replyFailed");
  // As after a night in which nobody heard of it, with an older answer that is still unread.
  useChatStore.setState({
    conversationsByAgent: { main: [{ ...row("b")!, updatedAt: 1, ending: "answered" }] },
    messagesByConv: { [id("b")]: [] },
  });
  await chat().fetchSessions("main");
  await until(() => row("b")?.ending === "replyFailed");
  // With much that is newer, of which all is known.
  const news = Array.from({ length: 20 }, (_, at) => ({ ...row("b")!, id: `${at}`, ending: "answered" as const }));
  const newer = news.map((one) => ({ ...one, updatedAt: Date.now() + 3600_000 }));
  useChatStore.setState({ conversationsByAgent: { writer: newer } });
  await chat().fetchSessions("main");
  await until(() => row("b")?.ending === "replyFailed");
  await chat().markConversationRead("main", id("b"));
  device.startTurn(id("b"), [{ say: "It is 312." }]);
  await until(() => row("b")?.lastMessage === "It is 312.");
  expect(row("b")).toMatchObject({ isRead: false });
  expect(row("b")?.ending).toBe("answered");
});

test("a conversation has news although the device doesn't say what was written there", async () => {
  const { device } = await windowOn("a", "b");
  const sessions = [{ id: id("b"), title: "B", last_message: "Report", is_read: false }];
  device.fail("GET /api/v1/chat/agents/main/sessions", { status: 200, json: { code: 200, data: { sessions } } });
  onMessageAppended({ type: "message.appended", data: { session_id: id("b"), kind: "cron_summary", msg_id: 99 } });
  await until(() => row("b")?.lastMessage === "Report");
  expect(row("b")?.isRead).toBe(false);
});

test("an agent that writes much elsewhere has list and history asked for some times a second, not each time", async () => {
  const { asked, client } = await windowOn("a");
  const known = asked().length;
  const counts = () =>
    [/sessions$/, /history\?since/].map(
      (what) =>
        asked()
          .slice(known)
          .filter((request) => what.test(request)).length,
    );
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  for (let step = 0; step < 20; step++) {
    const data = { session_id: id("a"), kind: "tool", msg_id: 100 + step };
    onMessageAppended({ type: "message.appended", turn_id: "t9", data });
    await client.getAgents();
  }
  expect(Math.max(...counts())).toBeLessThan(2);
  await until(() => Math.min(...counts()) > 0);
});

test("after an absence the list and the open conversation are right again with one request each", async () => {
  const { client, device, asked } = await windowOn("a", "b");
  device.drop({ how: "half-open", socket: "events" });
  const known = asked().length;
  device.append(id("a"), { role: "user", content: "From the phone" });
  await client.deleteChatSession("main", id("b"));
  safeReconnectEvents();
  await until(() => !row("b") && texts("a")?.at(-1) === "From the phone");
  const reads = asked()
    .slice(known)
    .filter((request) => request.startsWith("GET /api/v1/chat"));
  // They are asked for at the same time.
  const what = reads.map((request) => /sessions$|history\?since/.exec(request)?.[0] ?? request);
  expect(what.toSorted()).toEqual(["history?since", "sessions"]);
});

test("after an absence new agents are there, and a goal that has ended doesn't run on", async () => {
  const { client, device, world } = await windowOn("a", "b");
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  device.startTurn(id("b"), [{ hold: "work" }]);
  onTestFinished(() => void world.holds.release("work"));
  await until(() => running().length === 1);
  const goals = useGoalStateStore.getState;
  onTestFinished(() => goals().reset());
  for (const name of ["a", "b"]) goals().applyGoalStatus({ goal_id: name, state: "running", session_id: id(name) });
  device.drop({ how: "half-open", socket: "events" });
  await client.createAgent({ name: "Scout" }, {});
  safeReconnectEvents();
  await until(() => !goals().goalBySession.has(id("a")));
  await until(() => useWorkspaceStore.getState().agents.some(({ name }) => name === "Scout"));
  expect([...goals().goalBySession.keys()]).toEqual([id("b")]);
});

test("after an absence the page catches up with a device that begins with no list of running turns, too", async () => {
  const sessions = [stored("a"), stored("b")];
  const { asked, client, device } = await chatForTest({ device: { noSnapshots: true }, sessions });
  await chat().fetchSessions("main");
  const isConnected = () => getEventsClient().isConnected();
  const heard = vi.spyOn(getEventsClient(), "on");
  onTestFinished(startEventsConnection());
  await until(isConnected);
  device.drop({ how: "half-open", socket: "events" });
  await client.deleteChatSession("main", id("b"));
  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  safeReconnectEvents();
  await until(() => !isConnected());
  await until(isConnected);
  await vi.advanceTimersByTimeAsync(3000);
  await until(() => !row("b"));
  // A list that comes late says that what happened before it may have gone unheard.
  const lists = () => asked().filter((request) => request.endsWith("/sessions")).length;
  const known = lists();
  for (const [type, hear] of heard.mock.calls) if (type === "turn.snapshot") hear({ type, data: { active: [] } });
  await until(() => lists() > known);
});

test("a chat that was begun before anybody listened is there, and called by its title", async () => {
  const { client, device } = await chatForTest({ sessions: [{ ...stored("new"), title: "" }] });
  await chat().fetchSessions("main");
  device.startTurn(id("new"), [{ say: "High tide at 14:10." }]);
  await client.patchChatSession("main", id("new"), { title: "Tides" });
  const { id: begun } = await client.createChatSession("main");
  device.startTurn(begun, [{ say: "Low tide at 20:25." }]);
  await until(async () => (await client.getChatSession("main", begun)).last_message);
  expect([row("new")?.title, chat().conversationsByAgent["main"]?.length]).toEqual(["New chat", 1]);
  onTestFinished(startEventsConnection());
  await until(() => row("new")?.title === "Tides" && chat().conversationsByAgent["main"]?.length === 2);
});

test("an ended turn of a conversation that isn't listed gets a row", async () => {
  await windowOn("a");
  const end = { type: "turn.end" as const, turn_id: "t1", data: { session_id: id("new"), reason: "stop" } };
  onTurnEnd({ ...end, data: { ...end.data, final_text: "**Done.**" } });
  expect(chat().conversationsByAgent["main"]?.[0]).toMatchObject({
    id: id("new"),
    lastMessage: "Done.",
    isRead: false,
    isLocalPlaceholder: true,
  });
  // What is told of an ended turn later doesn't bring it back.
  onTurnStart({ type: "turn.start", turn_id: "t1", data: { session_id: id("new"), agent_id: "main" } });
  expect(running()).toEqual([]);
});

test("a conversation that ended its first turn without a word comes with the list", async () => {
  await windowOn("a");
  chat().setActiveConversation(null);
  useChatStore.setState({ conversationsByAgent: { main: [] } });
  onTurnEnd({ type: "turn.end", turn_id: "t1", data: { session_id: id("a"), reason: "stop" } });
  expect(chat().conversationsByAgent["main"]).toEqual([]);
  await until(() => row("a")?.title === "About a");
});

test("frames that contradict themselves change nothing", async () => {
  await windowOn("a");
  useTurnStateStore.getState().applyTurnStart({ session_id: id("a"), turn_id: "t1", agent_id: "main" });
  const task = { task_index: 0, task_count: 1, goal: "Read", status: "running" };
  const delegation = (turn_id: string, data: object) =>
    onDelegationStatus({ type: "delegation.status", turn_id, ts: 1, data: { ...task, ...data } });
  delegation("t1", { turn_id: "t2" });
  delegation("t1", { session_id: id("b") });
  expect(useDelegationStateStore.getState().delegationsBySession.size).toBe(0);
  delegation("t1", {});
  expect([...useDelegationStateStore.getState().delegationsBySession.keys()]).toEqual([id("a")]);

  const goal = (data: object) => onGoalStatus({ type: "goal.status", turn_id: "t1", data: { ...data } });
  goal({ goal_id: "g" });
  goal({ goal_id: "g", state: "daydreaming", round: 0, max_rounds: 3 });
  expect(useGoalStateStore.getState().goalBySession).toEqual(
    new Map([[id("a"), { goal_id: "g", state: "daydreaming", max_rounds: 3, session_id: id("a") }]]),
  );
});

test("a list of running turns without a time doesn't hold back the turns that begin after it", async () => {
  await windowOn("a");
  onTurnSnapshot({ type: "turn.snapshot", data: { active: [] } });
  // The device's clock is behind this computer's.
  onTurnStart({ type: "turn.start", turn_id: "late", ts: 5, data: { session_id: id("a"), agent_id: "main" } });
  expect(running()).toEqual([id("a")]);
});

test("a running turn is known although the device has nothing more to say of it", async () => {
  await windowOn("a");
  const nothing = { agent_id: null, phase: "", tool_name: null, started_at: null, last_activity_at: null };
  const active = [{ session_id: id("a"), turn_id: "t1", ...nothing }];
  onTurnSnapshot({ type: "turn.snapshot", data: { active } });
  expect([...useTurnStateStore.getState().agentBySession]).toEqual([[id("a"), "main"]]);
  expect(running()).toEqual([id("a")]);
});

test("an agent that was deleted elsewhere leaves at once, with its conversations", async () => {
  await windowOn("a");
  const agents = ["main", "scout"].map((id) => toAgentFromLocal({ id, name: id }));
  useWorkspaceStore.setState({ agents, currentAgentId: "main" });
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  const told: unknown[] = [];
  onTestFinished(subscribeAgentRemotelyDeleted((deleted) => told.push(deleted)));
  onAgentDeleted({ type: "agent.deleted", data: { agent_id: "main" } });
  expect(told).toEqual([
    { agentId: "main", replacementAgentId: "scout", notice: t("chat:deleted.agent", { agent: agents[0]?.name }) },
  ]);
  expect([useWorkspaceStore.getState().currentAgentId, chat().conversationsByAgent]).toEqual(["scout", {}]);
});

test("what is asked in another window comes here, too, with its answer", async () => {
  const { open } = await windowOn("a");
  useWorkspaceStore.setState({ currentAgentId: "main" });
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  onTestFinished(chatFlows.startChatConnection());
  const other = open("chat", { agent_id: "main", session_id: id("a") });
  await other.send("chat.send", { turn_id: "turn-9", content: "Tides?", client_msg_id: "m-9" });
  await until(() => texts("a")?.at(-1) === "You said: Tides?");
  expect(texts("a")).toEqual(["?", "Answer of a", "Tides?", "You said: Tides?"]);
});
