import { expect, test } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { commandButtonStyle, officeCommandActionAngles, officeCommandMenuPlacement } from "../command-menu/geometry.ts";
import { mergeOfficeAgentReplyMessages, type OfficeReplyLine } from "../history/replies.ts";
import { type OfficeAgentLiveReply, reduceOfficeAgentLiveReply } from "../talk/live-reply.ts";
import { clampOfficeWindowPosition, snappedOfficeWindowPosition } from "../windows/position.ts";
import { boundedText } from "../jobs/bounded-text.ts";
import { OFFICE_COMPLETION_TRANSFER_DURATION_MS, officeCompletionTransferFrame } from "./completion-frame.ts";
import { buildOfficeActivityDockModel } from "./dock-model.ts";
import { freeSpot } from "./free-spot.ts";

test("who needs the user comes first, and each agent counts for one thing", () => {
  const signal = (agentId: string, state: "error" | "thinking" | "idle", attention = false, unreadCount = 0) => ({
    agentId,
    state,
    attention,
    unreadCount,
  });
  const signals = [
    signal("free", "idle"),
    signal("busy", "thinking", false, 2),
    signal("failed", "error"),
    signal("asks", "error", true),
  ];
  expect(buildOfficeActivityDockModel(signals)).toEqual({
    primary: "attention",
    attentionCount: 1,
    failedCount: 1,
    unreadCount: 2,
    activeCount: 1,
    orderedAgentIds: ["asks", "failed", "busy", "free"],
  });
  expect(buildOfficeActivityDockModel([signal("free", "idle")]).primary).toBe("idle");
});

test("there is room to see somebody beside all that lies over the office", () => {
  const box = (left: number, top: number, width: number, height: number) => {
    return { left, top, right: left + width, bottom: top + height };
  };
  const dock = box(16, 552, 304, 216);
  const windows = [box(576, 16, 372, 560), box(260, 16, 300, 400), box(16, 16, 300, 400)];
  const spots = [0, 1, 2, 3].map((open) => freeSpot(964, 784, [dock, ...windows.slice(0, open)]));
  expect(spots).toEqual([
    { x: 482, y: 392 },
    { x: 482, y: 392 },
    { x: 482, y: 546 },
    { x: 482, y: 546 },
  ]);
  expect(freeSpot(708, 684, [box(320, 16, 372, 560)])).toEqual({ x: 260, y: 342 });
  expect(freeSpot(400, 600, [box(0, 0, 400, 600)])).toEqual({ x: 200, y: 300 });
});

test("an answer flies in an arc from the mouth to its card, which then lights up", () => {
  const [mouth, card] = [
    { x: 500, y: 300 },
    { x: 100, y: 600 },
  ];
  const at = (part: number) =>
    officeCompletionTransferFrame(mouth, card, part * OFFICE_COMPLETION_TRANSFER_DURATION_MS);
  expect([at(-1), at(0)].map(({ shout, reply }) => [shout.opacity, reply.opacity])).toEqual([
    [0, 0],
    [0, 0],
  ]);
  expect(at(0.12).shout).toMatchObject({ x: 500, y: 272, opacity: 1 });
  const half = at(0.5);
  expect(half).toMatchObject({ complete: false, panelPulse: 0, reply: { opacity: 1 } });
  expect([half.reply.x, half.reply.y]).toEqual([expect.closeTo(316), expect.closeTo(314.5)]);
  expect(at(0.88).panelPulse).toBeCloseTo(1);
  expect(at(1)).toMatchObject({ complete: true, trailOpacity: 0, reply: { x: 100, y: 600, opacity: 0 } });
});

test("a live reply takes only the events of its own turn", () => {
  const event = (type: ChatEvent["type"], turn_id: string | undefined, data = {}): ChatEvent => ({
    type,
    ...(turn_id && { turn_id }),
    data: { session_id: "lake", ...data },
  });
  const waiting: OfficeAgentLiveReply = { conversationId: "lake", userMessageId: "m1", text: "", status: "waiting" };
  const play = (state: OfficeAgentLiveReply, ...events: ChatEvent[]) =>
    events.reduce(reduceOfficeAgentLiveReply, state);
  // Nothing binds it but a turn of this conversation; an end needs to name the message.
  expect(
    play(waiting, event("turn.start", "t1", { session_id: "other" }), event("text.delta", "t1", { text: "a" })),
  ).toBe(waiting);
  expect(play(waiting, event("turn.end", "t0"))).toBe(waiting);
  const streaming = play(waiting, event("turn.start", "t1"), event("text.delta", "t1", { text: "Hi" }));
  expect(streaming).toMatchObject({ turnId: "t1", text: "Hi", status: "streaming" });
  expect(play(streaming, event("text.delta", "t2", { text: "!" }), event("text.delta", "t1"))).toBe(streaming);
  const done = play(streaming, event("turn.end", "t1", { final_text: "Hi there", reason: "stop" }));
  expect(done).toMatchObject({ text: "Hi there", status: "done" });
  expect(play(done, event("text.delta", "t1", { text: "late" }))).toBe(done);
  expect(play(streaming, event("turn.end", "t1", { reason: "interrupt" }))).toMatchObject({
    text: "Hi",
    status: "interrupted",
  });
});

test("what two sources remember of a talk stands there once, in order", () => {
  const lines = (words: string, from: string): OfficeReplyLine[] =>
    words.split("").map((id) => ({ id, role: "user", text: from, createdAt: "" }));
  const merged = mergeOfficeAgentReplyMessages(lines("ABC", "device"), lines("ACD", "chat"));
  expect(merged.map(({ id, text }) => id + text[0])).toEqual(["Ac", "Bd", "Cc", "Dc"]);
});

test("texts are cut between characters, and steer nothing around them", () => {
  const cases: [string, number, string | undefined][] = [
    ["  one \n\n two ", 9, "one two"],
    ["abcdef", 6, "abcdef"],
    ["abcdefg", 6, "abcde…"],
    ["abcd👨‍👩‍👧ef", 8, "abcd…"],
    ["a\u202Eb", 9, "a b"],
    [" \u200B ", 9, undefined],
  ];
  for (const [text, length, wanted] of cases) expect(boundedText(text, length)).toBe(wanted);
});

test("windows stay inside and find their neighbours' edges", () => {
  const metrics = { containerWidth: 200, containerHeight: 500, windowWidth: 300, windowHeight: 100 };
  expect(clampOfficeWindowPosition({ left: 90, top: 480 }, metrics, 16)).toEqual({ left: 16, top: 384 });
  const peer = { left: 0, top: 40, right: 100, bottom: 200 };
  const snap = (left: number, top: number) =>
    snappedOfficeWindowPosition({ left, top }, { width: 100, height: 160 }, [peer], 8, 12);
  expect([snap(117, 45), snap(130, 45), snap(3, 216)]).toEqual([
    { left: 112, top: 40 },
    { left: 130, top: 45 },
    { left: 0, top: 212 },
  ]);
});

test("the ring stays in the picture, and leaves both sides free for talking and going back", () => {
  expect([1, 2, 3, 5].map(officeCommandActionAngles)).toEqual([
    [-90],
    [-90, 90],
    [-120, -60, 90],
    [-135, -90, -45, 60, 120],
  ]);
  const at = (anchorX: number, anchorY: number, chatOnly = false) =>
    officeCommandMenuPlacement({ chatOnly, anchorX, anchorY, viewportWidth: 700, viewportHeight: 500 });
  expect(at(5, 490)).toMatchObject({ left: 12, top: 252, side: "around" });
  expect([at(300, 200, true).side, at(690, 200, true).side]).toEqual(["right", "left"]);
  const top = commandButtonStyle({ angle: -90, width: 236, height: 236 });
  expect([Math.round(top.left), Math.round(top.top)]).toEqual([96, 4]);
});
