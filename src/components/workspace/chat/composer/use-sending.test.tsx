import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import type { SendOptions } from "#src/stores/chat/send/options.ts";
import { composerAttachmentsOf } from "#src/stores/chat/composer-attachments.ts";
import { sendMessage } from "#src/stores/chat/send/send-message.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { getComposerText, moveComposerText, setComposerText } from "./composer-text.ts";
import { restoreMode, takeMode, useChosenMode } from "./modes.ts";
import { useIsStayingQuote, useStayingFiles } from "./taken-along.ts";
import { useSending } from "./use-sending.ts";

type Shown = { draftKey?: string; place: string };

test.each([
  ["what stands in the box, with what was typed since", undefined, "new", ["buy milk and bread"]],
  ["an offered text", { isWritten: false }, "new", ["buy milk"]],
  ["nothing in another conversation", undefined, "old", []],
])("sent before it is known whose chat this is, there leaves later: %s", async (_, manner, place, sent) => {
  const onSend = vi.fn(async () => true);
  const initialProps: Shown = { place: "new" };
  const { result, rerender } = renderHook(
    ({ draftKey, place }: Shown) =>
      useSending({ draftKey, place, state: { mode: "send" }, mode: undefined, onSend, onArrived: () => {} }),
    { initialProps },
  );
  setComposerText(undefined, "buy milk");
  await act(() => result.current("buy milk", manner));
  expect(onSend).not.toHaveBeenCalled();
  setComposerText(undefined, "buy milk and bread");
  moveComposerText(undefined, "c");
  await act(async () => rerender({ draftKey: "c", place }));
  await act(async () => rerender({ draftKey: "d", place: "new" }));
  expect(onSend.mock.calls).toEqual(sent.map((text) => [text, { quotes: [] }]));
  expect(getComposerText("c")).toBe(manner || !sent.length ? "buy milk and bread" : "");
  setComposerText("c", "");
});

test("a message behind the first one of a blank chat goes to where that went, wherever the user is by then", async () => {
  const begun = Promise.withResolvers<{ accepted: boolean; conversationId: string }>();
  const onSend = vi.fn(() => begun.promise);
  const { result, rerender } = renderHook(
    ({ place }: Shown) =>
      useSending({ draftKey: "n", place, state: { mode: "send" }, mode: undefined, onSend, onArrived: () => {} }),
    { initialProps: { place: "blank 1" } },
  );
  const sent = [result.current("one"), result.current("two")];
  rerender({ place: "blank 2" });
  sent.push(result.current("another"));
  begun.resolve({ accepted: true, conversationId: "c" });
  await act(() => Promise.all(sent));
  expect(onSend.mock.calls).toEqual([
    ["one", { quotes: [] }],
    ["two", { quotes: [], targetConversationId: "c" }],
    ["another", { quotes: [] }],
  ]);
});

test.each([
  ["the second is refused", () => {}, ["one", "two"], ["", "two"], [["since"], ["of two"]]],
  [
    "it is another device",
    () => useConnectionStore.setState({ targetSn: "OTHER" }),
    [],
    ["one\ntwo\nthree", ""],
    [["of two", "since"], []],
  ],
])("texts and files come back in their order, and to where the first one went: %s", async (...row) => {
  const [, meanwhile, calls, texts, files] = row;
  const file = (name: string) => ({ type: "file", name, clientId: name });
  useChatStore.setState({ composerAttachmentKey: "n" });
  const onSend = vi.fn(async (text: string) => text === "one" && { accepted: true, conversationId: "c" });
  const { result } = renderHook(() =>
    useSending({ draftKey: "n", place: "n", state: { mode: "send" }, mode: undefined, onSend, onArrived: () => {} }),
  );
  const sent = [result.current("one")];
  useChatStore.getState().addPendingAttachments([file("of two")]);
  sent.push(result.current("two"));
  useChatStore.getState().addPendingAttachments([file("since")]);
  meanwhile();
  if (calls.length === 0) setComposerText("n", "three");
  await act(() => Promise.all(sent));
  expect(onSend.mock.calls.map(([text]) => text)).toEqual(calls);
  expect([getComposerText("n"), getComposerText("c")]).toEqual(texts);
  const held = ["n", "c"].map((key) => composerAttachmentsOf(useChatStore.getState(), key).map(({ name }) => name));
  expect(held).toEqual(files);
  for (const key of ["n", "c"]) setComposerText(key, "");
  useChatStore.setState({ composerAttachmentKey: null, pendingAttachments: [], composerAttachmentsByKey: {} });
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
});

test("a message takes along what is there when it leaves, and gives it back where no message was made of it", async () => {
  const chat = useChatStore.getState();
  const file = (name: string, uploadStatus = "uploaded") => ({ type: "file", name, clientId: name, uploadStatus });
  const [first, late, next] = [file("first"), file("late", "uploading"), file("next")];
  chat.addPendingAttachments([first, late]);
  const quote = (text: string) => ({ role: "user" as const, text, localMsgId: text });
  useChatStore.setState({ capabilitiesByConv: { c: { multipleQuotes: true } } });
  chat.addPendingQuote("c", quote("before"));
  const answer = Promise.withResolvers<boolean>();
  const onSend = vi.fn(() => answer.promise);
  const { result } = renderHook(() => {
    const { mode, selectComposerMode } = useChosenMode("c", true);
    const send = useSending({
      draftKey: "c",
      place: "c",
      state: { mode: "send" },
      mode,
      onSend,
      onArrived: () => {},
    });
    const { pendingAttachments, pendingQuotesByConv } = useChatStore();
    const files = useStayingFiles(pendingAttachments).map(({ name }) => name);
    const isStaying = useIsStayingQuote();
    const quotes = pendingQuotesByConv["c"]?.filter(isStaying).map(({ text }) => text);
    return { mode, selectComposerMode, send, shown: [files, quotes] };
  });
  act(() => void result.current.selectComposerMode("plan"));
  await act(async () => void result.current.send("one"));
  act(() => {
    chat.addPendingAttachments([next]);
    chat.addPendingQuote("c", quote("since"));
  });
  expect(result.current).toMatchObject({ mode: undefined, shown: [["late", "next"], ["since"]] });
  expect(onSend.mock.calls).toEqual([
    ["one", { responseMode: "plan", includePendingAttachments: [first], quotes: [quote("before")] }],
  ]);
  // Who comes back after a crash finds all of it.
  expect(storage.getObject(STORAGE_KEYS.composerModes)).toEqual({ c: "plan" });
  await act(async () => answer.resolve(false));
  expect(result.current).toMatchObject({
    mode: "plan",
    shown: [
      ["first", "late", "next"],
      ["before", "since"],
    ],
  });
  expect(getComposerText("c")).toBe("one");
  act(() => {
    result.current.selectComposerMode("plan", false);
    useChatStore.setState({ pendingAttachments: [], pendingQuotesByConv: {}, capabilitiesByConv: {} });
    setComposerText("c", "");
  });
});

test("who refers to more than a message takes, as after taking one back, is told so and keeps it all", async () => {
  const onError = vi.spyOn(notify, "error").mockReturnValue("");
  const onWarning = vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => [onError, onWarning].forEach((spy) => spy.mockRestore()));
  const files = Array.from({ length: 9 }, (_, at) => ({
    type: "file",
    name: `${at}`,
    path: `/${at}`,
    contextLibraryType: "file" as const,
  }));
  useChatStore.setState({ pendingAttachments: files });
  const onSend = async (text: string, options: SendOptions) => {
    await sendMessage(text, "main", [], options);
    return true;
  };
  const { result } = renderHook(() =>
    useSending({ draftKey: "c", place: "c", state: { mode: "send" }, mode: undefined, onSend, onArrived: () => {} }),
  );
  await act(() => result.current("one"));
  expect(onError.mock.calls.map(([text]) => text)).toEqual([t("chat:composer.tooManyReferences")]);
  expect([getComposerText("c"), useChatStore.getState().pendingAttachments]).toEqual(["one", files]);
  useChatStore.setState({ pendingAttachments: [] });
  setComposerText("c", "");
});

test("what stands in a composer outlives the session, for whoever signs in again", () => {
  setComposerText(undefined, "buy milk");
  restoreMode("c", "plan");
  tokenStorage.setTokens("at", "rt", "", 60, { resetUserMetadata: true });
  tokenStorage.clear();
  expect([getComposerText(), takeMode("c")]).toEqual(["buy milk", "plan"]);
  setComposerText(undefined, "");
});
