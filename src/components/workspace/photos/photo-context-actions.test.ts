import { afterEach, expect, test, vi } from "vitest";
import type { PhotoContextRequest } from "./photo-context-actions.ts";

/** Each loading of the module is a window of its own. */
async function openWindow() {
  vi.resetModules();
  return (await import("./photo-context-actions.ts")).photoContextActions;
}

const ended: (() => void)[] = [];
afterEach(() => {
  for (const end of ended.splice(0)) end();
  vi.useRealTimers();
});

const photo = (path: string) => ({ path, name: "a.jpg", fileType: 1 as const, isDir: false as const });
const request: PhotoContextRequest = {
  action: "context",
  deviceSn: "A",
  principal: "u",
  sessionEpoch: "3",
  target: photo("/Photos/..b/a.jpg"),
  targets: [photo("/Photos/..b/a.jpg")],
  truncated: false,
};

test("only the main window answers what another window asks", async () => {
  const [main, detached, photos] = [await openWindow(), await openWindow(), await openWindow()];
  const seen: unknown[] = [];
  const answering = (name: string, answer: () => boolean) => async (asked: PhotoContextRequest) => {
    seen.push([name, asked]);
    return answer();
  };
  ended.push(
    main.register(
      answering("old", () => false),
      { fromOtherWindows: false },
    ),
    detached.register(
      answering("detached", () => false),
      { fromOtherWindows: false },
    ),
    main.register(
      answering("main", () => true),
      { fromOtherWindows: true },
    ),
  );
  ended[0]?.();
  expect([await photos.request(request), await main.request(request), await detached.request(request)]).toEqual([
    true,
    true,
    false,
  ]);
  expect(seen).toEqual([
    ["main", request],
    ["main", request],
    ["detached", request],
  ]);
});

test("a window doesn't wait until the user has decided in another one", async () => {
  const [main, photos] = [await openWindow(), await openWindow()];
  const asking = (_: PhotoContextRequest, asksUser: () => void) => {
    asksUser();
    return new Promise<boolean>(() => {});
  };
  ended.push(main.register(asking, { fromOtherWindows: true }));
  expect(await photos.request(request)).toBeUndefined();
});

test("a failing workspace and none at all both count as not carried out", async () => {
  const [main, photos] = [await openWindow(), await openWindow()];
  const end = main.register(() => Promise.reject(new Error("no")), { fromOtherWindows: true });
  expect(await photos.request(request)).toBe(false);
  end();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const answer = photos.request(request);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await answer).toBe(false);
});

test.each([
  { name: "a way out of the folder", change: { target: photo("/a/../b") } },
  { name: "a backslash", change: { target: photo("/a\\b") } },
  { name: "a control character", change: { target: photo("/a\nb") } },
  { name: "an address", change: { target: photo("https://a/b") } },
  { name: "a folder", change: { target: { ...photo("/a"), isDir: true } } },
  { name: "nothing", change: { targets: [] } },
  { name: "17 photos", change: { targets: Array.from({ length: 17 }, () => photo("/a")) } },
])("refuses $name", async ({ change }) => {
  const main = await openWindow();
  const handler = vi.fn<() => Promise<boolean>>(async () => true);
  ended.push(main.register(handler, { fromOtherWindows: true }));
  expect([await main.request({ ...request, ...change } as PhotoContextRequest), handler.mock.calls]).toEqual([
    false,
    [],
  ]);
});
