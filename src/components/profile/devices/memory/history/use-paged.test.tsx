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
  await act(async () => result.current.refresh());
  act(() => result.current.removeItems(8));
  await act(async () => result.current.loadMore());
  expect([shown(), result.current.loading, asked.length]).toEqual([[9], true, 2]);
  await answer(1, page(7, 10, 9, 8));
  expect([shown(), asked[2]?.place]).toEqual([[10, 9], { cursor: 7, version: "1" }]);
  act(() => result.current.removeItems(9));
  await answer(2, page(null, 7, 6));
  expect([shown(), result.current.loading, result.current.exhausted]).toEqual([[10, 7, 6], false, true]);
});

test("a row that has changed far down is shown anew, and the others stay", async () => {
  let day = Array.from({ length: 9 }, (_, at) => ({ id: 90 - at * 10, text: "as it was" }));
  const read = async (place: Place) => {
    const items = day.filter(({ id }) => id < (place?.cursor ?? Infinity)).slice(0, 3);
    const nextCursor = items.at(-1)!.id > day.at(-1)!.id ? items.at(-1)!.id : null;
    return { items, nextCursor, version: "1" };
  };
  const { result } = renderHook(() => usePaged(read, 100));
  const shown = () => result.current.items.map(({ id, text }) => (text === "as it was" ? id : `${id} ${text}`));
  await until(() => shown().length === 3);
  await act(async () => result.current.loadMore());
  await act(async () => result.current.loadMore());
  expect(shown()).toEqual([90, 80, 70, 60, 50, 40, 30, 20, 10]);

  // Its first note is gone, and with it its number.
  day = day.map((row) => (row.id === 50 ? { id: 52, text: "without it" } : row));
  await act(async () => result.current.refresh(59));
  expect([shown(), result.current.exhausted]).toEqual([[90, 80, 70, 60, "52 without it", 40, 30, 20, 10], true]);
  day = day.filter(({ id }) => id !== 52);
  await act(async () => result.current.refresh(59));
  expect(shown()).toEqual([90, 80, 70, 60, 40, 30, 20, 10]);
});
