import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { t } from "#src/i18n/chat.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { blockForTurn } from "../delivery/blockers.ts";
import { armDeliveryReceipt, getDeliveryReceipt } from "../delivery/receipts.ts";
import { getDraft, useDraftStore } from "../drafts/index.ts";
import { rememberEndedTurn } from "../endings/ended-turns.ts";
import { chatFlows } from "../flows.ts";
import { referencePlaces } from "../reference-places.ts";
import { sendConsent } from "../send/consent.ts";
import { useChatStore } from "../store.ts";
import type { Message, QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { noteTurn } from "../turn-record.ts";
import { pendingTurnId, turnPatch } from "../turns.ts";

const A = "morvane:u1:main:a";
const chat = () => useChatStore.getState();
const statuses = () => (chat().messagesByConv[A] ?? []).map(({ id, userStatus }) => `${id} ${userStatus}`);
const queue = () => chat().messageQueue[A] ?? [];

const user = (id: string, more: Partial<Message> = {}): Message => ({
  id,
  role: "user",
  content: `Text of ${id}`,
  createdAt: "",
  userStatus: "queued",
  ...more,
});

/** A conversation in which these messages wait. Whatever leaves the queue is noted instead of sent. */
function waiting(...messages: Message[]): string[] {
  const left: string[] = [];
  vi.spyOn(chatFlows, "dispatchQueuedTurn").mockImplementation((_, message) => void left.push(message.id));
  useChatStore.setState({ messagesByConv: { [A]: messages }, messageQueue: { [A]: messages.map(({ id }) => id) } });
  return left;
}

beforeEach(() => chatForTest());
afterEach(() => void vi.restoreAllMocks());

test("one message leaves at a time, and one that didn't get out is the next again", () => {
  const left = waiting(user("m1"), user("m2"));
  expect([chatFlows.drainNextQueued(A), chatFlows.drainNextQueued(A)]).toEqual([true, false]);
  expect([left, queue(), chat().turnIdBySession.get(A), chat().isTyping]).toEqual([
    ["m1"],
    ["m2"],
    pendingTurnId("m1"),
    true,
  ]);
  chatFlows.releaseQueuedReservationAndRequeue(A, "m1");
  expect([queue(), chat().isTyping, left.length]).toEqual([["m1", "m2"], false, 1]);
});

test("what waits doesn't leave once the user has taken their yes to its model back", async () => {
  const { review } = sendConsent;
  onTestFinished(() => void (sendConsent.review = review));
  sendConsent.review = () => Promise.resolve(false);
  const messages = [user("m1"), user("m2")];
  useChatStore.setState({ messagesByConv: { [A]: messages }, messageQueue: { [A]: ["m1", "m2"] } });
  chatFlows.drainNextQueued(A);
  await expect.poll(statuses).toEqual(["m1 failed", "m2 failed"]);
});

test("what has waited for weeks doesn't leave by itself", () => {
  const long = { createdAt: new Date(Date.now() - 15 * 24 * 3_600_000).toISOString() };
  const left = waiting(user("m1", long), user("m2"), user("m3", long), user("m4"));
  expect([chatFlows.drainNextQueued(A), left, queue()]).toEqual([true, ["m2"], ["m4"]]);
  expect(statuses()).toEqual(["m4 queued", "m1 failed", "m3 failed", "m2 queued"]);
  waiting(user("m1", long));
  useChatStore.setState((state) => ({ ...turnPatch(state, A, null), pausedQueues: { [A]: true } }));
  expect([chatFlows.drainNextQueued(A), chatFlows.drainNextQueued(A, true)]).toEqual([false, true]);
});

test("what leaves the queue stands behind the answer that it has waited for", () => {
  waiting(user("m1", { userStatus: "read" }), user("m2"), user("m3"));
  useChatStore.setState({
    messagesByConv: { [A]: [...chat().messagesByConv[A]!, { ...user("r1"), role: "agent", userStatus: undefined }] },
    messageQueue: { [A]: ["m2", "m3"] },
  } as never);
  chatFlows.drainNextQueued(A);
  expect(chat().messagesByConv[A]?.map(({ id }) => id)).toEqual(["m1", "m3", "r1", "m2"]);
});

test("a message that leaves stays before those that still wait, and they fail in the order of the queue", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  useChatStore.setState({
    messagesByConv: { [A]: [user("m1"), user("m2"), user("m3"), user("m4")] },
    messageQueue: { [A]: ["m1", "m4", "m2", "m3"] },
  });
  chatFlows.drainNextQueued(A);
  expect(statuses()).toEqual(["m1 sending", "m2 queued", "m3 queued", "m4 queued"]);
  sentTurn("t1", "m1");
  chatFlows.failPendingDelivery("t1");
  expect(statuses()).toEqual(["m1 failed", "m4 failed", "m2 failed", "m3 failed"]);
});

test("a queue waits for whatever holds its conversation", () => {
  const turns = useTurnStateStore.getState();
  const [pause, steer] = [{ pausedQueues: { [A]: true } }, { steerPendingAt: 1, userStatus: "sending" as const }];
  const holders: [string, () => void, () => void][] = [
    ["paused", () => useChatStore.setState(pause), () => useChatStore.setState({ pausedQueues: {} })],
    [
      "runs elsewhere",
      () => void turns.applyTurnStart({ session_id: A, turn_id: "t1" }),
      // Nobody tells the account's state, but the turn is known to have ended.
      () => rememberEndedTurn("t1"),
    ],
    [
      "undecided steer",
      () => useChatStore.setState({ messagesByConv: { [A]: [user("m1", steer), user("m2")] } }),
      () => useChatStore.setState({ messagesByConv: { [A]: [user("m1"), user("m2")] } }),
    ],
  ];
  for (const [what, hold, release] of holders) {
    const left = waiting(user("m1"), user("m2"));
    hold();
    expect([what, chatFlows.drainNextQueued(A), queue()]).toEqual([what, false, ["m1", "m2"]]);
    release();
    expect([what, chatFlows.drainNextQueued(A), left]).toEqual([what, true, ["m1"]]);
    useChatStore.setState((state) => turnPatch(state, A, null));
  }
  const left = waiting(user("m1"));
  useChatStore.setState(pause);
  expect([chatFlows.drainNextQueued(A, true), left, chat().pausedQueues]).toEqual([true, ["m1"], {}]);
});

const report: Message = { id: "r1", role: "agent", content: "Rain.", createdAt: "", agentStatus: "done" };
const clearChat = () => chatFlows.clearHistoryGenerationArtifactsForSession(A, []);
test.each<[string, () => unknown, () => unknown]>([
  [
    "another client's turn ends",
    () => useTurnStateStore.getState().applyTurnStart({ session_id: A, turn_id: "t9" }),
    () => useTurnStateStore.getState().applyTurnEnd({ turn_id: "t9" }),
  ],
  ["another client clears the chat during its turn", () => blockForTurn(A, "t9"), clearChat],
  [
    "another client clears the chat before its answer has come",
    () => chatFlows.flushCronAfterWinnerTurn(A, "t9"),
    clearChat,
  ],
  [
    "the device has the conversation after all",
    () => useChatStore.setState({ historyLoadFailureByConv: { [A]: { unavailable: true } } }),
    () => useChatStore.setState({ historyLoadFailureByConv: {} }),
  ],
])("messages and reports go on by themselves when %s", async (_, hold, release) => {
  const left = waiting(user("m1"), user("m2"));
  useChatStore.setState({ pendingCronBySession: { [A]: [report] } });
  hold();
  await Promise.resolve();
  expect([chatFlows.drainNextQueued(A), left]).toEqual([false, []]);
  release();
  await Promise.resolve();
  expect([left, chat().pendingCronBySession]).toEqual([["m1"], {}]);
});

test("nothing leaves for a conversation that is being deleted, and all goes on where the device keeps it", async () => {
  const { device } = await chatForTest();
  vi.spyOn(console, "warn").mockReturnValue();
  const left = waiting(user("m1"));
  const refusal = { status: 403, json: { code: 403, msg: "no" } };
  device.fail(`DELETE /api/v1/chat/agents/main/sessions/${encodeURIComponent(A)}`, refusal);
  const deletion = chat().deleteChatSession("main", A);
  expect([chatFlows.drainNextQueued(A), left]).toEqual([false, []]);
  expect([await deletion, left]).toEqual([false, ["m1"]]);
});

test("a message that was put into a turn leaves with the queue unless the turn took it up", () => {
  const steered = { userStatus: "sent", steerTurnId: "t1", steerAckedAt: 1 } as const;
  const row = (id: string, phase: "admitted" | "applied") =>
    ({ kind: "steer", id, turnId: "t1", steerId: id, clientMsgId: id, text: "", phase }) as const;
  const host: Message = {
    id: "reply",
    role: "agent",
    content: "Done.",
    createdAt: "",
    turnId: "t1",
    activities: [row("m1", "applied"), row("m2", "admitted")],
  };
  const left = waiting(user("m1", steered), user("m2", steered), user("m3"));
  useChatStore.setState(({ messagesByConv }) => ({ messagesByConv: { [A]: [...(messagesByConv[A] ?? []), host] } }));
  chatFlows.drainNextQueued(A);
  expect([left, queue(), statuses()]).toEqual([
    ["m2"],
    ["m3"],
    ["m1 sent", "m3 queued", "reply undefined", "m2 queued"],
  ]);
});

test("what is taken back stands in its conversation's composer; what can't be kept there isn't taken back", () => {
  const quotes = Array.from({ length: 12 }, (_, at): QuotedRef => ({
    role: "user",
    text: `q${at}`,
    localMsgId: `q${at}`,
  }));
  const attachments = [{ type: "file", name: "a.txt" }];
  const onWarning = vi.fn<(text: string) => void>();
  onTestFinished(showNoticesWith({ info: onWarning, warning: onWarning, error: onWarning }));
  waiting(user("m1", { quotes, attachments }), user("m2"), user("m3"), user("m4", { steerPendingAt: 1 }));
  useChatStore.setState({ capabilitiesByConv: { [A]: { multipleQuotes: true } }, activeConversationId: null });
  useDraftStore.getState().setDraft(A, "typed");
  const file = chat().messagesByConv[A]![0]!.attachments![0]!;
  referencePlaces.set(file, "Text".length);
  chat().cancelQueuedMessage(A, "m1", { edit: true });
  expect(referencePlaces.get(file)).toBe("typed\nText".length);
  chat().cancelQueuedMessage(A, "m2", { restoreComposerState: true });
  expect(getDraft(A)).toBe("Text of m2\ntyped\nText of m1");
  expect([chat().pendingQuotesByConv[A]?.length, chat().quoteRestoreTruncatedByConv]).toEqual([10, { [A]: true }]);
  expect(onWarning.mock.calls.map(([text]) => text)).toEqual([t("chat:quote.noMore")]);
  expect(chat().pendingAttachments).toEqual(attachments);

  vi.spyOn(useDraftStore.getState(), "setDraft").mockReturnValue(false);
  chat().cancelQueuedMessage(A, "m3", { edit: true });
  chat().cancelQueuedMessage(A, "m4");
  expect([statuses(), queue()]).toEqual([
    ["m3 queued", "m4 queued"],
    ["m3", "m4"],
  ]);
  chat().cancelQueuedMessage(A, "m3");
  expect(queue()).toEqual(["m4"]);
});

test.each([
  ["a device that takes one", false, ["a"], ["b"], ["a"], 1],
  ["one that takes several", true, ["a"], ["b"], ["a", "b"], 0],
  ["what is quoted already", false, ["a"], ["a"], ["a"], 0],
])("quotes come back beside others, for %s", (_, multipleQuotes, chosen, returning, left, warnings) => {
  const quotesOf = (ids: string[], text: string) =>
    ids.map((localMsgId) => ({ role: "user", text, localMsgId }) as const);
  const warning = vi.fn<(text: string) => void>();
  onTestFinished(showNoticesWith({ info: warning, warning, error: warning }));
  waiting(user("m1", { quotes: quotesOf(returning, "then") }));
  useChatStore.setState({
    capabilitiesByConv: { [A]: { multipleQuotes } },
    pendingQuotesByConv: { [A]: quotesOf(chosen, "now") },
  });
  chat().cancelQueuedMessage(A, "m1", { edit: true });
  expect(chat().pendingQuotesByConv[A]?.map(({ localMsgId }) => localMsgId)).toEqual(left);
  expect(warning).toHaveBeenCalledTimes(warnings);
});

test("no part of a long text is lost on its way back into the composer", () => {
  const long = "long ".repeat(24_000);
  waiting(user("m1", { content: long }), user("m2"));
  chat().cancelQueuedMessage(A, "m1", { edit: true });
  chat().cancelQueuedMessage(A, "m2", { edit: true });
  expect([getDraft(A) === long, queue()]).toEqual([true, ["m2"]]);
});

test("a message that lost its place gets one, as long as there is room", () => {
  waiting(...Array.from({ length: 20 }, (_, at) => user(`m${at}`)));
  chat().cancelQueuedMessage(A, "m0");
  useChatStore.setState(({ messagesByConv }) => ({
    messagesByConv: {
      [A]: [...(messagesByConv[A] ?? []), user("lost"), user("more"), user("gone", { userStatus: "failed" })],
    },
  }));
  for (const id of ["gone", "lost", "more"]) chat().restoreQueuedMessage(A, id);
  expect([queue().length, queue().at(-1)]).toEqual([20, "lost"]);
  chat().moveQueuedMessage(A, "lost", "m1");
  expect(queue().slice(0, 2)).toEqual(["lost", "m1"]);
});

test("refused replies wait behind the others, or fail and leave the turn alone", () => {
  const answer = { kind: "answer", turnId: "t1", questionItemId: "i1" } as const;
  waiting(user("m1"));
  useChatStore.setState((state) => ({
    ...turnPatch(state, A, "t1"),
    messagesByConv: {
      [A]: [
        user("m1"),
        user("m2", { userStatus: "sent" }),
        user("m3", { userStatus: "sending", outboundIntent: answer }),
      ],
    },
  }));
  expect(["m2", "m3", "m2", ""].map((id) => chatFlows.requeueRejectedReply(id))).toEqual([true, true, false, false]);
  expect(queue()).toEqual(["m1", "m2", "m3"]);
  useChatStore.setState({ messagesByConv: { [A]: [user("m3", { userStatus: "sent", outboundIntent: answer })] } });
  expect([chatFlows.failRejectedReply("m3"), queue()]).toEqual([true, ["m1", "m2"]]);
  expect([statuses(), chat().messagesByConv[A]?.[0]?.outboundIntent, chat().turnIdBySession.get(A)]).toEqual([
    ["m3 failed"],
    answer,
    "t1",
  ]);
});

test("what stands behind a remark leaves, too, when the device refuses that only after the turn's end", () => {
  const outboundIntent = { kind: "steer", turnId: "t1" } as const;
  const remark = user("m1", { userStatus: "sending", steerPendingAt: 1, steerTurnId: "t1", outboundIntent });
  const left = waiting(remark, user("m2"));
  expect(chatFlows.drainNextQueued(A)).toBe(false);
  const refusal = { type: "error", data: { client_msg_id: "m1", code: "agent_unavailable" } } as const;
  chatFlows.applyChatEvent(refusal, { sessionId: A, by: "server" });
  expect([statuses(), left]).toEqual([["m1 failed", "m2 queued"], ["m2"]]);
});

test.each([
  ["turn", { turn_id: "t1", data: {} }],
  ["message", { data: { client_msg_id: "m2" } }],
  ["turn and message", { turn_id: "t1", data: { client_msg_id: "m2" } }],
])("a remark that came too late keeps its place in the queue, where the device names its %s", (_name, named) => {
  const outboundIntent = { kind: "steer", turnId: "t1" } as const;
  waiting(user("m1"), user("m2", { userStatus: "sending", steerPendingAt: 1, steerTurnId: "t1", outboundIntent }));
  useChatStore.setState((state) => turnPatch(state, A, "t1"));
  const refusal = { type: "error", ...named, data: { ...named.data, code: "steer_unavailable" } } as const;
  chatFlows.applyChatEvent(refusal, { sessionId: A, by: "server" });
  expect([statuses(), queue()]).toEqual([
    ["m1 queued", "m2 queued"],
    ["m1", "m2"],
  ]);
});

const sentTurn = (turnId: string, msgId: string) => {
  noteTurn(turnId, { owner: { convId: A, agentId: "main", msgId } });
  useChatStore.setState((state) => turnPatch(state, A, turnId));
  const receipt = { turnId, agentId: "main", sessionId: A, convId: A, userMsgId: msgId, clientMsgId: msgId };
  return armDeliveryReceipt(receipt, chatFlows.onDeliveryReceiptTimeout);
};

test("an acknowledgement that names only its message proves that one, whatever else is on its way there", () => {
  waiting(user("m1", { userStatus: "sending" }), user("m2", { userStatus: "sending" }));
  for (const at of [1, 2]) sentTurn(`t${at}`, `m${at}`);
  const data = { accepted: true, client_msg_id: "m2" };
  chatFlows.applyChatEvent({ type: "chat.send.ack", data }, { sessionId: A, by: "server" });
  expect(statuses()).toEqual(["m1 sending", "m2 sent"]);
});

test("who loses the race for a conversation is the next one, once the winner is over", () => {
  const left = waiting(user("m1", { userStatus: "sending" }), user("m2"));
  useChatStore.setState({ messageQueue: { [A]: ["m2"] } });
  sentTurn("t1", "m1");
  expect(chatFlows.settleTurnLoser("t1", "morvane:u1:main:other", "t9", "queued")).toBe(false);
  expect([1, 2].map(() => chatFlows.settleTurnLoser("t1", A, "t9", "queued"))).toEqual([true, false]);
  expect([queue(), statuses(), chatFlows.drainNextQueued(A)]).toEqual([
    ["m1", "m2"],
    ["m1 queued", "m2 queued"],
    false,
  ]);

  const listed = (...turnIds: string[]) => chatFlows.releaseAbsentConcurrentTurnBlockers(new Set(turnIds)).length;
  expect([listed(), listed("t9"), listed(), listed()]).toEqual([0, 0, 0, 1]);
  expect([chatFlows.drainNextQueued(A), left]).toEqual([true, ["m1"]]);
});

test("who loses against a turn that isn't named tries again later", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const left = waiting(user("m1", { userStatus: "sending" }));
  useChatStore.setState({ messageQueue: {} });
  sentTurn("t1", "m1");
  expect([chatFlows.settleTurnLoser("t1", A, undefined, "queued"), queue()]).toEqual([true, ["m1"]]);
  await vi.advanceTimersByTimeAsync(9900);
  expect(left).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  expect(left).toEqual(["m1"]);
});

test("a repeated message goes on with the turn that its first copy started, unless that is another's", () => {
  waiting(user("m1", { userStatus: "sending" }));
  sentTurn("t2", "m1");
  noteTurn("t0", { owner: { convId: A, agentId: "main", msgId: "m0" } });
  chatFlows.endTurn(A, "t1", "completed");
  expect(["t0", "t1"].map((first) => chatFlows.adoptDuplicateSendTurn("t2", first, A, "m1"))).toEqual([false, true]);
  expect([chat().turnIdBySession.get(A), getDeliveryReceipt("t1")?.userMsgId]).toEqual(["t1", "m1"]);
  expect(chat().messagesByConv[A]?.[0]?.turnId).toBe("t1");
  expect([chatFlows.confirmPendingDelivery("t1", { sessionId: A }), statuses()]).toEqual([true, ["m1 sent"]]);
});

test("what can't be proven fails with what waits behind it; beside another turn it fails alone", () => {
  waiting(user("m1", { userStatus: "sending" }), user("m2"));
  useChatStore.setState({ messageQueue: { [A]: ["m2"] } });
  sentTurn("t1", "m1");
  expect([chatFlows.failPendingDelivery("t1"), chatFlows.failPendingDelivery("t1")]).toEqual([true, false]);
  expect([statuses(), queue(), chat().isTyping]).toEqual([["m1 failed", "m2 failed"], [], false]);

  waiting(user("m3", { userStatus: "sending" }), user("m4"));
  useChatStore.setState({ messageQueue: { [A]: ["m4"] } });
  sentTurn("t3", "m3");
  useChatStore.setState((state) => turnPatch(state, A, "t4"));
  expect([chatFlows.failPendingDelivery("t3"), statuses(), queue()]).toEqual([
    true,
    ["m3 failed", "m4 queued"],
    ["m4"],
  ]);
});
