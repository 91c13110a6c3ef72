import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useDraftKey } from "./use-draft-key.ts";

test("what is typed goes on in the chat that was begun, and the next new chat has its own text again", () => {
  const { result, rerender } = renderHook(({ given }) => useDraftKey(given), { initialProps: { given: "new-chat" } });
  act(() => result.current.carryOnIn("first"));
  const keys = [result.current.draftKey];
  for (const given of ["first", "new-chat"]) {
    rerender({ given });
    keys.push(result.current.draftKey);
  }
  expect(keys).toEqual(["first", "first", "new-chat"]);
});
