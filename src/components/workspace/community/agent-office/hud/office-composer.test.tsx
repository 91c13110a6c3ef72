import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { notify } from "#src/components/ui/notify.tsx";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { composerAttachmentsOf } from "#src/stores/chat/composer-attachments.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { useShortcutStore } from "#src/stores/shortcuts/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { letAnswersRest } from "#test/support/answers-rest.ts";
import { draftsForTest } from "#test/support/drafts-for-test.ts";
import type { OfficeCommand } from "../talk/talks.ts";
import { OfficeComposer } from "./office-composer.tsx";

function openComposer() {
  const reset = () => {
    useChatStore.setState(useChatStore.getInitialState(), true);
    useTurnStateStore.getState().reset();
  };
  // A late word of another test's device may have opened a chat, which would get the files, or asked something.
  reset();
  onTestFinished(reset);
  draftsForTest();
  const sent: OfficeCommand[] = [];
  const { unmount } = render(
    <OfficeComposer
      agent={{ id: "main", name: "Tolv" }}
      draftKey="office"
      question={undefined}
      isRunning={false}
      isStopping={false}
      onSend={(command) => sent.push(command)}
      onStop={() => {}}
      onEdit={() => {}}
    />,
  );
  const field = screen.getByRole("textbox");
  const write = (text: string) => fireEvent.change(field, { target: { value: text } });
  const press = (held = {}) => fireEvent.keyDown(field, { key: "Enter", code: "Enter", ...held });
  return { sent, field, write, press, unmount };
}

test("a command is kept until it stands in its conversation, and its files go along once", () => {
  const { sent, field, write, press } = openComposer();
  const file = { type: "file", name: "plan.pdf", clientId: "f", uploadStatus: "uploaded" };
  act(() => void useChatStore.getState().addPendingAttachments([file]));
  const say = (text: string) => {
    write(text);
    press();
  };
  const kept = () => storage.getString(STORAGE_KEYS.chatDrafts);
  say("Draw the plan");
  say("Write the list");
  expect(sent.map(({ text, attachments }) => [text, attachments])).toEqual([
    ["Draw the plan", [file]],
    ["Write the list", []],
  ]);
  // Whatever ends the window now, the next one has them.
  expect([field, kept()]).toEqual([
    expect.objectContaining({ value: "" }),
    expect.stringMatching(/Draw the plan.*Write the list/s),
  ]);

  act(() => {
    sent[0]?.onAccepted();
    sent[1]?.onReturned("Write the list");
  });
  expect(field).toHaveProperty("value", "Write the list");
  expect(kept()).not.toContain("Draw the plan");
  const held = () => composerAttachmentsOf(useChatStore.getState(), "office");
  expect(held()).toEqual([]);

  // It was taken back while it waited for the agent.
  act(() => sent[0]?.onReturned("Draw the plan"));
  expect([field, held()]).toEqual([expect.objectContaining({ value: "Draw the plan\nWrite the list" }), [file]]);
});

test("the key that the user has chosen sends a command, and no other one", () => {
  onTestFinished(() => useShortcutStore.getState().resetAll());
  useShortcutStore.getState().setBinding("send-message", { code: "Enter", primary: true });
  const { sent, write, press } = openComposer();
  write("Draw the plan");
  press();
  expect(sent).toEqual([]);
  press({ ctrlKey: true });
  expect(sent).toMatchObject([{ text: "Draw the plan" }]);
});

test.each([
  ["was written before the agent asks something, and leaves just then, is no answer", false],
  ["is written after the question is its answer, however quickly", true],
])("what %s", (_, isLater) => {
  letAnswersRest(60_000);
  onTestFinished(() => useTurnStateStore.getState().reset());
  const { sent, write, press } = openComposer();
  if (!isLater) write("Then call Ana");
  const turn = { session_id: "c", turn_id: "t1", agent_id: "main", phase: "clarify" };
  act(() => useTurnStateStore.getState().applyTurnSnapshot([turn]));
  if (isLater) write("Then call Ana");
  press();
  expect(sent).toMatchObject([{ text: "Then call Ana", answers: isLater ? "c" : undefined }]);
});

test("an answer leaves at once and without files, which stay for the next command", () => {
  const info = vi.spyOn(notify, "info").mockReturnValue("");
  onTestFinished(() => {
    info.mockRestore();
    useTurnStateStore.getState().reset();
  });
  const { sent, write, press } = openComposer();
  const files = ["uploaded", "uploading"].map((uploadStatus) => {
    return { type: "file", name: uploadStatus, clientId: uploadStatus, uploadStatus };
  });
  const turn = { session_id: "c", turn_id: "t1", agent_id: "main", phase: "clarify" };
  act(() => void useChatStore.getState().addPendingAttachments(files));
  write("Soup");
  press();
  expect(sent).toEqual([]);
  act(() => useTurnStateStore.getState().applyTurnSnapshot([turn]));
  press();
  expect(sent).toMatchObject([{ text: "Soup", attachments: [], answers: "c" }]);
  act(() => sent[0]?.onAccepted());
  expect(composerAttachmentsOf(useChatStore.getState(), "office")).toEqual(files);
  expect(info.mock.lastCall?.[0]).toContain("files stay");

  // Words that come back wait for the user, not for the files.
  act(() => sent[0]?.onReturned("Soup"));
  const uploaded = files.map((file) => ({ ...file, uploadStatus: "uploaded" }));
  act(() => useChatStore.setState({ pendingAttachments: uploaded }));
  expect(sent).toHaveLength(1);
});

test.each([
  ["who leaves a command that still waits for its file hears that it wasn't sent", false],
  ["who signs out hears nothing of a command that waits for its file", true],
])("%s", (_, isSignOut) => {
  const info = vi.spyOn(notify, "info").mockReturnValue("");
  onTestFinished(() => info.mockRestore());
  const { sent, write, press, unmount } = openComposer();
  const file = { type: "file", name: "plan.pdf", clientId: "f2", uploadStatus: "uploading" };
  act(() => void useChatStore.getState().addPendingAttachments([file]));
  write("Read the plan");
  press();
  screen.getByRole("button", { name: /once the files/ });
  if (isSignOut) act(() => useAuthStore.setState({ userInfo: null }));
  unmount();
  const told = [expect.stringContaining("hasn’t been sent"), expect.anything()];
  expect([sent, info.mock.calls]).toEqual([[], isSignOut ? [] : [told]]);
});
