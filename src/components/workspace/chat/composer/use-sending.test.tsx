import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { getComposerText, moveComposerText, setComposerText } from "./composer-text.ts";
import { useSending } from "./use-sending.ts";

test.each([
  ["what stands in the box, with what was typed since", undefined, "buy milk and bread"],
  ["an offered text", { isWritten: false }, "buy milk"],
])("sent before it is known whose chat this is, it leaves as soon as that is known: %s", async (_, manner, sent) => {
  const onSend = vi.fn(async () => true);
  const { result, rerender } = renderHook(
    ({ draftKey }: { draftKey?: string }) =>
      useSending({ draftKey, state: { mode: "send" }, mode: undefined, onSend, onArrived: () => {} }),
    { initialProps: {} },
  );
  setComposerText(undefined, "buy milk");
  await act(() => result.current("buy milk", manner));
  expect(onSend).not.toHaveBeenCalled();
  setComposerText(undefined, "buy milk and bread");
  moveComposerText(undefined, "c");
  await act(async () => rerender({ draftKey: "c" }));
  await act(async () => rerender({ draftKey: "d" }));
  expect(onSend.mock.calls).toEqual([[sent, {}]]);
  expect(getComposerText("c")).toBe(manner ? "buy milk and bread" : "");
  setComposerText("c", "");
});
