import { expect, onTestFinished, test, vi } from "vitest";
import { deleteFromDay } from "./read-pages.ts";

test("what is deleted right after something else waits for the day, and isn't told as a failure", async () => {
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
    globalThis.desktop = undefined;
  });
  let reads = 0;
  const getRecordPage = async () => {
    // As long as the first deletion runs.
    if (++reads < 3) throw new Error("source-changed");
    return { items: [{ id: 7, sourceCount: 2 }], nextCursor: null, version: "new" };
  };
  const deleteRecordGroup = vi.fn(async () => ({ deleted: 2, excluded: false }));
  globalThis.desktop = { portableMemory: { getRecordPage, deleteRecordGroup } } as unknown as typeof globalThis.desktop;
  const deleted = deleteFromDay("2024-05-01", { id: 7, lastId: 7, sourceCount: 2 }, "ann", false);
  await vi.runAllTimersAsync();
  expect(await deleted).toBe("done");
  expect(deleteRecordGroup).toHaveBeenCalledWith("ann", expect.objectContaining({ version: "new" }), false);
});
