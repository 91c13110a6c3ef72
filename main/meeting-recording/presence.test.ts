import { expect, test, vi } from "vitest";
import type { ShellWindow } from "#platform/shell.ts";
import { hostForTest } from "#test/support/host.ts";

test("the small window comes while the main one is away, and stands where the user has put it", async () => {
  const { host, shell, desktopOf } = hostForTest();
  const main = host.main.open();
  const { recordings } = await desktopOf(main);
  const small = (): ShellWindow | undefined => shell.windows.find(({ role }) => role === "recording-widget");
  const away = async () => {
    main.setMode("minimized");
    await expect.poll(small).toBeDefined();
    return small()!;
  };
  main.focus();
  recordings?.reportPresence?.({ phase: "recording", elapsedMs: 1000, paused: false, pauseFailed: false });

  const first = await away();
  const { x, y } = first.state.bounds;
  (await desktopOf(first)).meetingRecordingWidget?.moved?.({ x: x - 300, y: y - 200 });
  main.restore();
  main.focus();
  await expect.poll(small).toBeUndefined();
  expect((await away()).state.bounds).toMatchObject({ x: x - 300, y: y - 200 });

  // A screen that is gone takes it nowhere that can't be seen.
  (await desktopOf(small()!)).meetingRecordingWidget?.moved?.({ x: 90_000, y: -90_000 });
  main.restore();
  main.focus();
  await expect.poll(small).toBeUndefined();
  const { bounds } = (await away()).state;
  const { workArea } = shell.displays[0]!;
  expect([bounds.x + bounds.width, bounds.y]).toEqual([workArea.x + workArea.width, workArea.y]);

  // The main window is asked for, and the system leaves it where it is.
  vi.spyOn(host.main, "focus").mockImplementation(() => undefined);
  (await desktopOf(small()!)).meetingRecordingWidget?.command?.("show-main");
  await expect.poll(small).toBeUndefined();
  await expect.poll(small).toBeDefined();

  recordings?.reportPresence?.({ phase: "idle", elapsedMs: 0, paused: false, pauseFailed: false });
  await expect.poll(small).toBeUndefined();
});
