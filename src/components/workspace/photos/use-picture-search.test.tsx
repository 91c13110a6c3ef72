import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { usePictureSearch } from "./use-picture-search.ts";

test("a new search doesn't begin with the hits of the last one, and nobody hears that nothing is found before it was looked for", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const cat = { path: "/photos", name: "cat.jpg", file_type: 1 };
  const client = { aiSearchByIndex: async ({ q }: { q: string }) => ({ hits: q === "cat" ? [cat] : [] }) };
  const { result, rerender } = renderHook(
    (query: string) => usePictureSearch(client as unknown as LocalServerClient, query),
    { initialProps: "cat" },
  );
  const found = () => [result.current.query, result.current.source?.total, result.current.isPending];
  const answered = () => act(() => vi.advanceTimersByTimeAsync(300));
  await answered();
  expect(found()).toEqual(["cat", 1, false]);
  rerender("");
  rerender("dog");
  expect(found()).toEqual(["", undefined, true]);
  await answered();
  expect(found()).toEqual(["dog", 0, false]);
  rerender("cat");
  expect(found()).toEqual(["dog", 0, true]);
  await answered();
  expect(found()).toEqual(["cat", 1, false]);
});
