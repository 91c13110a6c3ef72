import { aroundEach, expect, vi } from "vitest";
import { withOwnClocks } from "./own-clocks.ts";

aroundEach(async (run) => {
  await withOwnClocks(run);
  expect(vi.isFakeTimers(), "clocks that this test leaves to those after it").toBe(false);
});
