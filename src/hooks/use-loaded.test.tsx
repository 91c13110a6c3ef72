import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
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

test("what was asked before a change never takes the place of what was asked after it", async () => {
  const asked: PromiseWithResolvers<string>[] = [];
  const load = () => {
    const answer = Promise.withResolvers<string>();
    asked.push(answer);
    return answer.promise;
  };
  const { result } = renderHook(() => useLoaded("who is signed in", load));
  const answer = (at: number, value: string) => act(async () => asked[at]?.resolve(value));
  await act(async () => void result.current.refresh());
  await answer(1, "one");
  await answer(0, "two");
  const seen = [result.current.value];
  await act(async () => void result.current.refresh());
  await act(async () => result.current.retry());
  await answer(2, "one");
  seen.push(result.current.value);
  await answer(3, "none");
  expect([...seen, result.current.value]).toEqual(["one", undefined, "none"]);
});

test("what has broken off with the connection comes by itself once that is back", async () => {
  vi.spyOn(console, "warn").mockReturnValueOnce();
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  useConnectionStore.setState({ phase: "reconnecting" });
  const answers = [Promise.reject(new Error("away")), Promise.resolve("there")];
  const { result } = await act(async () => renderHook(() => useLoaded("light", () => answers.shift()!)));
  expect(result.current.hasFailed).toBe(true);
  await act(async () => useConnectionStore.setState({ phase: "connected" }));
  expect(result.current).toMatchObject({ value: "there", hasFailed: false });
});
