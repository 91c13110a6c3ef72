import { cleanup, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useConversationHistory } from "#src/components/workspace/chat/panel/use-conversation-history.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { B, openChat } from "#test/support/open-chat.ts";
import { useSelection } from "./selection.ts";

test("a chat that is just being made with one agent isn't the next one of another", () => {
  onTestFinished(() => {
    cleanup();
    useChatStore.setState(useChatStore.getInitialState(), true);
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
  });
  const { rerender } = renderHook(([agentId, conversationId]) => useSelection(agentId, conversationId), {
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
  // Another file of this run may have begun some, too.
  expect(seen.map((count) => count - seen[0]!)).toEqual([0, 1, 1, 1]);
});

test("a chat that is begun while another one is still loading waits for nothing", async () => {
  const { device, world } = await openChat();
  device.fail(`GET /api/v1/chat/agents/main/sessions/${encodeURIComponent(B)}/history`, { hold: "slow" });
  const useIsEmpty = (shown: string) => {
    useSelection("main", shown);
    return useConversationHistory("main", shown).isEmpty;
  };
  const { result, rerender } = renderHook<boolean, string>(useIsEmpty, { initialProps: B });
  await world.holds.held("slow");
  rerender(await useChatStore.getState().createSession("main", { deferActivation: true }));
  expect(result.current).toBe(true);
  world.holds.release("slow");
});
