import { act, cleanup, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { DesktopChatHeader } from "./desktop-chat-header.tsx";

test.each([
  ["the next chat opens", undefined, [["b"]]],
  ["who has begun a new one meanwhile stays there", "/workspace/chat", []],
])("after a chat was deleted %s", async (_, goTo, opened) => {
  onTestFinished(() => {
    cleanup();
    useChatStore.setState(useChatStore.getInitialState(), true);
  });
  const deletion = Promise.withResolvers<boolean>();
  const row = (id: string) => ({ id, agentId: "main", title: id, lastMessage: "", updatedAt: 1 });
  useChatStore.setState({
    conversationsByAgent: { main: ["a", "b"].map(row) },
    deleteChatSession: () => deletion.promise,
  });
  const onDeleted = vi.fn();
  const others = { onOpen: () => {}, onNewSession: () => {}, onDeleted };
  const header = <DesktopChatHeader agent={{ id: "main", name: "Tolv" }} conversationId="a" {...others} />;
  const router = await renderInRouter(header, "/workspace/chat/main?conversationId=a");
  await userEvent.click(screen.getByRole("button", { name: "Delete chat" }));
  await userEvent.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete chat" }));
  if (goTo) await act(() => router.navigate({ to: goTo }));
  await act(async () => deletion.resolve(true));
  expect(onDeleted.mock.calls).toEqual(opened);
});

test("a chat that was deleted elsewhere can't be deleted again", async () => {
  onTestFinished(() => {
    cleanup();
    useChatStore.setState(useChatStore.getInitialState(), true);
  });
  const others = { onOpen: () => {}, onNewSession: () => {}, onDeleted: () => {} };
  const header = <DesktopChatHeader agent={{ id: "main", name: "Tolv" }} conversationId="a" {...others} />;
  await renderInRouter(header, "/workspace/chat/main?conversationId=a");
  const isHeld = () => screen.getByRole<HTMLButtonElement>("button", { name: "Delete chat" }).disabled;
  expect(isHeld()).toBe(false);
  act(() => useChatStore.setState({ deletedInSight: { a: { next: "main" } } }));
  expect(isHeld()).toBe(true);
});
