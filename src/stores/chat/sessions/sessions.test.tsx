import { expect, onTestFinished, test } from "vitest";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { syncDraftScope, useDraftStore } from "../drafts/index.ts";
import { chatFlows } from "../flows.ts";
import { currentChatPrincipal } from "../principal.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { readChatScrollMemory, writeChatScrollMemory } from "../view-state/scroll-memory.ts";
import { showInSight } from "../view-state/in-sight.ts";
import { isSessionGoneError, markConversationUnavailable } from "./availability.ts";
import { acceptDeletion } from "./deletion.ts";
import { prepareNextChats } from "./next-chat.ts";

const LIST = "/api/v1/chat/agents/main/sessions";
const id = (name: string) => `morvane:u1:main:${name}`;
const path = (name: string) => `${LIST}/${encodeURIComponent(id(name))}`;
const stored = (name: string, title = `About ${name}`) => ({
  agent: "main",
  id: id(name),
  title,
  turns: [{ user: "?", steps: [{ say: `Answer of ${name}` }] }],
});

const chat = () => useChatStore.getState();
const rows = () => chat().conversationsByAgent["main"] ?? [];
const titles = () => rows().map(({ title }) => title);
const row = (name: string) => rows().find((one) => one.id === id(name));

test("the list is the device's, without sessions in which nobody has written", async () => {
  const { client } = await chatForTest({ sessions: [stored("a"), stored("b")] });
  const begun = await client.createChatSession("main");
  await chat().fetchSessions("main");
  expect(rows()).toMatchObject([
    { title: "About a", lastMessage: "Answer of a", isRead: true, isPinned: false, supportsPinning: true },
    { title: "About b" },
  ]);
  const before = rows();
  await chat().fetchSessions("main");
  expect(rows()).toBe(before);
  // The device gives a session no other time before its first answer.
  const message = { id: "m", role: "user", content: "Tides?", createdAt: "" } as const;
  useChatStore.setState({ messagesByConv: { [begun.id]: [message] } });
  await chat().fetchSessions("main");
  expect(rows().map((row) => row.id)).toEqual([begun.id, ...before.map((row) => row.id)]);
  expect([chat().loadingSessions, chat().sessionsLoadingByAgent]).toEqual([false, {}]);
});

test("a session that the device lists twice is one conversation", async () => {
  const { world } = await chatForTest({ sessions: [] });
  const sessions = ["old", "new"].map((title) => ({ id: id("a"), title, last_message: "Tides" }));
  world.refuses = ({ path }) => (path === LIST ? { status: 200, json: { code: 200, data: { sessions } } } : undefined);
  await chat().fetchSessions("main");
  expect(titles()).toEqual(["new"]);
});

test("a conversation is there with the time that the device gives it, also in parts of a millisecond", async () => {
  const { world } = await chatForTest({ sessions: [] });
  const times = { created_at: 1790000000000.25, updated_at: 1790000000001.5 };
  const sessions = [
    { id: id("a"), title: "Tides", ...times },
    { id: id("b"), created_at: 0, updated_at: 0 },
  ];
  world.refuses = ({ path }) => (path === LIST ? { status: 200, json: { code: 200, data: { sessions } } } : undefined);
  await chat().fetchSessions("main");
  expect(rows()).toMatchObject([{ updatedAt: times.updated_at }, { id: id("b") }]);
});

test("chats that end in very long answers are listed, each with its newest words", async () => {
  const { device } = await chatForTest({ sessions: [] });
  const list = async (say: string, updated_at: number) => {
    const last_message = say.padEnd(1024 * 1024, " and so on");
    const sessions = Array.from({ length: 17 }, (_, at) => ({
      id: id(`${at}`),
      title: "Tides",
      last_message,
      updated_at,
    }));
    // Somebody else may ask just then, and take the answer.
    do {
      device.fail(`GET ${LIST}`, { status: 200, json: { code: 200, data: { sessions } } });
      await chat().fetchSessions("main");
    } while (rows()[0]?.updatedAt !== updated_at);
    return rows().map(({ lastMessage }) => lastMessage.slice(0, say.length));
  };
  expect(await list("High", 1)).toEqual(Array(17).fill("High"));
  expect(await list("Deep", 2)).toEqual(Array(17).fill("Deep"));
});

test("of two requests for one list the later one counts", async () => {
  const { client, device, world } = await chatForTest({ sessions: [stored("a")] });
  device.fail(`GET ${LIST}`, { hold: "first" });
  const first = chat().fetchSessions("main");
  await world.holds.held("first");
  await client.patchChatSession("main", id("a"), { title: "New" });
  await chat().fetchSessions("main");
  expect([titles(), chat().loadingSessions]).toEqual([["New"], false]);
  world.holds.release("first");
  await first;
  expect(titles()).toEqual(["New"]);
});

test("what the user changes shows at once, and a list that was read before doesn't undo it", async () => {
  const { device, world } = await chatForTest({ sessions: [stored("a")] });
  await chat().fetchSessions("main");
  device.fail(`PATCH ${path("a")}`, { hold: "patch" });
  const renamed = chat().renameChatSession("main", id("a"), "  Lake  ");
  const pinned = chat().setConversationPinned("main", id("a"), true);
  expect(row("a")).toMatchObject({ title: "Lake", isPinned: true });
  await world.holds.held("patch");
  expect(await chat().renameChatSession("main", id("a"), "Sea")).toBe(false);
  await chat().fetchSessions("main");
  expect(row("a")).toMatchObject({ title: "Lake", isPinned: true });
  world.holds.release("patch");
  expect(await Promise.all([renamed, pinned])).toEqual([true, true]);
  await chat().fetchSessions("main");
  expect(row("a")).toMatchObject({ title: "Lake", titleSource: "rename", isPinned: true });
  expect(row("a")).not.toHaveProperty("titleRenamePending");
});

test("a device that only says yes has changed the conversation", async () => {
  const { answer } = await chatForTest({ sessions: [stored("a")] });
  await chat().fetchSessions("main");
  answer(`PATCH ${path("a")}`, null);
  expect(await chat().renameChatSession("main", id("a"), "Lake")).toBe(true);
  answer(`PATCH ${path("a")}`, null);
  expect(await chat().setConversationPinned("main", id("a"), true)).toBe(true);
  expect(row("a")).toMatchObject({ title: "Lake", isPinned: true });
});

test("a title that was told stays, although a list that was read before it knows none", async () => {
  await chatForTest({ sessions: [stored("a", "")] });
  await chat().fetchSessions("main");
  const data = { session_id: id("a"), title: "Tides", source: "generated" };
  chatFlows.applyConversationTitle({ type: "conversation.title", data }, "main");
  await chat().fetchSessions("main");
  expect(titles()).toEqual(["Tides"]);
});

test("what the device refuses goes back to how it was", async () => {
  const { device } = await chatForTest({ sessions: [stored("a")] });
  await chat().fetchSessions("main");
  const before = rows();
  const isOthers = { code: 20007, msg: "not found", data: { failure_code: "session_ownership_mismatch" } };
  const refusals: [string, () => Promise<boolean>, object?][] = [
    ["PATCH", () => chat().renameChatSession("main", id("a"), "Lake")],
    ["PATCH", () => chat().setConversationPinned("main", id("a"), true)],
    ["DELETE", () => chat().deleteChatSession("main", id("a"))],
    ["DELETE", () => chat().deleteChatSession("main", id("a")), isOthers],
  ];
  for (const [method, change, json = { code: 403, msg: "no" }] of refusals) {
    device.fail(`${method} ${path("a")}`, { status: 403, json });
    expect(await change()).toBe(false);
    await until(() => !chat().loadingSessions);
    expect(rows()).toEqual(before);
  }
  // Each list marks what is seen as read, so a refusal of that doesn't ask for one.
  device.fail(`PATCH ${path("a")}`, { status: 403, json: { code: 403, msg: "no" } });
  await chat().markConversationRead("main", id("a"));
  expect(chat().loadingSessions).toBe(false);
});

test("a deleted conversation stays away, also when another client was faster", async () => {
  const { client, device, world } = await chatForTest({ sessions: [stored("a"), stored("b"), stored("c")] });
  await chat().fetchSessions("main");
  chat().setActiveConversation(id("a"));
  device.fail(`GET ${LIST}`, { hold: "list" });
  const late = chat().fetchSessions("main");
  await world.holds.held("list");
  useTurnStateStore.getState().applyTurnStart({ session_id: id("a"), turn_id: "t" });
  const view = { accountId: currentChatPrincipal()?.sub ?? "", deviceSn: client.deviceSn, sessionId: id("a") };
  writeChatScrollMemory(view, { following: true, anchor: null });
  await client.deleteChatSession("main", id("b"));
  expect(await chat().deleteChatSession("main", id("b"))).toBe(true);
  device.fail(`DELETE ${path("a")}`, { status: 200, json: { code: 20007, msg: "not found" } });
  onTestFinished(showInSight(id("a")));
  expect(await chat().deleteChatSession("main", id("a"))).toBe(true);
  // The device tells of it as well, and the page hasn't led away yet.
  acceptDeletion(id("a"));
  expect([titles(), chat().activeConversationId, chat().deletedInSight]).toEqual([["About c"], null, {}]);
  expect(useTurnStateStore.getState().turnStateBySession.size).toBe(0);
  expect(readChatScrollMemory(view)).toBeUndefined();
  world.holds.release("list");
  await late;
  chatFlows.markConversationActivity("main", id("a"), "Last words");
  expect(titles()).toEqual(["About c"]);
});

test("a session is made ahead, and given only to the account and device that it was made for", async () => {
  const { asked } = await chatForTest({ sessions: [stored("a")] });
  const created = () => asked().filter((request) => request === `POST ${LIST}`).length;
  const prefetch = (modelId: string) => chatFlows.prefetchNewSession("main", { hasExistingSession: true, modelId });
  prefetch("small");
  await until(() => asked().some((request) => request.endsWith("/runtime/prewarm")));
  prefetch("small");
  const first = await chat().createSession("main", { preserveLastConversation: true });
  expect([created(), chat().activeConversationId, chat().lastConversationIdByAgent]).toEqual([1, first, {}]);
  expect(chat().pendingCreatedSession).toEqual({ sessionId: first });

  prefetch("small");
  await until(() => created() === 2);
  chat().scrub();
  await chat().createSession("main", { activate: false, title: "Guide" });
  expect([created(), chat().activeConversationId]).toEqual([3, null]);
  await until(() => titles().includes("Guide"));
});

test("a first message begins its chat also where the answer to that was lost", async () => {
  const { device } = await chatForTest({ sessions: [] });
  device.fail(`POST ${LIST}`, "lost-answer");
  expect(await chatFlows.createSession("main")).toMatch(/^morvane:u1:main:/);
});

test("a chat's session is there before its first message is written to the end", async () => {
  const { asked, world, device } = await chatForTest({ sessions: [stored("a")] });
  onTestFinished(prepareNextChats());
  useWorkspaceStore.setState({ currentAgentId: "main" });
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  await chat().fetchSessions("main");
  syncDraftScope();
  const created = () => asked().filter((request) => request === `POST ${LIST}`).length;
  const composer = newAgentDraftKey("u1", device.sn, "main");
  expect(created()).toBe(0);
  device.fail(`POST ${LIST}`, { hold: "session" });
  for (const text of ["H", "Hello"]) useDraftStore.getState().setDraft(composer, text);
  await world.holds.held("session");
  // Who is quicker than the device gets the same one.
  const first = chat().createSession("main");
  world.holds.release("session");
  const sessionId = await first;
  expect([chat().activeConversationId, created()]).toEqual([sessionId, 1]);
  useDraftStore.getState().clearAll();

  // Who has left by then gets none.
  device.fail(`POST ${LIST}`, { hold: "next" });
  chatFlows.prefetchNewSession("main", { hasExistingSession: true });
  const late = chat().createSession("main");
  await world.holds.held("next");
  chat().scrub();
  world.holds.release("next");
  await expect(late).rejects.toThrow("stale connection authority");
  expect(created()).toBe(2);
});

test("200 conversations that vanished harm nothing", async () => {
  await chatForTest({ sessions: [stored("a")] });
  await chat().fetchSessions("main");
  markConversationUnavailable(id("a"));
  for (let at = 0; at < 200; at++) markConversationUnavailable(id(`gone-${at}`));
  const { historyFailureWindowOverflow, historyLoadFailureByConv } = chat();
  expect(historyFailureWindowOverflow).toBe(false);
  expect(Object.keys(historyLoadFailureByConv)).toHaveLength(64);
  expect(historyLoadFailureByConv[id("a")]).toEqual({ unavailable: true });
  await expect(chat().createSession("main")).resolves.toContain("morvane:");
});

test.each<[string, LocalServerError, boolean]>([
  ["its code", new LocalServerError(20007, "?", { failure_code: "session_gone" }, 404), true],
  ["its words", new LocalServerError(404, "Conversation abc does not exist", undefined, 404), true],
  ["an old device without the address", new LocalServerError(404, "page not found", undefined, 404), false],
  [
    "somebody else's",
    new LocalServerError(404, "session not found", { failure_code: "session_ownership_mismatch" }, 404),
    false,
  ],
  ["another failure", new LocalServerError(500, "session not found", undefined, 500), false],
])("whether a conversation is gone, told by %s", (_, error, isGone) => {
  expect(isSessionGoneError(error)).toBe(isGone);
});

test("what is written in a chat after its deletion was asked for goes on in the next one", async () => {
  const { device, world } = await chatForTest({ sessions: [stored("a")] });
  onTestFinished(() => useDraftStore.getState().clearAll());
  syncDraftScope();
  const { setDraft } = useDraftStore.getState();
  const next = newAgentDraftKey("u1", device.sn, "main");
  const drafts = () => useDraftStore.getState().draftsByConv;
  setDraft(id("a"), "Given up");
  expect(await chat().deleteChatSession("main", id("a"))).toBe(true);
  expect(drafts()).toEqual({});

  const message = (name: string) =>
    ({ id: name, role: "user", userStatus: "queued", content: name, createdAt: "" }) as const;
  useChatStore.setState({ messagesByConv: { [id("b")]: [message("Given up")] } });
  device.fail(`DELETE ${path("b")}`, { hold: "deletion" });
  const deletion = chat().deleteChatSession("main", id("b"));
  await world.holds.held("deletion");
  useChatStore.setState({ messagesByConv: { [id("b")]: [message("Given up"), message("Buy milk")] } });
  setDraft(id("b"), "And bread");
  world.holds.release("deletion");
  await deletion;
  expect(drafts()).toEqual({ [next]: "Buy milk\nAnd bread" });
});
