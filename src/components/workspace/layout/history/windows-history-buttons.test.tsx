import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { WindowsHistoryButtons } from "./windows-history-buttons.tsx";

afterEach(() => {
  cleanup();
  useChatStore.setState(useChatStore.getInitialState(), true);
});

test("back and forward lead through the conversations that were shown, past one that is gone", async () => {
  const buttons = <WindowsHistoryButtons target={document.body} suspended={false} railToggle={null} />;
  const { navigate, history } = await renderInRouter(buttons, "/workspace/chat/main?conversationId=a");
  const show = (conversationId: string) =>
    act(() => navigate({ to: "/workspace/chat/$agentId", params: { agentId: "main" }, search: { conversationId } }));
  /** Where the press leads; null when there is nothing to press. */
  const press = async (name: "Back" | "Forward") => {
    const button = screen.getByRole<HTMLButtonElement>("button", { name });
    if (button.disabled) return null;
    await act(async () => void fireEvent.click(button));
    return new URLSearchParams(history.location.search).get("conversationId");
  };
  expect(await press("Back")).toBeNull();
  for (const id of ["b", "c"]) await show(id);
  expect([await press("Forward"), await press("Back"), await press("Forward")]).toEqual([null, "b", "c"]);
  act(() => useChatStore.setState({ locallyDeletedSessionIds: ["b"] }));
  expect([await press("Back"), await press("Back"), await press("Forward")]).toEqual(["a", null, "c"]);
  act(() => useChatStore.setState({ locallyDeletedSessionIds: ["a", "b"] }));
  expect(await press("Back")).toBeNull();
});
