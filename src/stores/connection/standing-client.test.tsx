import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { useConnectionStore, useStandingLocalServerClient } from "./index.ts";

test("a page keeps its client while its device is sought anew, and loses it with the device", async () => {
  await connectedPage();
  const { result, targetSn } = useConnectionStore.getState();
  const { result: shown, unmount } = renderHook(useStandingLocalServerClient);
  const seen = (change: object) => {
    act(() => useConnectionStore.setState(change));
    return shown.current;
  };
  expect(seen({ result: null, phase: "reconnecting" })).toBe(result?.client);
  expect(seen({ targetSn: "MVT0000000009" })).toBeUndefined();
  expect(seen({ targetSn, result, phase: "connected" })).toBe(result?.client);
  unmount();
});
