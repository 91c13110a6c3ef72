import { expect, onTestFinished, test } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { A, messagesOf, openChat } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import "../all-flows.ts";
import { onTurnEnd } from "../account-events/turns.ts";
import { getDeliveryReceiptForSession } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { getTurnIdForConv } from "../turns.ts";
import { applyResumeAnswer } from "./resume.ts";

test("an answer that nothing runs ends a turn only if it is younger than the turn", async () => {
  const session_id = "morvane:u1:main:a";
  onTestFinished(() => useChatStore.getState().scrub());
  const answer = (ts?: number) =>
    applyResumeAnswer(
      {
        type: "turn.resume.ack",
        ...(ts && { ts }),
        data: { ready: true, in_flight: false, session_id, agent_id: "main" },
      },
      { sessionId: session_id, by: "server" },
    );
  const runs = () => useChatStore.getState().turnIdBySession.has(session_id);
  useChatStore.setState({ turnIdBySession: new Map([[session_id, "t1"]]) });
  useTurnStateStore.getState().applyTurnStart({ session_id, turn_id: "t1", agent_id: "main", started_at: 20 });

  answer(19);
  await Promise.resolve();
  expect(runs()).toBe(true);
  // Its first words come right behind an answer without a time.
  answer();
  chatFlows.markTurnActivity("t1");
  await new Promise((resolve) => void setImmediate(resolve));
  expect(runs()).toBe(true);
  answer(30);
  await until(() => !runs());
});

test.each<[string, (words: number) => { seq?: number }]>([
  ["that of the word before", (seq) => ({ seq })],
  ["none", () => ({})],
  ["always the same", () => ({ seq: 0 })],
])("words that were taken back stay away when a turn is told again whose other frames' number is %s", (_, number) => {
  const [turn_id, sessionId] = ["t2", "morvane:u1:main:b"];
  onTestFinished(() => useChatStore.getState().scrub());
  const tell = (type: ChatEvent["type"], seq: { seq?: number }, data: object = {}) =>
    chatFlows.applyChatEvent({ type, turn_id, ...seq, data: { ...data } }, { sessionId, by: "server" });
  const tellAll = () => {
    for (const [at, text] of ["Low", "High"].entries()) {
      const item = { item_id: `i${at}`, index: at, kind: "text" };
      tell("text.reset", number(at));
      tell("item.started", number(at), item);
      tell("text.delta", { seq: at + 1 }, { ...item, text });
      if (at === 0) tell("item.completed", number(1), { ...item, text });
    }
    chatFlows.flushStreamBuffersNow();
    const [reply] = useChatStore.getState().messagesByConv[sessionId] ?? [];
    return reply?.activities?.map((row) => row.kind === "text" && row.visible !== false && row.text);
  };
  expect(tellAll()).toEqual([false, "High"]);
  tell("turn.resume.ack", {}, { ready: true, in_flight: true, turn_id, session_id: sessionId });
  expect(tellAll()).toEqual([false, "High"]);
});

test.each<[string, [ChatEvent["type"], Record<string, unknown>][]]>([
  ["goes on", []],
  ["begins anew", [["text.reset", {}]]],
])("a device that numbers nothing and tells a turn again doubles nothing; its text %s", (_, turning) => {
  const [turn_id, sessionId] = ["t3", "morvane:u1:main:c"];
  onTestFinished(() => useChatStore.getState().scrub());
  const tell = (type: ChatEvent["type"], data: Record<string, unknown> = {}) =>
    chatFlows.applyChatEvent({ type, turn_id, data }, { sessionId, by: "server" });
  const frames: [ChatEvent["type"], Record<string, unknown>][] = [
    ["turn.start", {}],
    ["reasoning.delta", { text: "Hm. " }],
    ["reasoning.delta", { text: "Hm. " }],
    ["tool.start", { call_id: "c1", name: "look" }],
    ["text.delta", { text: "High, " }],
    ...turning,
    ["text.delta", { text: "Low, " }],
    ["text.delta", { text: "low " }],
  ];
  const shown = () => {
    chatFlows.flushStreamBuffersNow();
    const [reply] = useChatStore.getState().messagesByConv[sessionId] ?? [];
    const thoughts = reply?.activities?.flatMap((row) => (row.kind === "thinking" ? [row.text] : []));
    return [thoughts, reply?.streamingContent];
  };
  for (const frame of frames) tell(...frame);
  const begin = turning.length > 0 ? "" : "High, ";
  expect(shown()).toEqual([["Hm. Hm. "], `${begin}Low, low `]);
  for (const more of ["and ", "lower."]) {
    tell("turn.resume.ack", { ready: true, in_flight: true, turn_id, session_id: sessionId });
    // What was said while nobody listened comes at the end.
    frames.push(["text.delta", { text: more }]);
    for (const frame of frames) tell(...frame);
  }
  expect(shown()).toEqual([["Hm. Hm. "], `${begin}Low, low and lower.`]);
});

test("what waits leaves when nothing runs any more, though the account's socket never told of the other turn's end", async () => {
  const { sent } = await openChat();
  useTurnStateStore.getState().applyTurnStart({ session_id: A, turn_id: "theirs", agent_id: "main", started_at: 20 });
  const message = { id: "m1", role: "user", content: "Hello", createdAt: "", userStatus: "queued" } as const;
  useChatStore.setState({ messagesByConv: { [A]: [message] }, messageQueue: { [A]: ["m1"] } });
  const answer = (ts: number) =>
    applyResumeAnswer(
      { type: "turn.resume.ack", ts, data: { ready: true, in_flight: false } },
      { sessionId: A, by: "server" },
    );
  answer(19);
  expect(messagesOf()).toEqual([message]);
  answer(30);
  await until(() => sent("content").includes("Hello"));
});

test("an answer that names a turn of which the account has heard the end doesn't take a message's place", async () => {
  const { device } = await openChat();
  device.drop({ how: "half-open" });
  await useChatStore.getState().sendMessage("Hello", "main");
  const own = getTurnIdForConv(A);
  const name = (turn_id: string) =>
    applyResumeAnswer(
      { type: "turn.resume.ack", data: { ready: true, in_flight: true, turn_id } },
      { sessionId: A, by: "server" },
    );
  onTurnEnd({ type: "turn.end", turn_id: "over", data: { session_id: A, agent_id: "main", reason: "stop" } });
  name("over");
  expect(getTurnIdForConv(A)).toBe(own);
  name("running");
  expect(getTurnIdForConv(A)).toBe("running");
});

test("the device decides what becomes of a message that was on its way when the page heard of another turn", async () => {
  const { device } = await openChat();
  device.drop({ how: "half-open" });
  const tell = (type: ChatEvent["type"], turn_id: string, data: object = {}) =>
    chatFlows.applyChatEvent({ type, turn_id, data: { session_id: A, ...data } }, { sessionId: A, by: "server" });
  const sendInto = async (running: string) => {
    await useChatStore.getState().sendMessage("Hello", "main");
    tell("turn.resume.ack", "", { ready: true, in_flight: true, turn_id: running });
    return messagesOf().findLast(({ role }) => role === "user");
  };
  const { turnId = "" } = (await sendInto("turn-1")) ?? {};
  tell("turn.end", "turn-1", { reason: "stop" });
  tell("turn.start", turnId);
  tell("turn.end", turnId, { reason: "stop", final_text: "Hi!" });
  expect(messagesOf().at(-1)).toMatchObject({ turnId, content: "Hi!" });

  const refused = await sendInto("turn-2");
  const data = { code: "turn_in_flight", active_turn_id: "turn-2", client_msg_id: refused?.clientMsgId };
  tell("error", refused?.turnId ?? "", data);
  expect(useChatStore.getState().messageQueue[A]).toEqual([refused?.id]);
  expect(getDeliveryReceiptForSession(A)).toBeUndefined();
});
