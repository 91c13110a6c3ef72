import { act, fireEvent, screen } from "@testing-library/react";
import { createRef } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { letAnswersRest } from "#test/support/answers-rest.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ChatInput, type ChatInputHandle } from "./chat-input.tsx";

const answer = { kind: "answer", turnId: "t1", questionItemId: "i1" };

test.each([
  [
    "was written before the agent asks something, and leaves just then, is the next message",
    60_000,
    false,
    { kind: "queue" },
  ],
  ["was written before, and leaves once the question could be read, is its answer", 0, false, answer],
  ["is written after the question is its answer, however quickly", 60_000, true, answer],
])("what %s", async (_, restMs, isLater, intent) => {
  letAnswersRest(restMs);
  onTestFinished(() => useChatStore.setState(useChatStore.getInitialState(), true));
  const onSend = vi.fn(async () => true);
  const chat = { draftKey: "c", conversationId: "c", onSend, onSent: () => {} };
  await renderInRouter(<ChatInput currentAgent={{ id: "main", name: "Tolv" }} {...chat} />);
  const box = screen.getByRole("textbox");
  const write = () => fireEvent.change(box, { target: { value: "Then call Ana" } });
  if (!isLater) write();
  const question = { awaitingApproval: { approvalId: "a1" }, awaitingQuestionItemId: "i1" };
  const asking = { id: "m1", role: "agent", content: "Send it?", createdAt: "", turnId: "t1", ...question } as const;
  act(() => useChatStore.setState({ turnIdBySession: new Map([["c", "t1"]]), messagesByConv: { c: [asking] } }));
  if (isLater) write();
  fireEvent.keyDown(box, { key: "Enter", code: "Enter" });
  await expect.poll(() => onSend.mock.lastCall).toMatchObject(["Then call Ana", { intent }]);
});

test.each([
  ["the plain editor", []],
  ["the one with references", [{ type: "file", name: "Gas", path: "/Gas", contextLibraryType: "file" }] as const],
])("%s names the row that Enter means, as long as there is one", async (_, pendingAttachments) => {
  onTestFinished(() => useChatStore.setState(useChatStore.getInitialState(), true));
  await connectedPage();
  useChatStore.setState({ pendingAttachments: [...pendingAttachments] });
  const chat = { draftKey: "slash", conversationId: null, onSend: async () => true, onSent: () => {} };
  const input = createRef<ChatInputHandle>();
  await renderInRouter(<ChatInput ref={input} currentAgent={{ id: "main", name: "Tolv" }} {...chat} />);
  await expect.poll(() => document.querySelectorAll("div[role=textbox]").length).toBe(pendingAttachments.length);
  const named = () => {
    const id = screen.getByRole("textbox").getAttribute("aria-activedescendant");
    return id === null ? undefined : document.getElementById(id);
  };
  act(() => void input.current?.setText("/"));
  await screen.findByRole("option", { name: /^\/weekly-dinners/ });
  expect(named()).toBe(screen.getByRole("option", { selected: true }));
  expect(named()?.textContent).toMatch(/^\/plan/);
  fireEvent.pointerMove(screen.getByRole("option", { name: /^\/goal/ }));
  expect(named()?.textContent).toMatch(/^\/goal/);
  act(() => void input.current?.setText("Then call Ana"));
  expect(named()).toBeUndefined();
});
