import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { chatFlows } from "#src/stores/chat/flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { WaitingMessages } from "./waiting-messages.tsx";

const A = "morvane:u1:main:a";

test("with a waiting message that is removed go the files that were uploaded for it, and no others", async () => {
  const { client } = await chatForTest();
  const deleteFile = vi.fn<typeof client.deleteFile>().mockResolvedValue({});
  client.deleteFile = deleteFile;
  const dispatch = vi.spyOn(chatFlows, "dispatchQueuedTurn").mockReturnValue();
  onTestFinished(() => dispatch.mockRestore());
  onTestFinished(cleanup);
  const chat = useChatStore.getState();
  useChatStore.setState({ activeConversationId: A, turnIdBySession: new Map([[A, "t1"]]) });
  const uploaded = { type: "file", name: "a", path: "/uploaded", ownedByComposer: true, uploadStatus: "uploaded" };
  const chosen = { type: "file", name: "b", path: "/chosen" };
  const shared = { type: "file", name: "c", path: "/shared" };
  await chat.sendMessage("one", "main", [uploaded, chosen, { ...uploaded, ...shared }]);
  await chat.sendMessage("two", "main", [{ ...uploaded, path: "/next" }, shared]);
  // What another page finds there may have left.
  expect(JSON.stringify(storage.getObject(STORAGE_KEYS.unsentMessages))).not.toContain("ownedByComposer");

  const messages = useChatStore.getState().messagesByConv[A]!;
  render(<WaitingMessages conversationId={A} messages={messages} onEdit={() => {}} />);
  fireEvent.click(screen.getAllByRole("button", { name: /^Remove: / })[0]!);
  expect(deleteFile.mock.calls).toEqual([[["/uploaded"], { behavior: "trash" }]]);

  useChatStore.setState({ turnIdBySession: new Map() });
  chatFlows.drainNextQueued(A);
  expect(dispatch.mock.calls[0]?.[1].attachments).toEqual([
    { type: "file", name: "a", path: "/next", uploadStatus: "uploaded" },
    shared,
  ]);
});

test("a message that couldn't be taken back changes nothing in the composer", async () => {
  await chatForTest();
  const [before, onEdit] = [useChatStore.getState(), vi.fn()];
  onTestFinished(() => useChatStore.setState(before, true));
  onTestFinished(cleanup);
  const isTaken = vi.fn(() => false);
  useChatStore.setState({ cancelQueuedMessage: isTaken });
  const message = { id: "m1", role: "user", content: "one", createdAt: "" } as const;
  render(<WaitingMessages conversationId={A} messages={[message]} onEdit={onEdit} />);
  fireEvent.click(screen.getByRole("button", { name: /^Back to the message box: / }));
  expect([isTaken.mock.calls.length, onEdit.mock.calls.length]).toEqual([1, 0]);
});
