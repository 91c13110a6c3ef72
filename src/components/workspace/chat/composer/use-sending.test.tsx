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
