import { type RefObject, useRef } from "react";
import { plannedTask } from "#src/stores/destination-guides/index.ts";
import type { ChatInputHandle } from "../../composer/chat-input.tsx";

/** The draft of a task that the start page offers. What the agent makes of it is pointed to once. */
export function usePlannedTask(agentId: string, composer: RefObject<ChatInputHandle | null>) {
  const expected = useRef<Promise<(conversationId: string) => void>>(undefined);
  return {
    begin: (draft: string): void => {
      const written = composer.current?.getText() ?? "";
      // What is written there stays.
      const isTaken =
        written.includes(draft.trim()) ||
        composer.current?.setText(written.trim() === "" ? draft : `${written.trimEnd()}\n${draft}`);
      if (!isTaken) return;
      composer.current?.focus();
      expected.current = plannedTask().then(({ expectPlannedTask }) => expectPlannedTask(agentId));
    },
    sent: (conversationId: string | undefined): void => {
      if (conversationId) void expected.current?.then((sentIn) => sentIn(conversationId));
      expected.current = undefined;
    },
  };
}
