import { cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ConversationSearchShortcut } from "./conversation-search-shortcut.tsx";

afterEach(() => {
  cleanup();
  useConversationSearchStore.getState().hide();
});

const search = { key: "k", ctrlKey: true };
test.each([
  ["/workspace/chat", search, true],
  ["/workspace/chat", { key: "K", metaKey: true }, true],
  ["/workspace/chat", { ...search, shiftKey: true }, false],
  ["/workspace/chat", { ...search, altKey: true }, false],
  ["/workspace/chat", { ...search, isComposing: true }, false],
  ["/workspace/chat", { ...search, repeat: true }, false],
  ["/workspace/files", search, false],
])("at %s the keys %j search the conversations: %s", async (address, keys, expected) => {
  await renderInRouter(<ConversationSearchShortcut />, address);
  fireEvent.keyDown(document.body, keys);
  expect(useConversationSearchStore.getState().open).toBe(expected);
});

test("an open dialog keeps the keys, a closed one doesn't", async () => {
  const dialog = (state: string) => <div role="dialog" data-state={state} />;
  await renderInRouter([<ConversationSearchShortcut key="keys" />, <div key="dialog">{dialog("open")}</div>]);
  fireEvent.keyDown(document.body, search);
  expect(useConversationSearchStore.getState().open).toBe(false);
  screen.getByRole("dialog").dataset["state"] = "closed";
  fireEvent.keyDown(document.body, search);
  expect(useConversationSearchStore.getState().open).toBe(true);
});
