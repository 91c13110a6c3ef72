import { expect, onTestFinished, test } from "vitest";
import { getDraft, startChatDraftScopeLifecycle, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { getComposerText, sendFromComposer, setComposerText } from "./composer-text.ts";
import { captureVoiceDraftTarget } from "./voice-target.ts";

test.each([
  ["", "milk", "milk"],
  [" ", "milk", "milk"],
  ["Buy", "milk", "Buy milk"],
  ["Buy ", "milk", "Buy milk"],
  ["Buy\n", "milk", "Buy\nmilk"],
])("dictated words follow what stands there: %j", async (before, words, after) => {
  await chatForTest();
  onTestFinished(startChatDraftScopeLifecycle());
  setComposerText("a", before);
  expect(captureVoiceDraftTarget("a").append(words)).toBe(true);
  expect(getComposerText("a")).toBe(after);
  setComposerText("a", "");
});

test("words that come while a message is on its way are no part of it", async () => {
  await chatForTest();
  onTestFinished(startChatDraftScopeLifecycle());
  setComposerText("a", "Buy bread");
  const settle = sendFromComposer({ composer: "a", place: "a", text: "Buy bread", files: [], quotes: [] }, "Buy bread");
  expect(captureVoiceDraftTarget("a").append("And milk")).toBe(true);
  expect(Object.values(useDraftStore.getState().draftsByConv).toSorted()).toEqual(["And milk", "Buy bread"]);
  expect(getComposerText("a")).toBe("And milk");
  settle(true);
  expect(useDraftStore.getState().draftsByConv).toEqual({ a: "And milk" });
  setComposerText("a", "");
});

test("a message that can't leave any more because another device is there stays with its own", async () => {
  await chatForTest();
  onTestFinished(startChatDraftScopeLifecycle());
  setComposerText("a", "Buy bread");
  const settle = sendFromComposer({ composer: "a", place: "a", text: "Buy bread", files: [], quotes: [] }, "Buy bread");
  const { targetSn, result } = useConnectionStore.getState();
  useConnectionStore.setState({ result: null, targetSn: "OTHER" });
  settle(false);
  expect(useDraftStore.getState().draftsByConv).toEqual({});
  useConnectionStore.setState({ result, targetSn });
  expect(useDraftStore.getState().draftsByConv).toEqual({ a: "Buy bread" });
  setComposerText("a", "");
});

test("words find their place although the connection was lost meanwhile, or another device is there", async () => {
  await chatForTest();
  onTestFinished(startChatDraftScopeLifecycle());
  const target = captureVoiceDraftTarget("a");
  const { targetSn } = useConnectionStore.getState();
  useConnectionStore.setState({ activeAttemptId: "next" });
  expect([target.append("Buy"), getDraft("a")]).toEqual([true, "Buy"]);
  useConnectionStore.setState({ result: null, targetSn: "OTHER" });
  expect([target.append("milk"), getDraft("a")]).toEqual([true, ""]);
  useConnectionStore.setState({ targetSn });
  expect(getDraft("a")).toBe("Buy milk");
  setComposerText("a", "");
});

test("words for a chat that was deleted meanwhile are dropped", async () => {
  await chatForTest();
  const target = captureVoiceDraftTarget("a");
  useChatStore.setState({ locallyDeletedSessionIds: ["a"] });
  onTestFinished(() => useChatStore.setState({ locallyDeletedSessionIds: [] }));
  expect([target.append("milk"), getDraft("a")]).toEqual([false, ""]);
});

test("words for a deleted chat that is still on screen stand there, to go into the next one", async () => {
  await chatForTest();
  onTestFinished(startChatDraftScopeLifecycle());
  const target = captureVoiceDraftTarget("a");
  useChatStore.setState({ locallyDeletedSessionIds: ["a"], deletedInSight: { a: { next: "main" } } });
  onTestFinished(() => useChatStore.setState({ locallyDeletedSessionIds: [], deletedInSight: {} }));
  expect([target.append("milk"), getComposerText("a")]).toEqual([true, "milk"]);
  setComposerText("a", "");
});
