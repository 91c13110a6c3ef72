import { expect, test } from "vitest";
import type { ShellWindow } from "#platform/shell.ts";
import { hostForTest } from "#test/support/host.ts";

const device = { baseUrl: "http://192.0.2.1:9090", deviceSn: "MVT1" };
const app = { mode: "app" as const, ...device, appName: "garden", title: "Garden" };
const photos = { mode: "photos" as const, ...device, title: "Photos" };
const file = (filename: string) => ({
  mode: "file" as const,
  ...device,
  file: { path: `/${filename}`, filename, size: 1 },
});

async function started(options: Parameters<typeof hostForTest>[0] = {}) {
  const around = hostForTest(options);
  const main = around.host.main.open();
  const { previewWindow } = await around.desktopOf(main);
  const others = () => around.shell.windows.filter((window) => window !== main);
  const viewerOf = async (window: ShellWindow | undefined) => (await around.desktopOf(window!)).previewWindow;
  return { ...around, main, page: previewWindow, others, viewerOf };
}

test("files share one window; each app and the photos of each device have their own, until the main page goes", async () => {
  const { page, others, viewerOf, main } = await started();
  await page?.open?.(file("a.txt"));
  const [preview] = others();
  expect(await (await viewerOf(preview))?.takePayload?.()).toEqual(file("a.txt"));
  await page?.open?.(file("b.txt"));
  expect(await (await viewerOf(preview))?.takePayload?.()).toEqual(file("b.txt"));

  const opened = [
    await page?.openApp?.(app),
    await page?.openApp?.(app),
    await page?.openPhotos?.(photos),
    await page?.openPhotos?.({ ...photos, deviceSn: "MVT2" }),
  ];
  expect([opened, others().map(({ role, looks }) => `${role} ${looks.title}`)]).toEqual([
    [true, true, true, true],
    ["preview Morvane Tolv", "app Garden", "photos Photos", "photos Photos"],
  ]);
  const viewer = await viewerOf(others()[1]);
  expect([await viewer?.toggleMaximizeSelf?.(), await viewer?.isSelfMaximized?.(), viewer?.openApp]).toEqual([
    true,
    true,
    undefined,
  ]);
  viewer?.closeSelf?.();
  await expect.poll(() => others().length).toBe(3);
  main.destroy();
  expect(others()).toEqual([]);
});

test("a window is seen as soon as its page says that something stands in it", async () => {
  const { page, others, viewerOf } = await started({ tellsPaint: false });
  await page?.open?.(file("a.txt"));
  const [window] = others();
  const viewer = await viewerOf(window);
  expect(window?.state.visible).toBe(false);
  viewer?.reportDrawn?.();
  await expect.poll(() => window?.state.visible).toBe(true);
});

test("a window may use the device of what it shows, also while the next file waits for its page to go", async () => {
  const { page, others, viewerOf, host } = await started();
  await page?.open?.(file("a.txt"));
  const [window] = others();
  const before = await viewerOf(window);
  await before?.takePayload?.();
  const own = window!.page!;
  const lease = await host.refreshLock.acquire(own);
  const next = { ...file("b.txt"), deviceSn: "MVT2" };
  await page?.open?.(next);
  expect([await before?.takePayload?.(), host.devices.onlyDeviceOf.get(window!)]).toEqual([file("a.txt"), "MVT1"]);
  host.refreshLock.release(own, lease);
  await expect.poll(() => window?.page !== own).toBe(true);
  expect([await (await viewerOf(window))?.takePayload?.(), host.devices.onlyDeviceOf.get(window!)]).toEqual([
    next,
    "MVT2",
  ]);
});

test("the photos of a device open its files in a window of their own, and nobody else's", async () => {
  const { page, others, viewerOf } = await started();
  await page?.openPhotos?.(photos);
  const opener = await viewerOf(others()[0]);
  for (const wrong of [{ baseUrl: "http://198.51.100.7" }, { deviceSn: "MVT2" }])
    await expect(opener?.open?.({ ...file("a.txt"), ...wrong })).rejects.toThrow("may not show");
  expect(others()).toHaveLength(1);
  await opener?.open?.(file("a.txt"));
  expect(await (await viewerOf(others()[1]))?.takePayload?.()).toEqual(file("a.txt"));
});

test.each([
  ["a title of blanks", { ...photos, title: "  " }, { ...photos, title: "Photos" }],
  ["a long title", { ...app, title: "x".repeat(500) }, { ...app, title: "x".repeat(200) }],
  ["no title", { ...app, title: undefined }, { ...app, title: "garden" }],
  ["an empty token", { ...app, localAccessToken: "" }, app],
  ["a token that is none", { ...app, localAccessToken: 5 }, undefined],
  ["an empty way", { ...photos, connectionMode: "" }, undefined],
  ["another name", { ...app, appName: "../x" }, undefined],
  ["no device", { ...app, deviceSn: "" }, undefined],
])("a payload with %s", async (_, given, expected) => {
  const { page, others, viewerOf } = await started();
  const open = given.mode === "app" ? page?.openApp : page?.openPhotos;
  expect(await open?.(given as never)).toBe(expected !== undefined);
  expect(expected && (await (await viewerOf(others()[0]))?.takePayload?.())).toEqual(expected);
});

test("a window that refreshes the session's tokens goes when it is done, unless it is wanted again", async () => {
  const { page, others, desktopOf, host } = await started();
  await page?.openApp?.(app);
  const [window] = others();
  const { previewWindow } = await desktopOf(window!);
  const own = window!.page!;
  const lease = await host.refreshLock.acquire(own);
  previewWindow?.closeSelf?.();
  await expect.poll(() => window?.state.visible).toBe(false);
  await page?.openApp?.(app);
  expect([window?.state.visible, others().length]).toEqual([true, 1]);
  host.refreshLock.release(own, lease);
  expect([window?.closed, window?.state.visible]).toEqual([false, true]);

  const again = await host.refreshLock.acquire(own);
  page?.closeAll?.();
  expect([window?.closed, window?.state.visible]).toEqual([false, false]);
  host.refreshLock.release(own, again);
  await expect.poll(() => window?.closed).toBe(true);
});
