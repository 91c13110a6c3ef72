import { afterEach, expect, test, vi } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { attachTurnObserver, notifyTurnObserver, registerPendingTurnObserver, takeTurnObserver } from "./observers.ts";
import { findReplyRetryInput } from "./reply-retry.ts";
import { emptyChatState } from "./state.ts";
import { useChatStore } from "./store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { turnFeedback as chat } from "./turn-feedback.ts";
import { forgetTurns } from "./turn-record.ts";
import { pendingTurnId } from "./turns.ts";

afterEach(() => {
  forgetTurns();
  vi.restoreAllMocks();
  vi.useRealTimers();
  useChatStore.setState(emptyChatState());
});

const event = (type: ChatEvent["type"], reason?: string): ChatEvent => ({ type, turn_id: "t", data: { reason } });

test.each([
  [event("turn.end", "interrupt"), "interrupted"],
  [event("turn.end", "error"), "error"],
  [event("turn.end", "length"), "completed"],
  [event("error"), "error"],
])("an observer sees its turn to the end, whatever it does wrong itself: %j", (end, reason) => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const seen: string[] = [];
  const onClosed = vi.fn();
  const onEvent = ({ type }: ChatEvent) => {
    seen.push(type);
    throw new Error("mine");
  };
  attachTurnObserver("t", { onEvent, onClosed });
  for (const one of [event("text.delta"), { ...event("text.delta"), turn_id: "other" }, end, event("text.delta")]) {
    notifyTurnObserver(one);
  }
  expect([seen, onClosed.mock.calls]).toEqual([["text.delta", end.type], [[reason]]]);
  expect(warn).toHaveBeenCalledTimes(2);
});

test("whoever is replaced, crowded out, uninterested or reset is told that it stopped", () => {
  const told: string[] = [];
  const observer = (name: string, signal?: AbortSignal) => ({
    onClosed: (reason: string) => told.push(`${name} ${reason}`),
    ...(signal && { signal }),
  });
  const interest = new AbortController();
  registerPendingTurnObserver("m", observer("first"));
  registerPendingTurnObserver("m", observer("second"));
  attachTurnObserver("t", takeTurnObserver(pendingTurnId("m")));
  attachTurnObserver("t", observer("third", interest.signal));
  interest.abort();
  attachTurnObserver("t", observer("late", interest.signal));
  expect(told.splice(0)).toEqual(["first stopped", "second stopped", "third stopped", "late stopped"]);

  for (let turn = 0; turn <= 256; turn++) attachTurnObserver(`t${turn}`, observer(`t${turn}`));
  expect(told.splice(0)).toEqual(["t0 stopped"]);
  forgetTurns();
  expect(told).toHaveLength(256);
});

const row = (id: string, role: Message["role"], turnId?: string, more: Partial<Message> = {}): Message => ({
  id,
  role,
  content: "",
  createdAt: "",
  ...(turnId && { turnId }),
  ...more,
});
const CONV = "morvane:u1:owner:s";
const state = () => useChatStore.getState();

test("feedback keeps its start, its place and its first words until the device names the turn", () => {
  vi.useFakeTimers({ now: 1000 });
  useChatStore.setState({ messagesByConv: { [CONV]: [row("m1", "user", undefined, { content: "Hello" })] } });
  const all = () => [...state().feedbackPhaseByTurn.values()];
  expect([
    chat.setTurnFeedback("t".repeat(513), CONV, "preparing"),
    chat.setTurnFeedback("t", "", "preparing"),
  ]).toEqual([false, false]);
  chat.setTurnFeedback("pending-m1", null, "preparing", "why", "a", "Hi");
  vi.setSystemTime(2000);
  chat.setTurnFeedback("pending-m1", CONV, "accepted_waiting", undefined, "b", "Bye");
  const kept = { anchorUserMsgId: "m1", convId: CONV, agentId: "a", phase: "accepted_waiting", startedAt: 1000 };
  expect(all()).toEqual([{ ...kept, turnId: "pending-m1", displayContent: "Hi" }]);
  chat.rekeyTurnFeedback("pending-m1", "t1", "other");
  chat.rekeyTurnFeedback("pending-m1", "t1", CONV);
  expect(all()).toEqual([{ ...kept, turnId: "t1", displayContent: "Hi" }]);

  chat.setTurnFeedback("pending-m1", CONV, "preparing");
  chat.rekeyTurnFeedback("pending-m1", "t2", CONV);
  expect(all()[1]).toMatchObject({ turnId: "t2", agentId: "owner", displayContent: "Hello" });
});

test("clearing takes what it names and leaves the state alone when there is nothing", () => {
  chat.setTurnFeedback("t1", null, "preparing", undefined, "a");
  chat.setTurnFeedback("t2", CONV, "preparing");
  chat.setTerminalPaintProjection("t2", CONV, "done");
  const before = state();
  chat.clearProvisionalTurnFeedbackForAgent("b");
  chat.clearTerminalPaintProjectionsForConv("other");
  expect(chat.clearProvisionalTurnFeedback("t2", "owner")).toBe(false);
  expect(state().feedbackPhaseByTurn).toBe(before.feedbackPhaseByTurn);
  expect(state().terminalPaintByTurn).toBe(before.terminalPaintByTurn);
  expect(chat.clearProvisionalTurnFeedback("t1", "a")).toBe(true);
  chat.clearTurnFeedbackForConv(CONV);
  chat.clearTerminalPaintProjection("t2");
  expect([state().feedbackPhaseByTurn.size, state().terminalPaintByTurn.size]).toEqual([0, 0]);
  for (let turn = 0; turn <= 256; turn++) chat.setTurnFeedback(`t${turn}`, CONV, "preparing");
  expect([...state().feedbackPhaseByTurn.keys()].slice(0, 1)).toEqual(["t1"]);
});

const reply = row("r", "agent", "t");
const steer = row("st", "user", "t", { outboundIntent: { kind: "steer", turnId: "t" } });

test.each<[string, Message[], string | undefined]>([
  [
    "the message that started the turn",
    [row("q", "user", "t"), steer, row("a", "user", "t", { replyToItemId: "i" })],
    "q",
  ],
  ["none of two that may have", [row("q", "user", "t"), row("q2", "user", "t")], undefined],
  ["the noted owner without turn", [row("other", "user"), row("h", "user", undefined, { clientMsgId: "owner" })], "h"],
  ["no hidden message", [row("q", "user", "t", { visible: false })], undefined],
])("a reply is asked again with %s", (_, messages, expected) => {
  const ownerOf = () => ({ convId: "s", agentId: "main", msgId: "owner" });
  expect(findReplyRetryInput([...messages, reply], messages.length, "s", ownerOf)?.id).toBe(expected);
});

test("a reply without turn is asked again with the message before it", () => {
  const messages = [row("q", "user"), row("r", "agent"), row("r2", "agent")];
  expect([1, 2].map((at) => findReplyRetryInput(messages, at, "s", () => undefined)?.id)).toEqual(["q", undefined]);
});
