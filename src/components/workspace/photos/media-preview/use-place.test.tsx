import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import type { MediaItem } from "#shared/media-item.ts";
import type { MediaSequence } from "./media-sequence.ts";
import { usePlace } from "./use-place.ts";

const itemOf = (path: string) => ({ path, filename: path }) as MediaItem;

/** A list of which only these parts are known, until they are asked for. */
function partlyKnown(paths: readonly string[], known: Set<number>, onLoaded: () => void): MediaSequence {
  return {
    total: paths.length,
    item: (place) => (known.has(place) ? itemOf(paths[place] ?? "") : undefined),
    placeOf: (path) => (known.has(paths.indexOf(path)) ? paths.indexOf(path) : -1),
    load: async (places) => {
      for (const place of places) known.add(place);
      onLoaded();
    },
  };
}

test("who goes on while the device deletes stays where they are, also when the list is read anew", async () => {
  const names = Array.from({ length: 1000 }, (_, at) => `/${at}`);
  let sequence = partlyKnown(names, new Set(names.keys()), () => {});
  const { result, rerender } = renderHook(() => usePlace(sequence, 500, () => {}));
  const shown = [result.current.item?.path];
  const { remove } = result.current;
  for (let press = 0; press < 3; press++) act(() => result.current.step(1));
  shown.push(result.current.item?.path);
  // The answer comes now, and then a list that knows only its beginning.
  act(() => remove("/500"));
  shown.push(result.current.item?.path);
  const left = names.filter((name) => !["/500", "/20", "/21"].includes(name));
  sequence = partlyKnown(left, new Set([0, 1, 2]), () => {});
  rerender();
  shown.push(result.current.item?.path);
  await act(async () => {});
  shown.push(result.current.item?.path);
  act(() => result.current.step(-1));
  shown.push(result.current.item?.path);
  expect(shown).toEqual(["/500", "/503", "/503", "/503", "/503", "/502"]);

  // Whoever stays sees the next one, and the one before when there is none.
  act(() => result.current.remove("/502"));
  expect(result.current.item?.path).toBe("/503");
  act(() => result.current.goTo(left.length - 1));
  await act(async () => {});
  act(() => result.current.remove("/999"));
  expect(result.current.item?.path).toBe("/998");
});
