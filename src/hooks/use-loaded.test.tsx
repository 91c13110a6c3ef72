import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { enterSessionEpoch, epochAfter, getSessionEpoch } from "#src/utils/session/epoch.ts";
import { useLoaded } from "./use-loaded.ts";

test("what was loaded for an account that has gone doesn't show to the next one", async () => {
  vi.spyOn(console, "warn").mockReturnValueOnce();
  const asked = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  const { result } = renderHook(() => asked.map(({ promise }, at) => useLoaded(`folders ${at}`, () => promise)));
  await act(async () => {
    enterSessionEpoch(epochAfter(getSessionEpoch()));
    asked[0]?.resolve("of the account before");
    asked[1]?.reject(new Error("signed out"));
  });
  expect(result.current).toMatchObject([0, 1].map(() => ({ value: undefined, hasFailed: false })));
});
