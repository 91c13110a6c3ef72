import { afterEach, expect, test, vi } from "vitest";
import type { QuotedRef } from "../timeline/records.ts";
import { buildQuotedRef, fromWireQuoted, normalizeQuotedRefs, toWireQuoted } from "./quotes.ts";
import { liveSteerFact, steerFields } from "./steer-facts.ts";
import { normalizeChatContext, normalizeHistoryAttachments, normalizeHistoryMedia } from "./stored-parts.ts";

afterEach(() => vi.restoreAllMocks());

const message = { id: "m1", role: "agent", createdAt: "", turnId: "t1" } as const;
const picture = "data:image/png;base64,AAAA";

test("a quote keeps the beginning of the message, whole characters, and its place", () => {
  expect(buildQuotedRef({ ...message, content: ` ${"👍".repeat(600)}` })).toEqual({
    role: "assistant",
    text: "👍".repeat(500),
    turnId: "t1",
    localMsgId: "m1",
    sourceMessageId: "m1",
  });
  expect(buildQuotedRef({ ...message, content: " \n" })).toBeUndefined();
});

test("a quote of a recording travels and comes back; without a valid id its title stays home", () => {
  const quote: QuotedRef = {
    role: "assistant",
    text: "Summary",
    localMsgId: "m1",
    meetingId: " rec1 ",
    meetingTitle: "T".repeat(200),
    meetingDuration: " ",
  };
  const wire = { source_message_id: "m1", role: "assistant", text: "Summary" };
  const titled = { ...wire, meeting_id: "rec1", meeting_title: "T".repeat(160) };
  expect(toWireQuoted(quote)).toEqual(titled);
  expect(toWireQuoted({ ...quote, meetingId: "../x" })).toEqual(wire);
  expect(fromWireQuoted(titled)).toEqual({
    sourceMessageId: "m1",
    role: "assistant",
    text: "Summary",
    meetingId: "rec1",
    meetingTitle: "T".repeat(160),
  });
  expect(fromWireQuoted({ ...wire, role: "system" })).toBeUndefined();
});

test("a list of quotes holds each passage once and at most ten", () => {
  const quotes = Array.from({ length: 11 }, (_, at): QuotedRef => ({ role: "user", text: `q${at}` }));
  const twice: QuotedRef[] = [
    { role: "user", text: "a", sourceMessageId: "m" },
    { role: "user", text: "b", localMsgId: "m", meetingTitle: "stray" },
    { role: "user", text: " " },
    { role: "user", text: "c", askFlowId: "f", meetingTitle: "stray" },
  ];
  expect(normalizeQuotedRefs(quotes)).toEqual(quotes.slice(0, 10));
  expect(normalizeQuotedRefs(quotes, Infinity)).toEqual(quotes);
  expect(normalizeQuotedRefs(twice)).toEqual([twice[0], { role: "user", text: "c", askFlowId: "f" }]);
});

test.each([
  [{ text: "x".repeat(40_000), steer_id: "s" }, undefined, { text: "x".repeat(32_768), steerId: "s" }],
  [
    { text: "a", steer_id: "s", phase: "applied", index: 2 },
    2,
    { text: "a", steerId: "s", phase: "applied", index: 2 },
  ],
  [
    { text: "a", steer_id: "s", phase: "admitted", index: 2 },
    undefined,
    { text: "a", steerId: "s", phase: "admitted" },
  ],
  [{ text: "a", steer_id: "s", phase: "applied", index: 2 }, 3, undefined],
  [{ text: "a", steer_id: "s", phase: "applied" }, undefined, undefined],
  [{ text: "a", steer_id: "s", phase: "queued" }, undefined, undefined],
  [{ text: "a", client_msg_id: "c".repeat(257) }, undefined, undefined],
  [{ text: " \n" }, undefined, undefined],
])("steer %#", (wire, sourceIndex, expected) => {
  expect(steerFields(wire, sourceIndex)).toEqual(expected);
});

test.each([
  ["applied", { text: "a", steer_id: "s", phase: "admitted", index: 1 }, { phase: "applied", index: 1 }],
  ["dropped", { text: "a", steer_id: "s" }, { phase: "dropped" }],
  ["dropped", { text: "a", steer_id: "s", phase: "applied" }, undefined],
  ["admitted", { text: "a" }, undefined],
] as const)("a steer that was %s: %j", (phase, data, expected) => {
  expect(liveSteerFact("t1", phase, data)).toEqual(expected && { turnId: "t1", text: "a", steerId: "s", ...expected });
});

test("stored attachments: six that can be opened or at least named", () => {
  const file = (name: string, more = {}) => ({ type: "file", name, ...more });
  const raw = [
    null,
    file("a", { path: "/x/a", size: -1, mimeType: " text/plain ", thumbnailColor: "red" }),
    file("a again", { path: " /x/a " }),
    file("b", { path: "/x/../b" }),
    { type: "image", name: "remote", url: "https://example.org/a.png" },
    { type: "image", name: "sent", url: picture, thumbnailColor: "#aBc" },
    { type: "image", name: "on the device", url: "/view?path=a" },
    { type: "hologram", name: "newer", path: "/x/h" },
    ...["c", "d", "e"].map((name) => file(name)),
  ];
  expect(normalizeHistoryAttachments(raw)).toEqual([
    file("a", { path: "/x/a", mimeType: "text/plain", url: "" }),
    file("b", { url: "" }),
    { type: "image", name: "sent", url: picture, thumbnailColor: "#aBc" },
    { type: "image", name: "on the device", url: "/view?path=a" },
    file("c", { url: "" }),
    file("d", { url: "" }),
  ]);
  expect(normalizeHistoryAttachments([{}])).toBeUndefined();
});

test("stored pictures and context keep what holds; pictures that all went are reported once", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  expect(normalizeHistoryMedia([picture, { uri: `${picture} ` }, "https://example.org/a.png"])).toEqual([picture]);
  expect(normalizeHistoryMedia([])).toBeUndefined();
  expect(warn).not.toHaveBeenCalled();
  expect(normalizeHistoryMedia(["https://example.org/a.png", 7])).toBeUndefined();
  expect(warn).toHaveBeenCalledOnce();
  expect(normalizeChatContext([{ kind: "guide_ai" }, { kind: "guide_ai", ref: null, more: 1 }, { kind: "" }])).toEqual([
    { kind: "guide_ai", ref: null },
  ]);
});
