import { act, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useInlineFiles } from "./use-inline-files.ts";

afterEach(() => useChatStore.setState({ pendingAttachments: [] }));

test("a reference keeps its place while the user is elsewhere, but not in a later message", () => {
  const bills = () => ({ type: "file", name: "Bills", path: "/Bills", contextLibraryType: "folder" }) as const;
  const show = (pendingAttachments: ReturnType<typeof bills>[]) =>
    act(() => useChatStore.setState({ pendingAttachments }));
  const { result, rerender } = renderHook(
    ({ draft }) =>
      useInlineFiles(
        useChatStore((state) => state.pendingAttachments),
        draft,
      ),
    { initialProps: { draft: "a" } },
  );
  const first = bills();
  show([first]);
  result.current.places.set("/Bills", 3);
  rerender({ draft: "b" });
  show([]);
  rerender({ draft: "a" });
  show([first]);
  expect(result.current.places.get("/Bills")).toBe(3);
  show([bills()]);
  expect(result.current.places.get("/Bills")).toBeUndefined();
});
