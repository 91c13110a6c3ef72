import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { A, messagesOf, openChat } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import { useConversationHistory } from "./use-conversation-history.ts";

test("who has begun a new chat isn't called back by the conversation that was still to be loaded", async () => {
  const { asked } = await openChat({
    sessions: [{ agent: "main", id: A, turns: [{ user: "Hello", steps: [{ say: "Good morning" }] }] }],
  });
  const before = asked().length;
  useChatStore.getState().setActiveConversation(null);
  // The address of the new chat comes a moment later.
  renderHook(() => useConversationHistory("main", A));
  await until(() => asked().length > before);
  expect(useChatStore.getState().activeConversationId).toBeNull();
});

test("another way to the device brings what was missed, and takes nobody back to what they had searched for", async () => {
  const { asked } = await openChat({
    sessions: [{ agent: "main", id: A, turns: [{ user: "Where is the key?", steps: [{ say: "Under the pot." }] }] }],
  });
  const question = messagesOf()[0]!.id;
  renderHook(() => useConversationHistory("main", A, Number(question.replace("hist-", ""))));
  await until(() => useChatStore.getState().highlightMessageId === question);
  act(() => useChatStore.getState().clearHighlight());

  const changes = () => asked().filter((request) => request.includes("since_updated_seq")).length;
  const before = changes();
  act(() => useConnectionStore.setState(({ result }) => ({ result: result && { ...result } })));
  await until(() => changes() > before);
  expect(useChatStore.getState().highlightMessageId).toBeNull();
});
