import { afterEach, expect, test, vi } from "vitest";
import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";
import type { DeviceTraits, Step } from "#sim/device/scenario/steps.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { ChatClient } from "./chat-client.ts";
import { SocketClient } from "./socket-client.ts";

const SESSION = "morvane:u1:main:s1";
const TYPES = ["capabilities", "chat.send.ack", "turn.resume.ack", "text.delta", "turn.end", "error"] as const;

let home: TestClient;
let chat: ChatClient;
const socketOptions = { reconnectBaseDelay: 1, connectTimeout: 5000 };

afterEach(async () => {
  vi.restoreAllMocks();
  chat.disconnect();
  await home.close();
});

async function start(steps: Step[] = [], device: DeviceTraits = {}, options = {}) {
  const sessions = [{ agent: "main", id: SESSION }];
  home = await TestClient.start({ scenario: { name: "test", device, sessions, turns: [{ steps, repeat: true }] } });
  chat = new ChatClient(new SocketClient({ ...socketOptions, ...options }));
  chat.setSessionHint("main", SESSION);
}

const address = (query: Record<string, string> = {}) => {
  const { host, port } = home.device;
  const all = { token: home.token, contract_version: "4", v: "1", resume_v2: "1", send_ack: "1", session_id: SESSION };
  return `ws://${host}:${port}/ws/chat?${new URLSearchParams({ ...all, ...query }).toString()}`;
};

const next = (type: ChatFrameType, fits: (event: ChatEvent) => boolean = () => true) =>
  new Promise<ChatEvent>((resolve) => {
    const stop = chat.on(type, (event) => {
      if (!fits(event)) return;
      stop();
      resolve(event);
    });
  });

function record(): ChatEvent[] {
  const events: ChatEvent[] = [];
  for (const type of TYPES) chat.on(type, (event) => events.push(event));
  return events;
}

test("a turn runs over a real socket, past damaged, unknown and untimely frames", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const note = vi.spyOn(console, "debug").mockReturnValue();
  const stray = { type: "hologram", data: {} };
  await start([
    { say: "High tide " },
    { frame: stray },
    { frame: stray },
    { frame: { type: "turn.resume.ack", data: null } },
    { frame: { type: "text.delta", seq: "first", turn_id: 7, data: "x" } },
    { frame: { type: "pong" } },
    { say: "is at 14:10." },
  ]);
  const events = record();
  await chat.connect(address());
  expect(chat.isConnected()).toBe(true);
  const ended = next("turn.end");
  const turnId = chat.sendChat({ content: "tides", clientMsgId: "m-1", media: [], attachments: [] });
  const end = await ended;

  const text = events.filter(({ type, turn_id }) => type === "text.delta" && turn_id === turnId);
  expect(text.map(({ data }) => data["text"]).join("")).toBe("High tide is at 14:10.");
  expect([end.turn_id, end.data["final_text"]]).toEqual([turnId, "is at 14:10."]);
  expect(events.filter(({ type }) => type.endsWith(".ack")).map(({ data }) => data)).toMatchObject([
    { ready: true, in_flight: false, agent_id: "main", session_id: SESSION, client_resume_generation: 1 },
    { status: "accepted", turn_id: turnId, session_id: SESSION, client_msg_id: "m-1" },
  ]);
  expect(warn.mock.calls).toEqual([["[chat] unknown event type=hologram; ignored (schema drift?)"]]);
  expect(note).not.toHaveBeenCalled();
});

test("another contract version ends for good, and says so", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  await start([], { contractVersion: 5 });
  const asked = vi.fn(() => address());
  const events = record();
  const closed = new Promise<number>((resolve) => chat.onClose(resolve));
  void chat.connect(asked);
  expect(await closed).toBe(4426);
  expect(events.map(({ type, data }) => [type, data["code"] ?? data["contract_version"]])).toEqual([
    ["capabilities", 5],
    ["error", "contract_version_mismatch"],
  ]);
  expect(warn.mock.calls[0]?.[0]).toContain("different versions");
  expect([chat.isConnected(), asked.mock.calls.length]).toEqual([false, 1]);
});

test("after a cut the client comes back with a fresh address and finds its turn again", async () => {
  await start([{ say: "High tide ", holdAfter: 1, hold: "mid" }, { say: "is at 14:10." }]);
  const tokens = ["used up", home.token];
  const asked = vi.fn(() => address({ token: tokens.shift() ?? home.token }));
  const resumed = () => next("turn.resume.ack");
  const first = resumed();
  void chat.connect(asked);
  await first;
  expect(asked).toHaveBeenCalledTimes(2);

  const turnId = chat.sendChat({ content: "tides" });
  await home.world.holds.held("mid");
  const again = resumed();
  home.device.drop({ how: "cut", refuse: 2 });
  const { data } = await again;
  expect([data["in_flight"], data["turn_id"], asked.mock.calls.length]).toEqual([true, turnId, 5]);
  const ended = next("turn.end");
  home.world.holds.release("mid");
  expect((await ended).data["final_text"]).toBe("is at 14:10.");
});

test("a socket that only looks open is noticed", async () => {
  await start([], {}, { heartbeatInterval: 200 });
  const first = next("turn.resume.ack");
  void chat.connect(address());
  await first;
  const second = next("turn.resume.ack");
  home.device.drop({ how: "half-open" });
  await second;
  expect(chat.getLastInboundFrameAt()).toBeGreaterThan(0);
});

test("a session that was just made needs no resume, once", async () => {
  await start();
  const resumes: ChatEvent[] = [];
  chat.on("turn.resume.ack", (event) => resumes.push(event));
  chat.skipNextAutoResume("main", SESSION);
  chat.setSessionHint("main", SESSION);
  await chat.connect(address());
  const answered = next("turn.resume.ack");
  expect(chat.sendResumeWithGeneration("turn-1")).toBe(1);
  await answered;
  await chat.connect(address());
  await next("turn.resume.ack");
  expect(resumes.map(({ data }) => data["client_resume_generation"])).toEqual([1, 2]);
});

test("what the device would refuse never leaves the page", async () => {
  await start([{ ask: "Which one?", on: { else: [{ say: "Good." }] } }]);
  expect(() => chat.sendChat({ content: "early" })).toThrow("[chat] sendChat failed: socket not open");
  await chat.connect(address());
  const clarify = next("clarify");
  const turnId = chat.sendChat({ content: "tides" });
  await clarify;
  for (const [id, text, message] of [
    ["i1", " ", "m"],
    ["i1", "é".repeat(16_385), "m"],
    ["é", "a", "m"],
    ["i1", "a", ""],
  ] as const) {
    expect(chat.answer(turnId, id, text, message)).toBe(false);
  }
  expect(() => chat.sendChat({ content: "x", context: [{ kind: "guide_ai", ref: [] as never }] })).toThrow("reference");
  const ended = next("turn.end");
  expect(chat.answer(turnId, "i1", "é".repeat(16_384), "m-2")).toBe(true);
  expect((await ended).data["final_text"]).toBe("Good.");
});
