import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { ChatFrameType } from "#shared/chat-protocol.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { getDraft } from "../drafts/index.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { turnFeedback } from "../turn-feedback.ts";
import { noteTurn } from "../turn-record.ts";
import { turnPatch } from "../turns.ts";
import { isTurnCancelling, subscribeTurnCancelling } from "./cancelling.ts";
import { rememberRetractedTurn, removeRetractedSnapshotMessages } from "./retracted-turns.ts";

const A = "morvane:u1:main:a";
const B = "morvane:u1:main:b";
const chat = () => useChatStore.getState();
const user = (id: string, more: Partial<Message> = {}): Message => {
  return { id, role: "user", content: `Text of ${id}`, createdAt: "", userStatus: "queued", ...more };
};
const reply = (turnId: string, more: Partial<Message> = {}): Message => {
  return { id: `reply-${turnId}`, role: "agent", content: "", createdAt: "", agentStatus: "thinking", turnId, ...more };
};

beforeEach(() => void vi.spyOn(console, "warn").mockReturnValue());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("after Stop a turn ends here if the device doesn't end it, and the button knows meanwhile", () => {
  vi.useFakeTimers();
  const [changed, bailout] = [vi.fn(), vi.fn()];
  const stop = subscribeTurnCancelling(changed);
  chatFlows.markTurnCancelling("t1", bailout);
  vi.advanceTimersByTime(9000);
  chatFlows.markTurnCancelling("t1", bailout);
  vi.advanceTimersByTime(9999);
  expect([isTurnCancelling("t1"), changed.mock.calls.length, bailout.mock.calls.length]).toEqual([true, 1, 0]);
  vi.advanceTimersByTime(1);
  expect(bailout).toHaveBeenCalledOnce();
  chatFlows.markTurnCancelling("t2", bailout);
  for (const turnId of ["t1", "t2"]) chatFlows.endTurn(A, turnId, "completed");
  vi.advanceTimersByTime(60_000);
  expect([isTurnCancelling("t1"), changed.mock.calls.length, bailout.mock.calls.length]).toEqual([false, 4, 1]);
  stop();
});

test.each<[string, () => unknown]>([
  ["ended", () => chatFlows.releaseCurrentTurnAndDrain(A, "t1")],
  ["was silent for too long", () => chatFlows.reclaimStaleTurnForConv(A)],
])("what the chat says of a message stays, although the turn before it had been coming back when it %s", (_, end) => {
  vi.useFakeTimers();
  // A conversation of another test may have ended late.
  chat().scrub();
  onTestFinished(() => chat().scrub());
  useChatStore.setState((state) => turnPatch(state, A, "t1"));
  chatFlows.markStreamRecoveringIfHidden(A, "t1");
  end();
  turnFeedback.setTurnFeedback("t2", A, "accepted_waiting");
  vi.advanceTimersByTime(30_000);
  expect([...chat().feedbackPhaseByTurn.keys()]).toEqual(["t2"]);
});

test("a message that is taken back before the answer began stands in the composer, and stays away", async () => {
  const stored = { agent: "main", id: A, turns: [{ user: "Tides?", steps: [{ end: "interrupt" as const }] }] };
  await chatForTest({ sessions: [stored] });
  await chat().loadChatSessionHistory("main", A);
  const [question] = chat().messagesByConv[A] ?? [];
  const turnId = question?.turnId ?? "";
  noteTurn(turnId, { owner: { convId: A, agentId: "main", msgId: question?.id ?? "" } });
  const [sent, chosenSince] = ["chart.pdf", "boots.txt"].map((name) => ({ type: "file", name, url: "" }));
  useChatStore.setState({
    messagesByConv: { [A]: [{ ...question!, attachments: [sent!] }] },
    pendingAttachments: [chosenSince!],
  });
  expect(chatFlows.retractTurn(A, turnId)).toBe(true);
  expect([chat().messagesByConv[A], getDraft(A)]).toEqual([[], "Tides?"]);
  expect(chat().pendingAttachments).toEqual([chosenSince, sent]);
  for (const forceTail of [true, false]) await chat().loadChatSessionHistory("main", A, { forceTail });
  expect(chat().messagesByConv[A]).toEqual([]);
});

test("what the device still tells of a message that was taken back doesn't bring it back, unless it was answered", async () => {
  const said = () => chat().messagesByConv[A]?.map(({ content }) => content);
  await chatForTest({ sessions: [{ agent: "main", id: A, turns: [{ user: "Tides?", steps: [{ say: "High." }] }] }] });
  await chat().loadChatSessionHistory("main", A);
  const answered = chat().messagesByConv[A]?.[0]?.turnId ?? "";
  const tell = (turn_id: string, type: ChatFrameType, data = {}) =>
    chatFlows.applyChatEvent({ type, turn_id, data }, { sessionId: A, by: "server" });

  rememberRetractedTurn({ convId: A, turnId: "t1", minHistoryId: 0 });
  tell("t1", "message.appended", { kind: "message", msg_id: 700, role: "user", content: "Boots?" });
  // Another window may hear of the turn only now.
  tell("t1", "typing.start");
  expect(chat().turnIdBySession.get(A)).toBe("t1");
  tell("t1", "turn.end", { reason: "interrupt" });
  expect([said(), chat().turnIdBySession.size]).toEqual([["Tides?", "High."], 0]);

  rememberRetractedTurn({ convId: A, turnId: answered, minHistoryId: 0 });
  useChatStore.setState({ messagesByConv: { [A]: [] } });
  tell(answered, "message.appended", { kind: "message", msg_id: 701, role: "assistant", content: "High." });
  expect(said()).toEqual([]);
  await until(() => said()?.length === 2);
});

test("what was taken back is found by its turn or its text, unless it was answered after all", async () => {
  await chatForTest();
  const retract = (turnId: string, userContent = "") =>
    rememberRetractedTurn({ convId: A, turnId, minHistoryId: 5, userContent });
  retract("t1");
  retract("t2", "Text of hist-7");
  retract("t3");
  const kept = [user("hist-4", { content: "Text of hist-7" }), user("hist-9", { turnId: "t3" })];
  const answer = reply("t3", { content: "High." });
  const old = [user("hist-5", { turnId: "t1" }), reply("t1"), user("hist-7"), { ...reply(""), turnId: undefined }];
  const messages = [...kept, answer, ...old] as Message[];
  expect(removeRetractedSnapshotMessages(A, messages)).toEqual([...kept, answer]);
  expect(removeRetractedSnapshotMessages(B, messages)).toBe(messages);
  const isHidden = (turnId: string) =>
    removeRetractedSnapshotMessages(A, [user(`hist-1${turnId.slice(1)}`, { turnId })] as Message[]).length === 0;
  expect(["t1", "t2", "t3"].map(isHidden)).toEqual([true, true, false]);

  storage.setObject(STORAGE_KEYS.retractedTurns, { scope: "another account", records: [] });
  expect(isHidden("t1")).toBe(false);
  chatFlows.clearAllRetractedTurns();
  expect(storage.contains(STORAGE_KEYS.retractedTurns)).toBe(false);
});

test("a turn that was heard before the clock was set back is let go of as soon as any other", async () => {
  await chatForTest();
  const now = Date.now();
  useChatStore.setState((state) => turnPatch(state, A, "t1"));
  chatFlows.markTurnActivity("t1", now + 7_200_000);
  chatFlows.markSessionResumed(A, now + 7_200_000);
  const isOver = (afterMs: number) => chatFlows.reclaimStaleTurnIfTimedOut(A, now + afterMs);
  expect([0, 899_000, 900_000].map(isOver)).toEqual([false, false, true]);
});

test("a turn that was silent for a quarter of an hour lets go of its conversation, unless it waits for the user", async () => {
  await chatForTest();
  const now = Date.now();
  useChatStore.setState((state) => ({
    ...turnPatch(state, A, "t1"),
    messagesByConv: { [A]: [reply("t1", { streamingContent: "High ti" }), user("m1")] },
    messageQueue: { [A]: ["m1"] },
  }));
  expect(chatFlows.reclaimStaleTurnIfTimedOut(A, now + 890_000)).toBe(false);
  chatFlows.markTurnActivity("t1", now);
  chatFlows.markSessionResumed(A, now + 1000);
  expect(chatFlows.reclaimStaleTurnIfTimedOut(A, now + 900_000)).toBe(false);
  const [host, ...others] = chat().messagesByConv[A] ?? [];
  const asks = { ...(host as Message), awaitingClarify: { clarifyId: "c" } };
  useChatStore.setState({ messagesByConv: { [A]: [asks, ...others] } });
  expect(chatFlows.reclaimStaleTurnIfTimedOut(A, now + 9_000_000)).toBe(false);
  useChatStore.setState({ messagesByConv: { [A]: [host as Message, ...others] } });
  expect(chatFlows.reclaimStaleTurnIfTimedOut(A, now + 901_000)).toBe(true);
  expect([chat().messageQueue, chat().isTyping]).toEqual([{}, false]);
  expect(chat().messagesByConv[A]).toMatchObject([
    { content: "High ti", agentStatus: "done" },
    { id: "m1", userStatus: "failed" },
  ]);
});
