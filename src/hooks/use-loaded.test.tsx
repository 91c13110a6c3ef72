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

test("what a change has left behind whose answer went with the connection is looked at once that is back", async () => {
  vi.spyOn(console, "warn").mockReturnValueOnce();
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  useConnectionStore.setState({ phase: "connected" });
  const answers = ["on", undefined, "off"];
  const load = async () => answers.shift() ?? Promise.reject(new Error("away"));
  const { result } = await act(async () => renderHook(() => useLoaded("switch", load)));
  await act(() => result.current.refresh());
  expect(result.current).toMatchObject({ value: "on", hasFailed: false });
  await act(async () => useConnectionStore.setState({ phase: "reconnecting" }));
  await act(async () => useConnectionStore.setState({ phase: "connected" }));
  expect(result.current.value).toBe("off");
});

test("an answer from before a change doesn't replace the one from after it", async () => {
  const answers = [0, 1, 2, 3].map(() => Promise.withResolvers<string>());
  const left = answers.map(({ promise }) => promise);
  const { result } = renderHook(() => useLoaded("switches", () => left.shift()!));
  await act(async () => answers[0]?.resolve("on"));
  await act(async () => {
    void result.current.refresh();
    void result.current.refresh();
    answers[2]?.resolve("off");
  });
  await act(async () => answers[1]?.resolve("on"));
  expect(result.current.value).toBe("off");
  void result.current.refresh();
  await act(async () => answers[3]?.resolve("on again"));
  expect(result.current.value).toBe("on again");
});
