import { cleanup, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { useSelection } from "./selection.ts";

test("a chat that is just being made isn't the next one any more when the user goes on to another agent or page", () => {
  onTestFinished(() => {
    cleanup();
    useChatStore.setState(useChatStore.getInitialState(), true);
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
  });
  const { rerender, unmount } = renderHook(([agentId, conversationId]) => useSelection(agentId, conversationId), {
    initialProps: ["main", null] as [string, string | null],
  });
  const blankChats = () => useChatStore.getState().blankChats;
  const seen = [blankChats()];
  for (const shown of [
    ["cook", null],
    ["cook", "c"],
    ["main", "m"],
  ] as [string, string | null][]) {
    rerender(shown);
    seen.push(blankChats());
  }
  unmount();
  expect([...seen, blankChats()]).toEqual([0, 1, 1, 2, 3]);
});
