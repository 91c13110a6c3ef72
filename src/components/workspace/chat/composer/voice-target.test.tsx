import { expect, onTestFinished, test } from "vitest";
import { getDraft, startChatDraftScopeLifecycle } from "#src/stores/chat/drafts/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { getComposerText, setComposerText } from "./composer-text.ts";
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

test("words for a chat that was deleted meanwhile are dropped", async () => {
  await chatForTest();
  const target = captureVoiceDraftTarget("a");
  useChatStore.setState({ locallyDeletedSessionIds: ["a"] });
  onTestFinished(() => useChatStore.setState({ locallyDeletedSessionIds: [] }));
  expect([target.append("milk"), getDraft("a")]).toEqual([false, ""]);
});
