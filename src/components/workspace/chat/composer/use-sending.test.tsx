import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { getComposerText, moveComposerText, setComposerText } from "./composer-text.ts";
import { useSending } from "./use-sending.ts";

type Shown = { draftKey?: string; place: string };

test.each([
  ["what stands in the box, with what was typed since", undefined, "new", ["buy milk and bread"]],
  ["an offered text", { isWritten: false }, "new", ["buy milk"]],
  ["nothing in another conversation", undefined, "old", []],
])("sent before it is known whose chat this is, there leaves later: %s", async (_, manner, place, sent) => {
  const onSend = vi.fn(async () => true);
  const initialProps: Shown = { place: "new" };
  const { result, rerender } = renderHook(
    ({ draftKey, place }: Shown) =>
      useSending({ draftKey, place, state: { mode: "send" }, mode: undefined, onSend, onArrived: () => {} }),
    { initialProps },
  );
  setComposerText(undefined, "buy milk");
  await act(() => result.current("buy milk", manner));
  expect(onSend).not.toHaveBeenCalled();
  setComposerText(undefined, "buy milk and bread");
  moveComposerText(undefined, "c");
  await act(async () => rerender({ draftKey: "c", place }));
  await act(async () => rerender({ draftKey: "d", place: "new" }));
  expect(onSend.mock.calls).toEqual(sent.map((text) => [text, {}]));
  expect(getComposerText("c")).toBe(manner || !sent.length ? "buy milk and bread" : "");
  setComposerText("c", "");
});

test("a message behind the first one of a blank chat goes to where that went, wherever the user is by then", async () => {
  const begun = Promise.withResolvers<{ accepted: boolean; conversationId: string }>();
  const onSend = vi.fn(() => begun.promise);
  const { result, rerender } = renderHook(
    ({ place }: Shown) =>
      useSending({ draftKey: "n", place, state: { mode: "send" }, mode: undefined, onSend, onArrived: () => {} }),
    { initialProps: { place: "blank 1" } },
  );
  const sent = [result.current("one"), result.current("two")];
  rerender({ place: "blank 2" });
  sent.push(result.current("another"));
  begun.resolve({ accepted: true, conversationId: "c" });
  await act(() => Promise.all(sent));
  expect(onSend.mock.calls).toEqual([
    ["one", {}],
    ["two", { targetConversationId: "c" }],
    ["another", {}],
  ]);
});
