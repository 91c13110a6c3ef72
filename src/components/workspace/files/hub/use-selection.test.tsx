import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import type { NasFileItem } from "#shared/device-files.ts";
import { useListSelection } from "./use-selection.ts";

test("rows that are chosen before the device has told them are chosen once it has", () => {
  const rows = ["a", "b", "c", "d"].map((path) => ({ path }) as NasFileItem);
  const unknown = () => undefined;
  const list = (rowAt: (index: number) => NasFileItem | undefined) => ({ rowAt, total: rows.length });
  const { result, rerender } = renderHook(useListSelection, { initialProps: list(unknown) });
  act(() => result.current.choose(1));
  act(() => result.current.choose(2, { range: true }));
  rerender(list((index) => rows[index]));
  expect([...result.current.selected.keys()]).toEqual(["b", "c"]);
});
