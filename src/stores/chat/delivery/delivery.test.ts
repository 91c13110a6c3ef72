import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  clearAllChatSendAckEvidence,
  clearChatSendAckEvidence,
  commitChatSendAckTurnAlias,
  mergeChatSendAckEvidence,
} from "./ack-evidence.ts";
import { type ChatSendAckEvidence, normalizeChatSendAck, normalizeInboundReplyAck } from "./acknowledgements.ts";
import {
  acknowledgeDeliveryReceipt,
  armDeliveryReceipt,
  clearAllDeliveryReceipts,
  deliveryReceiptKey,
  getDeliveryReceipt,
  getDeliveryReceiptForSession,
  rekeyDeliveryReceipt,
  retryDeliveryReceipt,
} from "./receipts.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  clearAllDeliveryReceipts();
  clearAllChatSendAckEvidence();
  vi.useRealTimers();
});

const receipt = (turnId: string) => ({ turnId, agentId: "a", sessionId: "s", convId: "s", userMsgId: `m-${turnId}` });

test("a receipt waits, moves with its timer to the turn it repeats, and waits again", () => {
  const timeout = vi.fn();
  expect(armDeliveryReceipt(receipt("t1"), timeout)).toBe(true);
  vi.advanceTimersByTime(14_000);
  expect([rekeyDeliveryReceipt("t1", "t0"), rekeyDeliveryReceipt("t0", "t0")]).toEqual([true, false]);
  vi.advanceTimersByTime(1000);
  expect(timeout.mock.calls).toEqual([["t0"]]);
  retryDeliveryReceipt("t0", timeout);
  expect(getDeliveryReceiptForSession("s")).toEqual({ ...receipt("t1"), turnId: "t0", attempts: 1 });
  expect(acknowledgeDeliveryReceipt("t0", { agentId: "other" })).toBeNull();
  expect(acknowledgeDeliveryReceipt("t0", { agentId: "a", sessionId: "s" })?.userMsgId).toBe("m-t1");
  vi.advanceTimersByTime(60_000);
  expect([timeout.mock.calls.length, getDeliveryReceipt("t0")]).toEqual([1, undefined]);
});

test("pictures on a slow line get the time that they need", () => {
  const timeout = vi.fn();
  armDeliveryReceipt({ ...receipt("t1"), pictureChars: 3_000_000 }, timeout);
  vi.advanceTimersByTime(74_000);
  expect(timeout).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(timeout).toHaveBeenCalledOnce();
});

test("receipts are bounded, never replace another owner, and a command isn't proven by its turn", () => {
  const command = { ...receipt("t0"), command: "steer", clientMsgId: "c" };
  expect(armDeliveryReceipt({ ...command, clientMsgId: "" }, vi.fn())).toBe(false);
  expect(armDeliveryReceipt(command, vi.fn())).toBe(true);
  for (let turn = 1; turn < 64; turn++) expect(armDeliveryReceipt(receipt(`t${turn}`), vi.fn())).toBe(true);
  expect([armDeliveryReceipt(receipt("t64"), vi.fn()), armDeliveryReceipt(receipt("t1"), vi.fn())]).toEqual([
    false,
    true,
  ]);
  expect(rekeyDeliveryReceipt("t1", "t2")).toBe(false);
  expect(acknowledgeDeliveryReceipt("t0")).toBeNull();
  expect(acknowledgeDeliveryReceipt(deliveryReceiptKey(command))).toMatchObject(command);
});

const ack = (data: Record<string, unknown>, turn_id = "t1") =>
  normalizeChatSendAck({ type: "chat.send.ack", turn_id, data: { session_id: "s", ...data } });

test.each([
  ["accepted", { accepted: true }],
  ["accepted", { accepted: true, orig_turn_id: "" }],
  ["duplicate_in_flight", { accepted: true, duplicate: true, orig_turn_id: "t0" }],
  ["completed", { accepted: true, duplicate: true, orig_turn_id: "t0", seq: 0 }],
  ["rejected", { accepted: false, code: "turn_in_flight" }],
  ["completed", { status: "completed", accepted: false }],
  [undefined, { status: "hologram" }],
  [undefined, { accepted: true, turn_id: "t2" }],
  [undefined, { accepted: true, session_id: "s".repeat(513) }],
  [undefined, { accepted: true, session_id: null }],
])("an acknowledgement means %s: %j", (outcome, data) => {
  expect(ack(data)?.normalizedStatus).toBe(outcome);
});

test("a message that was sent completes its acknowledgement, unless they contradict each other", () => {
  const sent = { turnId: "t1", sessionId: "s", clientMsgId: "c" };
  const event = (data: object) => ({ type: "chat.send.ack" as const, data: { accepted: true, ...data } });
  expect(normalizeChatSendAck(event({ client_msg_id: "c" }), () => sent)).toEqual({
    normalizedStatus: "accepted",
    ...sent,
  });
  expect(normalizeChatSendAck(event({ session_id: "other" }), () => sent)).toBeNull();
  const reply = { outcome: "steer", client_msg_id: "c", message_id: 4 };
  expect(normalizeInboundReplyAck({ type: "chat.send.ack", turn_id: "t1", data: reply })).toEqual({
    outcome: "steer",
    clientMsgId: "c",
    turnId: "t1",
    messageId: 4,
    accepted: true,
    duplicate: false,
  });
});

const evidence = (turnId: string, more: Partial<ChatSendAckEvidence> = {}): ChatSendAckEvidence => ({
  normalizedStatus: "accepted",
  turnId,
  sessionId: "s",
  clientMsgId: `c-${turnId}`,
  ...more,
});
const merge = (incoming: ChatSendAckEvidence, options = {}) => mergeChatSendAckEvidence(incoming, options)?.shouldApply;

test("outcomes only move forward, and each is acted on once", () => {
  expect(merge(evidence("t1"))).toBe(true);
  const known = { evidence: evidence("t1", { messageId: 7 }), shouldApply: false };
  expect(mergeChatSendAckEvidence(known.evidence)).toEqual(known);
  const completed = mergeChatSendAckEvidence(evidence("t1", { normalizedStatus: "completed" }));
  expect(completed?.shouldApply).toBe(true);
  expect([merge(evidence("t1")), merge(evidence("t1", { normalizedStatus: "rejected" }))]).toEqual([false, false]);
  completed?.undo?.();
  expect(mergeChatSendAckEvidence(evidence("t1"))).toEqual(known);
});

test("a message names one turn, apart from its repetitions", () => {
  const repeated = { clientMsgId: "c-t1", duplicateOf: "t1", normalizedStatus: "duplicate_in_flight" } as const;
  expect(merge(evidence("t1"))).toBe(true);
  expect(merge(evidence("t2", { clientMsgId: "c-t1" }))).toBeUndefined();
  expect([merge(evidence("t2", repeated)), merge(evidence("t3", repeated))]).toEqual([true, true]);
  expect(merge(evidence("t4", { ...repeated, sessionId: "other" }), { sessionScopeVerified: true })).toBeUndefined();
  const elsewhere = evidence("t5", { clientMsgId: "c-t1", sessionId: "other" });
  expect([merge(elsewhere), merge(elsewhere, { sessionScopeVerified: true })]).toEqual([undefined, true]);

  expect(commitChatSendAckTurnAlias("t2", "t9", "s", "c-t1")).toBe(false);
  expect(commitChatSendAckTurnAlias("t2", "t1", "s", "c-t1")).toBe(true);
  expect(merge(evidence("t2", { ...repeated, duplicateOf: "t9" }))).toBeUndefined();
  clearChatSendAckEvidence("t1");
  expect(merge(elsewhere)).toBe(false);
  clearChatSendAckEvidence("t5");
  expect(["t1", "t2", "t3"].map((turn) => merge(evidence(turn)))).toEqual([true, true, true]);
});

test("the oldest evidence leaves", () => {
  for (let turn = 0; turn <= 256; turn++) merge(evidence(`t${turn}`));
  expect([merge(evidence("t1")), merge(evidence("t0"))]).toEqual([false, true]);
});
