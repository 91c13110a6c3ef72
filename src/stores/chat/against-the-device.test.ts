import { afterEach, expect, test } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { useDelegationStateStore } from "./delegation-state.ts";
import { clearAllChatSendAckEvidence, mergeChatSendAckEvidence } from "./delivery/ack-evidence.ts";
import { normalizeChatSendAck } from "./delivery/acknowledgements.ts";
import { useTurnStateStore } from "./turn-state.ts";

const SESSION = "morvane:u1:main:s1";
let home: TestClient;

afterEach(async () => {
  await home.close();
  useTurnStateStore.getState().reset();
  useDelegationStateStore.getState().reset();
  clearAllChatSendAckEvidence();
});

async function start(steps: Step[]) {
  const sessions = [{ agent: "main", id: SESSION }];
  home = await TestClient.start({ scenario: { name: "test", sessions, turns: [{ steps, repeat: true }] } });
  const events = home.open("events");
  await events.until("turn.snapshot");
  return { events, chat: home.open("chat", { session_id: SESSION }) };
}

const send = (turn_id: string) => ({ turn_id, content: "tides", client_msg_id: "m-1" });

test("a message that is sent twice is proven twice and ran once", async () => {
  const { chat } = await start([{ say: "High." }]);
  await chat.send("chat.send", send("turn-1"));
  await chat.until("turn.end");
  await chat.send("chat.send", send("turn-2"));
  await chat.until("chat.send.ack", ({ turn_id }) => turn_id === "turn-2");
  const proofs = chat.frames.flatMap((frame) => {
    const evidence = frame.type === "chat.send.ack" ? normalizeChatSendAck(frame) : null;
    return evidence ? [mergeChatSendAckEvidence(evidence)?.evidence] : [];
  });
  expect(proofs).toMatchObject([
    { normalizedStatus: "accepted", turnId: "turn-1", sessionId: SESSION, clientMsgId: "m-1" },
    { normalizedStatus: "completed", turnId: "turn-2", duplicateOf: "turn-1" },
  ]);
});

test("the account hears of a running turn and of the tasks that it hands on", async () => {
  const team: Step = { delegate: [{ goal: "Read" }, { goal: "Write", status: "failed" }] };
  const { events, chat } = await start([team, { hold: "mid" }, { say: "High." }]);
  await chat.send("chat.send", send("turn-1"));
  await home.world.holds.held("mid");
  const late = home.open("events");
  const snapshot = await late.until("turn.snapshot");
  const turns = useTurnStateStore.getState();
  turns.applyTurnSnapshot(snapshot.data["active"]);
  expect([...useTurnStateStore.getState().turnIdToSession]).toEqual([["turn-1", SESSION]]);

  home.world.holds.release("mid");
  const end = await events.until("turn.end");
  turns.reset();
  const entered = events.frames
    .filter(({ type }) => type === "turn.start")
    .map((frame) => turns.applyTurnStart(scoped(frame)));
  expect(entered).toEqual([true]);
  turns.applyTurnEnd(scoped(end));
  expect(useTurnStateStore.getState().turnStateBySession.size).toBe(0);

  for (const frame of events.frames) {
    if (frame.type === "delegation.status")
      useDelegationStateStore.getState().applyStatusEvent(scoped(frame), frame.ts);
  }
  const batch = useDelegationStateStore.getState().delegationsBySession.get(SESSION);
  expect([...(batch?.tasks.values() ?? [])].map(({ goal, status }) => `${goal}: ${status}`)).toEqual([
    "Read: completed",
    "Write: failed",
  ]);
});

test("whoever is at work is told apart from those who had the same numbers before", async () => {
  const first: Step = { delegate: [{ goal: "Read" }, { goal: "Write" }] };
  const { events, chat } = await start([first, { delegate: [{ goal: "Check", hold: "checking" }] }]);
  await chat.send("chat.send", send("turn-1"));
  await events.until("delegation.status", ({ goal }) => goal === "Check");
  for (const frame of events.frames)
    if (frame.type === "delegation.status")
      useDelegationStateStore.getState().applyStatusEvent(scoped(frame), frame.ts);
  const { tasks } = useDelegationStateStore.getState().delegationsBySession.get(SESSION)!;
  expect([...tasks.values()].map(({ goal, status }) => `${goal}: ${status}`)).toEqual(["Check: running"]);
  home.world.holds.release("checking");
});

const scoped = ({ turn_id, data }: ChatEvent) => ({ ...data, ...(turn_id && { turn_id }) });
