import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type GeneratingBinding, StreamLiveness } from "./stream-liveness.ts";

const BINDING = { agentId: "main", sessionId: "s" };

/** A page with two open sockets, whose last frames came at the times in `last`. */
function page({ isGenerating = true } = {}) {
  const last = { events: Date.now(), chat: Date.now() };
  const did: string[] = [];
  const state = { binding: isGenerating ? BINDING : (null as GeneratingBinding | null), did, last };
  const liveness = new StreamLiveness({
    events: {
      isConnected: () => true,
      getLastFrameAt: () => last.events,
      reconnect: () => void did.push("events rebuilt"),
    },
    chat: {
      isConnected: () => true,
      getLastFrameAt: () => last.chat,
      getLastInboundFrameAt: () => last.chat,
      sendResume: () => did.push("asked") > 0,
    },
    getGeneratingChatBinding: () => state.binding,
    reconnectChat: async () => void did.push("chat rebuilt"),
    onReturn: () => void did.push("back"),
    onCheck: () => undefined,
  });
  const pass = async (seconds: number, heard: { events?: boolean; chat?: boolean } = {}) => {
    for (let second = 0; second < seconds; second++) {
      if (heard.events) last.events = Date.now();
      if (heard.chat) last.chat = Date.now();
      await vi.advanceTimersByTimeAsync(1000);
    }
    return did.splice(0);
  };
  return { ...state, state, liveness, pass };
}

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000_000_000 });
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a silent socket is replaced, at most every half minute, and only while somebody looks", async () => {
  const idle = page({ isGenerating: false });
  idle.liveness.setForeground(true);
  expect(await idle.pass(75)).toEqual(["back"]);
  expect(await idle.pass(6)).toEqual(["events rebuilt"]);
  expect(await idle.pass(28)).toEqual([]);
  expect(await idle.pass(1)).toEqual(["events rebuilt"]);
  idle.liveness.setForeground(false);
  expect([await idle.pass(600), vi.getTimerCount()]).toEqual([[], 0]);
});

test("after a sleep the running turns aren't blamed for their silence", async () => {
  const { liveness, pass } = page({ isGenerating: false });
  liveness.setForeground(true);
  expect(await pass(30, { events: true })).toEqual(["back"]);
  vi.setSystemTime(Date.now() + 3_600_000);
  expect(await pass(10)).toEqual(["back", "events rebuilt"]);
  expect(await pass(20, { events: true })).toEqual([]);
  // A clock that is set back hides no dead socket.
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(await pass(10)).toEqual(["events rebuilt"]);
});

test("the chat's socket counts as dead sooner, but only while it should bring an answer", async () => {
  const { liveness, pass, state } = page();
  liveness.setForeground(true);
  liveness.noteResumeAnswer();
  expect(await pass(2, { events: true })).toEqual(["back", "asked"]);
  liveness.noteResumeAnswer();
  expect(await pass(48, { events: true })).toEqual(["chat rebuilt"]);
  state.binding = null;
  expect(await pass(60, { events: true })).toEqual([]);
});

test("the question for the running turn is asked twice where frames flow, and given up where none do", async () => {
  const alive = page();
  alive.liveness.setForeground(true);
  expect(await alive.pass(60, { events: true, chat: true })).toEqual(["back", "asked", "asked"]);
  alive.liveness.setForeground(false);

  const dead = page();
  dead.last.chat = 1;
  dead.liveness.setForeground(true);
  // The first look replaces the socket already, so the missing answer may not do it again at once.
  expect(await dead.pass(20, { events: true })).toEqual(["back", "chat rebuilt", "asked"]);
});
