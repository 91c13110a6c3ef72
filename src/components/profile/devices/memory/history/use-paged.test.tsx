import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import type { Page, Place } from "#src/stores/portable-memory/read-pages.ts";
import { until } from "#test/support/until.ts";
import { usePaged } from "./use-paged.ts";

type Row = { id: number };

test("what is deleted while a day is read stays deleted, and more that is asked for meanwhile comes", async () => {
  const asked: { place: Place; answer: (page: Page<Row>) => void }[] = [];
  const read = (place: Place) => new Promise<Page<Row>>((answer) => void asked.push({ place, answer }));
  const { result } = renderHook(() => usePaged(read, 100));
  const page = (nextCursor: number | null, ...ids: number[]) => ({
    items: ids.map((id) => ({ id })),
    nextCursor,
    version: "1",
  });
  const answer = async (at: number, given: Page<Row>) => {
    const { answer } = await until(() => asked[at]);
    await act(async () => answer(given));
  };
  const shown = () => result.current.items.map(({ id }) => id);
  await answer(0, page(7, 9, 8));

  // The day has grown, and is looked at by itself.
  await act(async () => result.current.refreshHead());
  act(() => result.current.removeItems(8));
  await act(async () => result.current.loadMore());
  expect([shown(), result.current.loading, asked.length]).toEqual([[9], true, 2]);
  await answer(1, page(7, 10, 9, 8));
  expect([shown(), asked[2]?.place]).toEqual([[10, 9], { cursor: 7, version: "1" }]);
  act(() => result.current.removeItems(9));
  await answer(2, page(null, 7, 6));
  expect([shown(), result.current.loading, result.current.exhausted]).toEqual([[10, 7, 6], false, true]);
});
