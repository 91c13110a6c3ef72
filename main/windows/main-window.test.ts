import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WindowModel } from "#platform/common/window-model.ts";
import type { Display, ShellWindow } from "#platform/shell.ts";
import { hostForTest } from "#test/support/host.ts";
import { GuideWindowHandoffs } from "./guide-handoffs.ts";
import { latestForPage } from "./latest-for-page.ts";
import { windowsWorkspaceOptions } from "./looks.ts";

beforeEach(
  () => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] }),
);
afterEach(() => void vi.useRealTimers());

const display = (width: number, height: number): Display => {
  const area = { x: 0, y: 0, width, height };
  return { id: "1", bounds: area, workArea: area, scale: 1, primary: true } as Display;
};

/** The host with its main window, whose page has painted. */
async function started(options: Parameters<typeof hostForTest>[0] = {}) {
  const run = hostForTest(options);
  const { main } = run.host;
  const desktopNow = async () => (await run.desktopOf(main.current as ShellWindow)).window;
  main.open();
  const page = await desktopNow();
  return { ...run, main, page, desktopNow };
}

test("Windows: the workspace gets its own window, shown once its first route has painted", async () => {
  const { main, page, desktopNow, shell } = await started({ platform: "win32" });
  const onboarding = main.current;
  expect(await page?.openWorkspaceWindow?.("/elsewhere")).toBe(false);
  expect(await page?.openWorkspaceWindow?.("/workspace/chat?a=1")).toBe(true);
  await vi.advanceTimersByTimeAsync(0);

  const workspace = main.current as ShellWindow;
  expect(shell.windows).toEqual([workspace]);
  expect(onboarding?.closed).toBe(true);
  expect(workspace.page?.address).toMatch(/index\.html#\/workspace\/chat\?a=1$/);
  expect(workspace.looks).toMatchObject({ titleBar: "hidden", leastSize: { width: 1024, height: 700 } });
  const newPage = await desktopNow();
  expect(newPage?.usesNativeWindowControls).toBe(true);
  expect(await page?.isMaximized?.().catch(() => "gone")).toBe("gone");

  await vi.advanceTimersByTimeAsync(1000);
  expect(workspace.state.visible).toBe(false);
  await newPage?.setOnboardingPresentation?.("workspace");
  await vi.advanceTimersByTimeAsync(59);
  expect(workspace.state.visible).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(workspace.state.visible).toBe(true);
});

test("Windows: a shell without looks of its own keeps one window from the sign-in to the end of the first talk", async () => {
  const displays = [display(1280, 672)];
  const { main, page, shell } = await started({ platform: "win32", looks: [], displays, tellsPaint: false });
  const window = main.current as ShellWindow;
  expect(window.state.visible).toBe(false);
  await page?.setOnboardingPresentation?.("onboarding");
  expect(window.state.visible).toBe(true);
  expect(await page?.openWorkspaceWindow?.("/workspace/chat")).toBe(false);
  await page?.setOnboardingPresentation?.("workspace");
  expect(await page?.openGuideWindow?.({ kind: "resume", sn: "MT-1" })).toBe(false);
  await page?.setOnboardingPresentation?.("onboarding");
  await page?.setOnboardingPresentation?.("workspace");
  await vi.advanceTimersByTimeAsync(2000);
  expect(shell.windows).toEqual([window]);
  expect([page?.usesNativeWindowControls, window.state.bounds.height]).toEqual([false, 672]);
});

test("Windows: whoever sets up a device in the middle of a recording keeps its window, and the recording", async () => {
  const { main, page, desktopOf } = await started({ platform: "win32" });
  await page?.openWorkspaceWindow?.("/workspace/meetings");
  await vi.advanceTimersByTimeAsync(0);
  const workspace = main.current as ShellWindow;
  const { recordings, window } = await desktopOf(workspace);
  await recordings?.syncContext?.({ accountId: "ada", deviceSn: "SN1" });
  const recording = await recordings?.start?.({});
  expect(await window?.setOnboardingPresentation?.("onboarding")).toBe(false);
  await vi.advanceTimersByTimeAsync(100);
  expect(main.current).toBe(workspace);
  await recordings?.finish?.(recording?.sessionId ?? "", 1000);
  expect(await window?.setOnboardingPresentation?.("onboarding")).toBe(true);
  await vi.advanceTimersByTimeAsync(100);
  expect(workspace.closed).toBe(true);
});

test("the application has started with the first main window that has a picture, also when one before it never got any", async () => {
  const { main } = hostForTest({ platform: "win32" }).host;
  const seen: string[] = [];
  const first = main.open();
  first.on("ready", () => seen.push("first"));
  void main.seen.then(() => seen.push("main"));
  first.destroy();
  await vi.advanceTimersByTimeAsync(10);
  expect(seen).toEqual([]);
  main.focus();
  await vi.advanceTimersByTimeAsync(10);
  expect(seen).toEqual(["main"]);
});

test("Windows: a guide opens in a window of its own and gets its intent once; the workspace comes back as it was", async () => {
  const { main, page, desktopNow } = await started({ platform: "win32" });
  await page?.setOnboardingPresentation?.("workspace");
  await vi.advanceTimersByTimeAsync(2000);
  const workspace = await desktopNow();
  main.current?.setBounds({ x: 10, y: 20, width: 1200, height: 800 });
  expect(await workspace?.setGuideCompact?.(true)).toBe(true);

  expect(await workspace?.openGuideWindow?.({ kind: "nonsense", sn: "MT-1" })).toBe(false);
  expect(await workspace?.openGuideWindow?.({ kind: "resume", sn: "mt-1" })).toBe(true);
  expect(await workspace?.openGuideWindow?.({ kind: "resume", sn: "MT-1" })).toBe(false);
  await vi.advanceTimersByTimeAsync(0);

  const guide = await desktopNow();
  expect(main.current?.page?.address).toMatch(/#\/onboarding\/conversation\?sn=MT-1&resume=1$/);
  expect(await guide?.takeGuideHandoff?.()).toEqual({ kind: "resume", sn: "MT-1" });
  expect(await guide?.takeGuideHandoff?.()).toBeNull();

  await guide?.setOnboardingPresentation?.("workspace");
  await vi.advanceTimersByTimeAsync(0);
  expect(main.current?.state.bounds).toEqual({ x: 10, y: 20, width: 1200, height: 800 });
  await vi.advanceTimersByTimeAsync(1499);
  expect(main.current?.state.visible).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(main.current?.state.visible).toBe(true);
});

test("Windows: what a menu was asked for without a window is shown by the workspace's own, not by the one before it", async () => {
  const { host, desktopOf } = hostForTest({ platform: "win32" });
  const { main } = host;
  const shown: [string, ShellWindow][] = [];
  const show = latestForPage<string>(main, (value, window) => shown.push([value, window]));
  show("a chat");
  const first = main.current as ShellWindow;
  const { window: page } = await desktopOf(first);
  show("transfers");
  await page?.setOnboardingPresentation?.("workspace");
  await vi.advanceTimersByTimeAsync(2000);
  const workspace = main.current as ShellWindow;
  expect([first.closed, workspace.state.visible, shown.at(-1)]).toEqual([true, true, ["transfers", workspace]]);
  // Whoever has seen it isn't shown it again.
  const { window: next } = await desktopOf(workspace);
  await next?.setOnboardingPresentation?.("onboarding");
  await vi.advanceTimersByTimeAsync(2000);
  expect([workspace.closed, shown.at(-1)?.[1]]).toEqual([true, workspace]);
});

test("a window that was hidden comes back when the application is started again, one without a picture doesn't", async () => {
  const { main, page, host } = await started({ platform: "darwin" });
  const startAgain = () => host.launches.arrived({ arguments: [], folder: "" });
  await startAgain();
  expect(main.current?.state.visible).toBe(false);
  await page?.setOnboardingPresentation?.("workspace");
  await vi.advanceTimersByTimeAsync(2000);
  main.toggle();
  expect(main.current?.state.visible).toBe(false);
  await startAgain();
  expect(main.current?.state.visible).toBe(true);
  for (const mode of ["maximized", "minimized"] as const) main.current?.setMode(mode);
  await startAgain();
  expect(main.current?.state.mode).toBe("maximized");
});

test("the page brings its window to the front, also from the taskbar", async () => {
  const { main, page } = await started();
  await page?.setOnboardingPresentation?.("workspace");
  await vi.advanceTimersByTimeAsync(2000);
  main.current?.setMode("minimized");
  page?.comeForward?.();
  expect(main.current?.state).toMatchObject({ mode: "normal", visible: true });
});

test("a page that crashes is loaded again, but not without end", async () => {
  const { main, system } = await started();
  const window = main.current as ShellWindow;
  for (const comesBack of [true, false]) {
    system.pageLost(window);
    expect(window.page).toBeUndefined();
    await vi.advanceTimersByTimeAsync(10);
    expect(window.page !== undefined).toBe(comesBack);
  }
});

test("a window isn't replaced or closed while its page refreshes the session", async () => {
  const { main, desktopOf, host } = await started({ platform: "win32" });
  const window = main.current as ShellWindow;
  const desktop = await desktopOf(window);
  const lease = (await desktop.auth?.acquireRefreshLock?.()) ?? "";
  await desktop.window?.openWorkspaceWindow?.("/workspace");
  await vi.advanceTimersByTimeAsync(10);
  expect(main.current).toBe(window);

  const preview = host.windows.open({ role: "preview", address: "/preview.html" });
  const other = await desktopOf(host.windows.open({ role: "main", address: "/index.html" }));
  const next = host.shell.windows.at(-1) as ShellWindow;
  const waits = other.auth?.acquireRefreshLock?.();
  host.windows.destroySafely(preview);
  expect(preview.closed).toBe(true);

  await desktop.auth?.releaseRefreshLock?.(lease);
  const nextLease = (await waits) ?? "";
  await vi.advanceTimersByTimeAsync(0);
  expect(window.closed).toBe(true);
  expect(await next.close()).toBe(false);
  host.windows.destroySafely(next);
  expect([next.closed, next.state.visible]).toEqual([false, false]);
  await other.auth?.releaseRefreshLock?.(nextLease);
  await vi.advanceTimersByTimeAsync(0);
  expect(next.closed).toBe(true);
});

test("a window that waited for its page and was put away then doesn't come back by itself", async () => {
  const { main, desktopOf } = await started({ offers: ["tray"] });
  const window = main.current as ShellWindow;
  const { auth } = await desktopOf(window);
  const lease = (await auth?.acquireRefreshLock?.()) ?? "";
  window.show();
  expect(await window.close()).toBe(false);
  const putAway = vi.fn(() => main.putAway(window));
  main.onClose((close) => {
    close.refuse();
    putAway();
  });
  await auth?.releaseRefreshLock?.(lease);
  await vi.advanceTimersByTimeAsync(10);
  expect(putAway).toHaveBeenCalledOnce();
  expect([window.closed, window.state.visible]).toEqual([false, false]);
});

test("macOS: one window takes the looks that its page asks for", async () => {
  const { main, page } = await started({ platform: "darwin", displays: [display(1440, 900)] });
  const window = main.current as ShellWindow;
  const glass: boolean[] = [];
  page?.onOnboardingGlassChanged?.((enabled) => glass.push(enabled));
  const looks = () => ({ ...window.state.bounds, ...window.looks });

  await page?.setOnboardingPresentation?.("intro");
  expect(looks()).toMatchObject({ x: 0, y: 0, width: 1440, height: 900, windowButtons: null, shadow: false });
  expect(await page?.setOnboardingIntroCard?.("revealing")).toBe(true);
  expect(looks()).toMatchObject({
    background: "#00000000",
    backgroundEffect: { radius: 40, centred: true, fadeMs: 644 },
  });
  expect(await page?.setOnboardingIntroCard?.("visible")).toBe(true);
  expect(await page?.setOnboardingIntroCard?.("revealing")).toBe(true);
  expect(looks()).toMatchObject({ shadow: true, backgroundEffect: { fadeMs: 644 } });

  await page?.setOnboardingPresentation?.("onboarding");
  expect(looks()).toMatchObject({
    x: 420,
    y: 50,
    width: 600,
    height: 800,
    resizable: false,
    maximizable: false,
    windowButtons: { x: 44, y: 44 },
    backgroundEffect: { centred: false },
  });

  await page?.setOnboardingPresentation?.("workspace");
  expect(looks()).toMatchObject({
    x: 16,
    y: 0,
    width: 1408,
    height: 900,
    resizable: true,
    leastSize: { width: 1024, height: 700 },
    windowButtons: { x: 20, y: 20 },
    backgroundEffect: null,
    background: "#f2f1ed",
  });
  window.setBounds({ x: 100, y: 20, width: 1100, height: 750 });
  await page?.setOnboardingPresentation?.("onboarding");
  await page?.setOnboardingPresentation?.("workspace");
  expect(window.state.bounds).toEqual({ x: 100, y: 20, width: 1100, height: 750 });
  page?.toggleMaximize?.();
  await page?.setOnboardingPresentation?.("onboarding");
  expect(window.state.bounds).toMatchObject({ width: 600, height: 800 });
  await page?.setOnboardingPresentation?.("workspace");
  expect(window.state).toMatchObject({
    mode: "maximized",
    normalBounds: { x: 100, y: 20, width: 1100, height: 750 },
  });
  expect(glass).toEqual([true, false, true, false, true, false]);
  expect(window.state.visible).toBe(true);
  expect(main.current).toBe(window);
});

test.each(["win32", "darwin"] as const)(
  "%s: a window that was closed comes back where it stood, or on a screen that is there",
  async (platform) => {
    const beside = { ...display(1920, 1080), id: "2", primary: false };
    beside.bounds = beside.workArea = { x: 1920, y: 0, width: 1920, height: 1080 };
    const displays = [display(1920, 1080), beside];
    const { main, desktopNow, system } = await started({ platform, displays });
    const enter = async () => {
      await (await desktopNow())?.setOnboardingPresentation?.("workspace");
      await vi.advanceTimersByTimeAsync(2000);
      return main.current as ShellWindow;
    };
    const window = await enter();
    const bounds = { x: 2000, y: 40, width: 1200, height: 800 };
    window.setBounds(bounds);
    window.setMode("maximized");
    await window.close();
    main.focus();
    const next = await enter();
    expect(next.state).toMatchObject({ mode: "maximized", normalBounds: bounds, visible: true });
    await next.close();
    system.displaysAre(displays.slice(0, 1));
    main.focus();
    expect((await enter()).state.normalBounds).toEqual({ ...bounds, x: 720 });
  },
);

test("Windows: clicks beside the card fall through its shadow, but not while the mouse drags", async () => {
  const { main, page, system } = await started({ platform: "win32", displays: [display(1280, 720)] });
  const window = main.current as ShellWindow;
  expect(page?.supportsOnboardingShadow).toBe(true);
  await page?.setOnboardingPresentation?.("onboarding", true);
  expect(window.state.bounds).toEqual({ x: 316, y: 0, width: 648, height: 720 });
  const fallsThrough = async (x: number, y: number) => {
    system.pointerMoves({ x: 316 + x, y });
    await vi.advanceTimersByTimeAsync(33);
    return window.looks.clickThrough;
  };
  expect(await fallsThrough(24, 24)).toBe(true);
  expect(await fallsThrough(44, 44)).toBe(false);
  expect(await fallsThrough(300, 10)).toBe(true);
  expect(await fallsThrough(300, 100)).toBe(false);
  system.mousePresses(window, true);
  expect(await fallsThrough(300, 10)).toBe(false);
  system.windowBecomes(window, { focused: false });
  system.mousePresses(window, false);
  expect(await fallsThrough(300, 10)).toBe(true);
  await page?.setOnboardingPresentation?.("onboarding", false);
  // In the workspace nobody follows the pointer any more.
  expect(await fallsThrough(24, 24)).toBe(false);
});

test("macOS with reduced transparency keeps the card opaque", async () => {
  const appearance = { dark: true, highContrast: false, reducedTransparency: true };
  const { page } = await started({ platform: "darwin", appearance });
  await page?.setOnboardingPresentation?.("onboarding");
  expect(await page?.isOnboardingGlassEnabled?.()).toBe(false);
});

test("a page that says nothing gets its window after two seconds, one in the workspace at once", async () => {
  const { main } = await started();
  const window = main.current as ShellWindow;
  await vi.advanceTimersByTimeAsync(1999);
  expect(window.state.visible).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(window.state.visible).toBe(true);

  const second = await started();
  (second.main.current as WindowModel).navigates("http://app.shell.localhost/index.html#/workspace/chat", true);
  expect(second.main.current?.state.visible).toBe(true);
});

test("the guide's card fits the display, and the window comes back as it was", async () => {
  const { main, page } = await started({ displays: [display(1366, 768)] });
  const window = main.current as ShellWindow;
  expect(await page?.setGuideCompact?.(true)).toBe(false);
  await page?.setOnboardingPresentation?.("workspace");
  page?.toggleMaximize?.();
  expect(await page?.setGuideCompact?.(true)).toBe(true);
  expect({ ...window.state.bounds, ...window.looks }).toMatchObject({
    x: 383,
    y: 0,
    width: 600,
    height: 768,
    resizable: false,
    maximizable: false,
  });
  page?.toggleMaximize?.();
  expect(await page?.isMaximized?.()).toBe(false);
  expect(await page?.setGuideCompact?.(false)).toBe(true);
  expect(await page?.isMaximized?.()).toBe(true);
  expect(window.looks).toMatchObject({ resizable: true, leastSize: { width: 1024, height: 700 } });
});

test("a guide's intent expires, and the same device may ask again after 20 s", () => {
  let now = 0;
  const handoffs = new GuideWindowHandoffs(() => now);
  const intent = { kind: "daily-trace", sn: "A" };
  expect(handoffs.requestGuide(intent)?.hash).toBe("#/onboarding/daily-trace?sn=A");
  now = 5000;
  expect(handoffs.requestGuide(intent)).toBeNull();
  expect(handoffs.requestGuide({ ...intent, sn: "B" })).not.toBeNull();
  now = 25_000;
  expect(handoffs.requestGuide(intent)).not.toBeNull();
  handoffs.armGuideIntent(intent);
  now = 55_001;
  expect(handoffs.takeGuideIntent()).toBeNull();
});

const area = { x: 100, y: 0, width: 1920, height: 1040 };
test.each([
  ["usual", area, undefined, { x: 285, y: 70, width: 1550, height: 900 }],
  ["saved too narrow", area, { x: 200, y: 50, width: 800, height: 800 }, { x: 200, y: 50, width: 1024, height: 800 }],
  [
    "saved off the edge",
    area,
    { x: 3000, y: -90, width: 1100, height: 800 },
    { x: 920, y: 0, width: 1100, height: 800 },
  ],
  ["small display", { ...area, x: 0, width: 900, height: 600 }, undefined, { x: 0, y: 0, width: 900, height: 600 }],
])("place of the workspace window of Windows: %s", (_, workArea, saved, expected) => {
  expect(windowsWorkspaceOptions(workArea, false, saved).bounds).toEqual(expected);
});
