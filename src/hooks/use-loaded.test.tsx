import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { enterSessionEpoch, epochAfter, getSessionEpoch } from "#src/utils/session/epoch.ts";
import { useLoaded } from "./use-loaded.ts";

test("what was loaded for an account that has gone doesn't show to the next one, who gets its own", async () => {
  vi.spyOn(console, "warn").mockReturnValueOnce();
  const asked: PromiseWithResolvers<string>[] = [];
  const load = () => {
    const answer = Promise.withResolvers<string>();
    asked.push(answer);
    return answer.promise;
  };
  const { result } = renderHook(() => [useLoaded("folders", load), useLoaded("tags", load)]);
  await act(async () => {
    enterSessionEpoch(epochAfter(getSessionEpoch()));
    asked[0]?.resolve("of the account before");
    asked[1]?.reject(new Error("signed out"));
  });
  expect(result.current).toMatchObject([0, 1].map(() => ({ value: undefined, hasFailed: false })));
  await act(async () => asked.slice(2).forEach(({ resolve }, at) => resolve(`own ${at}`)));
  expect(result.current.map(({ value }) => value)).toEqual(["own 0", "own 1"]);
});
