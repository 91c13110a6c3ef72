import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { ConfirmProvider } from "#src/components/ui/confirm/confirm.tsx";
import { connectedPage } from "#test/support/connected-page.ts";
import { useSlashCommands } from "./use-slash-commands.ts";

test("a chat never offers the skills of the agent before", async () => {
  await connectedPage();
  const composer = { draftKey: "d", conversationId: null, mode: undefined, canChooseMode: true };
  const actions = { selectComposerMode: () => true, clearText: () => {}, focusEditor: () => {} };
  const { result, rerender } = renderHook(
    (chat: { agentId: string; text: string }) => useSlashCommands({ ...composer, ...actions, ...chat }),
    { initialProps: { agentId: "main", text: "/weekly" }, wrapper: ConfirmProvider },
  );
  const offered = () => result.current.suggestions.map(({ name }) => name);
  await expect.poll(offered).toEqual(["weekly-dinners"]);
  rerender({ agentId: "cook", text: "/weekly" });
  expect(offered()).toEqual([]);
});
