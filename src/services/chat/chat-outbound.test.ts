import { afterEach, expect, test, vi } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { DeviceTraits, Step } from "#sim/device/scenario/steps.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { until } from "#test/support/until.ts";
import { BackgroundLine, withTransientChatConnection } from "./chat-outbound.ts";
import { TransientSlots } from "./transient-slots.ts";

const AGENT = "main";
const SESSION = "morvane:u1:main:s1";
const session = { agentId: AGENT, sessionId: SESSION };

afterEach(() => void vi.useRealTimers());

async function device(steps: Step[], traits: DeviceTraits = {}) {
  const sessions = [{ agent: AGENT, id: SESSION }];
  const turns = [{ steps, repeat: true }];
  const home = await deviceForTest({ scenario: { name: "test", device: traits, sessions, turns } });
  const { host, port } = home.device;
  const address = (role: string) => {
    const flags = { v: "1", send_ack: "1", ...(role !== "transient-sender" && { resume_v2: "1" }) };
    const query = new URLSearchParams({ token: home.token, contract_version: "4", session_id: SESSION, ...flags });
    return Promise.resolve(`ws://${host}:${port}/ws/chat?${query.toString()}`);
  };
  return { home, address };
}

test("who comes first gets the next free slot; a lender gives way, a late comer gives up", async () => {
  vi.useFakeTimers();
  const slots = new TransientSlots();
  await Promise.all([1, 2, 3, 4].map(() => slots.acquire()));
  const order: string[] = [];
  const first = slots.acquire().then(() => order.push("first"));
  const late = expect(slots.acquire(10_000)).rejects.toThrow("acquisition timed out");
  const second = slots.acquire().then(() => order.push("second"));
  vi.advanceTimersByTime(10_000);
  await late;
  slots.release();
  await first;
  let isBusy = true;
  const stop = slots.lend({
    canSpare: () => !isBusy,
    giveUp: () => {
      stop();
      slots.release();
    },
  });
  slots.callIn();
  expect(order).toEqual(["first"]);
  isBusy = false;
  slots.callIn();
  await second;
  expect(order).toEqual(["first", "second"]);
  for (let waiting = 0; waiting < 32; waiting++) void slots.acquire();
  await expect(slots.acquire()).rejects.toThrow("queue limit reached");
});

test("a turn of another session is stopped over a socket of its own, which always goes again", async () => {
  const { home, address } = await device([{ say: "High tide ", hold: "mid" }, { say: "is at 14:10." }]);
  const watcher = home.open("chat", { session_id: SESSION });
  await watcher.send("chat.send", { turn_id: "turn-1", content: "tides", client_msg_id: "m-1" });
  await home.world.holds.held("mid");
  expect(await withTransientChatConnection(session, address, (client) => client.interrupt("turn-1"))).toBe(true);
  expect((await watcher.until("turn.end")).data["reason"]).toBe("interrupt");

  const nowhere = () => Promise.reject(new Error("no way"));
  for (let attempt = 0; attempt < 5; attempt++)
    await expect(withTransientChatConnection(session, nowhere, () => true)).rejects.toThrow("no way");
  // A socket that was refused opens nothing, and says so by what it sends.
  home.device.drop({ how: "cut", refuse: 1 });
  expect(await withTransientChatConnection(session, address, (client) => client.interrupt("turn-1"))).toBe(false);
});

test("a turn out of sight is sent and followed to its end, through a lost connection", async () => {
  const steps = [{ say: "High tide ", hold: "mid" }, { say: "is at 14:10." }];
  // Such an answer says nothing of the turn.
  const { home, address } = await device(steps, { notReady: 1 });
  const frames: ChatEvent[] = [];
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  const line = new BackgroundLine(address, (event) => {
    frames.push(event);
    if (event.type === "turn.end") resolve();
  });
  line.client.skipNextAutoResume(AGENT, SESSION);
  line.client.setSessionHint(AGENT, SESSION);
  await line.open(() => false);
  const turnId = line.client.sendChat({ content: "tides", clientMsgId: "m-1" });
  await home.world.holds.held("mid");
  await until(() => frames.some(({ type }) => type === "chat.send.ack"));
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  home.device.drop({ how: "cut" });
  await until(() => vi.getTimerCount() > 0);
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  await until(() => frames.some(({ type }) => type === "turn.resume.ack"));
  home.world.holds.release("mid");
  await ended;
  line.life.end();
  expect(line.client.isConnected()).toBe(false);
  const acks = frames
    .filter(({ type }) => type.endsWith(".ack"))
    .map(({ type, turn_id, data }) => [type, turn_id ?? data["turn_id"]]);
  expect(acks).toEqual([
    ["chat.send.ack", turnId],
    ["turn.resume.ack", turnId],
  ]);
});
