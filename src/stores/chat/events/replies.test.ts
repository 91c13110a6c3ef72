import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { t } from "#src/i18n/chat.ts";
import { recordQuestionEvents } from "#src/services/tracking/record-questions.ts";
import "../all-flows.ts";
import type { InboundReplyAck } from "../delivery/acknowledgements.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { turnPatch } from "../turns.ts";

const A = "morvane:u1:main:a";
const messages = () => useChatStore.getState().messagesByConv[A] ?? [];
const user = (more: Partial<Message> = {}): Message => ({
  id: "m1",
  role: "user",
  content: "Sylt",
  createdAt: "",
  userStatus: "sending",
  ...more,
});
const show = (...shown: Message[]) => useChatStore.setState({ messagesByConv: { [A]: shown } });
const told = (more: Partial<InboundReplyAck> = {}): InboundReplyAck => ({
  clientMsgId: "m1",
  turnId: "t1",
  outcome: "answered_clarify",
  accepted: true,
  duplicate: false,
  ...more,
});

afterEach(() => useChatStore.getState().scrub());

test("an answer and its stored row are one message, whichever comes first", () => {
  const stored = user({ id: "hist-7", userStatus: "sent" });
  show(user());
  chatFlows.adoptInboundReplyBubble(told({ messageId: 7, hostTurnId: "t1", replyToItemId: "i1" }));
  expect(messages()).toMatchObject([{ id: "m1", userStatus: "sent", turnId: "t1", replyToItemId: "i1" }]);
  expect(messages()[0]?.historySources?.rowIds).toEqual(["hist-7"]);
  show(stored, user());
  chatFlows.adoptInboundReplyBubble(told({ messageId: 7 }));
  expect(messages()).toEqual([stored]);
});

test("a question waits until its answer is confirmed, and an answer that comes twice changes that once", () => {
  const awaitingApproval = { approvalId: "a", pendingReplyIds: ["m1", "m2"] };
  const host: Message = { id: "r", role: "agent", content: "", createdAt: "", turnId: "t1", awaitingApproval };
  const wait = () => messages()[0]?.awaitingApproval;
  show(host, user(), user({ id: "m2" }));
  chatFlows.adoptInboundReplyBubble(told({ outcome: "unmatched_approval", duplicate: true }));
  expect(wait()).toEqual(awaitingApproval);
  const heard = vi.fn<(text: string) => void>();
  onTestFinished(showNoticesWith({ info: heard, warning: heard, error: heard }));
  for (let times = 0; times < 2; times++) chatFlows.adoptInboundReplyBubble(told({ outcome: "unmatched_approval" }));
  expect(wait()).toEqual({ approvalId: "a", lastReplyOutcome: "unmatched_approval", pendingReplyIds: ["m2"] });
  expect(heard.mock.calls.map(([text]) => text)).toEqual([t("chat:answerTooLate")]);
  chatFlows.adoptInboundReplyBubble(told({ clientMsgId: "m2", outcome: "answered_approval" }));
  expect([wait(), messages().map(({ userStatus }) => userStatus)]).toEqual([undefined, [undefined, "sent", "sent"]]);
});

test("an answer that was refused ends the wait when it is given again, under the same id", () => {
  const awaitingApproval = { approvalId: "a", pendingReplyIds: ["m1"] };
  show({ id: "r", role: "agent", content: "", createdAt: "", turnId: "t1", awaitingApproval }, user());
  chatFlows.adoptInboundReplyBubble(told({ outcome: "unmatched_approval", accepted: false }));
  expect(messages()).toMatchObject([{ awaitingApproval: { approvalId: "a" } }, { userStatus: "failed" }]);
  chatFlows.adoptInboundReplyBubble(told({ outcome: "answered_approval" }));
  expect([messages()[0]?.awaitingApproval, messages()[1]?.userStatus]).toEqual([undefined, "sent"]);
});

test("a remark that the running turn has taken keeps its place until the turn takes it up", () => {
  const steer = { outboundIntent: { kind: "steer", turnId: "t1" }, steerTurnId: "t1", steerPendingAt: 1 } as const;
  show(user(steer));
  useChatStore.setState((state) => ({ ...turnPatch(state, A, "t1"), messageQueue: { [A]: ["m1"] } }));
  chatFlows.adoptInboundReplyBubble(told({ outcome: "steer", messageId: 9 }));
  const [message] = messages();
  expect([message?.id, message?.userStatus, message?.steerTurnId, message?.steerPendingAt]).toEqual([
    "m1",
    "sent",
    "t1",
    undefined,
  ]);
  expect(useChatStore.getState().messageQueue[A]).toEqual(["m1"]);
});

test("a remark that the running turn doesn't take is the user's to send as a message of its own", () => {
  const steer = { outboundIntent: { kind: "steer", turnId: "t1" }, steerTurnId: "t1", steerPendingAt: 1 } as const;
  show(user(steer));
  useChatStore.setState((state) => ({ ...turnPatch(state, A, "t1"), messageQueue: { [A]: ["m1"] } }));
  chatFlows.adoptInboundReplyBubble(told({ outcome: "steer", accepted: false }));
  expect([messages(), useChatStore.getState().messageQueue]).toEqual([[user({ userStatus: "failed" })], {}]);
});

test("the card of a recommendation hears that its answer was refused", () => {
  const context = [{ kind: "creation_recommendation" as const, ref: { proposal_id: "p", action: "create" } }];
  const refusal = { normalizedStatus: "rejected", turnId: "t1", sessionId: A, clientMsgId: "m1" } as const;
  show(user({ turnId: "t1", context }));
  chatFlows.recordRecommendationRejection({ ...refusal, errorCode: "turn_in_flight" });
  expect(messages()[0]?.userStatus).toBe("sending");
  chatFlows.recordRecommendationRejection({ ...refusal, errorCode: "recommendation_expired" });
  expect(messages()[0]).toMatchObject({ userStatus: "failed", recommendationRejection: "recommendation_expired" });
});

test("each recording that a message asks about is counted once, however often the message is sent", () => {
  const quote = { role: "assistant", text: "Budget", meetingId: " r1 " } as const;
  const recordQuestion = { meetingId: "r2", askFlowId: "f" };
  const attachments = [{ type: "file", name: "a.md", path: "/a.md", recordQuestion }];
  show(user({ quotes: [quote, quote, { ...quote, text: " ", meetingId: "r3" }], attachments }));
  const events = () => recordQuestionEvents(messages()[0] as Message, A, "m1");
  const ids = { conversation_id: A, request_id: "m1" };
  expect(events()).toEqual([
    { record_id: "r1", ...ids },
    { record_id: "r2", ...ids, ask_flow_id: "f" },
  ]);
  chatFlows.trackAcceptedRecordQuestion(A, "m1");
  expect(events()).toEqual([]);
});
