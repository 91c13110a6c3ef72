import { renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { useDevicePlayUrl } from "./use-device-play-url.ts";

test("a player keeps its address until the file or the way to it changes", async () => {
  let token = 0;
  const clientAt = (baseUrl: string) => ({
    baseUrl,
    deviceSn: "MVT1",
    ensureAuth: () => Promise.resolve(),
    getPlayUrl: (path: string, version?: number) => `${baseUrl}${path}?${++token}&${version}`,
  });
  const { result, rerender } = renderHook(({ client, path }) => useDevicePlayUrl(client, path), {
    initialProps: { client: clientAt("a"), path: "/1" },
  });
  expect(result.current).toBeUndefined();
  await waitFor(() => expect(result.current).toMatch("a/1?1&"));
  const { current: first } = result;
  rerender({ client: clientAt("a"), path: "/1" });
  expect(result.current).toBe(first);
  rerender({ client: clientAt("b"), path: "/1" });
  expect(result.current).toBeUndefined();
  await waitFor(() => expect(result.current).toMatch("b/1?2&"));
});
