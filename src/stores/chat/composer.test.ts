import { beforeEach, expect, test } from "vitest";
import "./all-flows.ts";
import { composerHolding } from "./composer-attachments.ts";
import { useChatStore } from "./store.ts";
import type { MessageAttachment, QuotedRef } from "#src/utils/chat/timeline/records.ts";

const store = () => useChatStore.getState();
beforeEach(() => useChatStore.setState(useChatStore.getInitialState(), true));

const file = (name: string, more: object = {}): MessageAttachment => ({
  type: "file",
  name,
  path: `/${name}`,
  clientId: name,
  ...more,
});
const files = (named: string) => named.split(" ").map((name) => file(name));
const meeting = (name: string, flow: string) => file(name, { recordQuestion: { meetingId: "m1", flow } });
const names = (attachments: readonly MessageAttachment[] = []) => attachments.map(({ name }) => name).join(" ");

test("every composer keeps its files, and what has no composer yet goes along", () => {
  store().addPendingAttachments([file("a"), file("b")]);
  store().stageComposerAttachment("one", file("b"));
  expect(store().swapComposerAttachments("one")).toEqual([]);
  expect(names(store().pendingAttachments)).toBe("b a");
  store().swapComposerAttachments("two");
  expect([names(store().pendingAttachments), names(store().composerAttachmentsByKey["one"])]).toEqual(["", "b a"]);
  const before = store().composerAttachmentsByKey;
  store().swapComposerAttachments("two");
  expect(store().composerAttachmentsByKey).toBe(before);
  expect(names(store().takeComposerAttachments("one"))).toBe("b a");
  expect(store().composerAttachmentsByKey).toEqual({});
});

test("a message's files are found in the composer that they were chosen in, although the one on show has the same", () => {
  const chosen = files("a b");
  useChatStore.setState({
    pendingAttachments: [file("a")],
    composerAttachmentKey: "shown",
    composerAttachmentsByKey: { left: chosen },
  });
  expect(composerHolding(store(), chosen)).toBe("left");
  // Another window gives them back as new records.
  expect(composerHolding(store(), files("b"))).toBe("left");
});

test("files of composers that nobody has opened for long are named when they go", () => {
  const gone: string[] = [];
  for (let at = 0; at < 66; at++) {
    store().stageComposerAttachment(`c${at}`, file(`f${at}`), (evicted) => gone.push(names(evicted)));
  }
  expect(gone).toEqual(["f0", "f1"]);
});

test.each<[what: string, staged: MessageAttachment[], added: MessageAttachment, outcome: string, list: string]>([
  ["the same file", [file("a")], file("a"), "duplicate", "a"],
  ["a question about a file that is there", [file("a")], meeting("a", "new"), "duplicate", "a:new"],
  ["another file of a recording", [file("a"), meeting("b", "old")], meeting("c", "new"), "added", "a c:old"],
  ["one too many", files("a b c d e f g h"), file("i"), "limit", "a b c d e f g h"],
  [
    "no new place in a full composer",
    [...files("a b c d e f g"), meeting("h", "old")],
    meeting("i", "new"),
    "added",
    "a b c d e f g i:old",
  ],
])("staging %s", (_what, staged, added, outcome, list) => {
  for (const attachment of staged) store().stageComposerAttachment("key", attachment);
  expect(store().stageComposerAttachment("key", added)).toBe(outcome);
  const flowOf = ({ recordQuestion }: MessageAttachment) => (recordQuestion as { flow: string } | undefined)?.flow;
  const shown = store().composerAttachmentsByKey["key"]?.map((one) =>
    flowOf(one) ? `${one.name}:${flowOf(one)}` : one.name,
  );
  expect(shown?.join(" ")).toBe(list);
});

test("a message quotes once what it quotes, and only as much as its conversation takes", () => {
  const quote = (id: string, text = id): QuotedRef => ({ role: "user", text, sourceMessageId: id });
  expect(store().addPendingQuote("c", quote("1"))).toBe("added");
  expect(store().addPendingQuote("c", quote("1", "other words"))).toBe("duplicate");
  expect(store().addPendingQuote("c", quote("2"))).toBe("unsupported");
  useChatStore.setState({ capabilitiesByConv: { c: { multipleQuotes: true } } });
  expect(store().addPendingQuote("c", quote("2", "  "))).toBe("duplicate");
  for (let at = 2; at <= 10; at++) expect(store().addPendingQuote("c", quote(String(at)))).toBe("added");
  expect(store().addPendingQuote("c", quote("11"))).toBe("limit");
});

test("letting go of the chats leaves nothing but a higher epoch", () => {
  store().addPendingAttachments([file("a")]);
  useChatStore.setState({ activeConversationId: "c", isTyping: true, turnIdBySession: new Map([["c", "t"]]) });
  store().scrub();
  store().scrub();
  expect(store()).toEqual({ ...useChatStore.getInitialState(), connectorAuthorityEpoch: 2 });
});
