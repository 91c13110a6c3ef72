import { expect, onTestFinished, test, vi } from "vitest";
import { tokenStorage } from "#src/utils/session/index.ts";
import { startMemory } from "./start.ts";

test("a memory that couldn't go on for a moment is asked again", async () => {
  vi.useFakeTimers();
  vi.spyOn(tokenStorage, "getUserSub").mockReturnValue("ann");
  const resumeForAccount = vi.fn(async () => {}).mockRejectedValueOnce(new Error("EMFILE"));
  globalThis.desktop = { portableMemory: { resumeForAccount } } as unknown as typeof globalThis.desktop;
  onTestFinished(() => {
    globalThis.desktop = undefined;
    vi.useRealTimers();
  });
  startMemory();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(resumeForAccount.mock.calls).toEqual([["ann"], ["ann"]]);
});
