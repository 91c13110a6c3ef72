import { aroundEach, expect, vi } from "vitest";
import { withOwnClocks } from "./own-clocks.ts";

aroundEach(async (run) => {
  await withOwnClocks(run);
  const areLeft = vi.isFakeTimers();
  // Only the test that has left them fails, and none after it.
  vi.useRealTimers();
  expect(areLeft, "clocks that this test leaves to those after it").toBe(false);
});
