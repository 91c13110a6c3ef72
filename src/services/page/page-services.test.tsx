import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { installAutoHideScrollbars } from "./auto-hide-scrollbars.ts";
import { startDesktopFullScreenSync } from "./desktop-full-screen.ts";
import { startConnectionNetworkMonitor } from "./network-monitor.ts";
import { installRendererLifecycleGuard, isPageExiting, registerRendererExitCleanup } from "./page-exit.ts";
import { observePageVisibleMetric } from "./page-visible-metric.ts";
import { letCaretRest } from "./resting-caret.ts";
import { keepLongLines } from "./long-lines.ts";
import { refuseStrayFiles } from "./stray-files.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

test("the network monitor asks once for what happens at once, and not for a return from an embedded frame", () => {
  const reasons: string[] = [];
  const happens = (...events: string[]) => {
    for (const event of events) (event === "visibilitychange" ? document : window).dispatchEvent(new Event(event));
    vi.runAllTimers();
    return reasons.splice(0);
  };
  const stop = startConnectionNetworkMonitor((reason) => reasons.push(reason));
  startConnectionNetworkMonitor((reason) => reasons.push(`second ${reason}`));
  expect(happens("offline")).toEqual(["offline"]);
  expect(happens("online", "focus")).toEqual(["focus"]);
  expect(happens("pageshow")).toEqual([]);
  window.dispatchEvent(Object.assign(new Event("pageshow"), { persisted: true }));
  expect(happens()).toEqual(["pageshow"]);
  const inFrame = vi.spyOn(document, "activeElement", "get").mockReturnValue(document.createElement("iframe"));
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  expect(happens("blur", "focus")).toEqual([]);
  expect(happens("focus")).toEqual(["focus"]);
  expect(happens("blur", "visibilitychange")).toEqual(["visible"]);
  inFrame.mockRestore();
  hasFocus.mockRestore();
  stop();
  expect(happens("offline")).toEqual([]);
});

test("each scrollbar hides 800 ms after its own last scroll", () => {
  const [first, second] = [document.createElement("p"), document.createElement("p")];
  document.body.append(first, second);
  const uninstall = installAutoHideScrollbars();
  const shown = () => [first, second, document.documentElement].map((element) => element.className !== "");
  first.dispatchEvent(new Event("scroll"));
  vi.advanceTimersByTime(500);
  second.dispatchEvent(new Event("scroll"));
  document.dispatchEvent(new Event("scroll"));
  vi.advanceTimersByTime(400);
  expect(shown()).toEqual([false, true, true]);
  uninstall();
  expect([...shown(), vi.getTimerCount()]).toEqual([false, false, false, 0]);
});

test("the caret stands still when nobody has typed for ten seconds, and blinks with the next key", () => {
  const field = document.createElement("textarea");
  document.body.append(field);
  const stop = letCaretRest();
  const blinksAfter = (ms: number) => (
    vi.advanceTimersByTime(ms),
    field.style.getPropertyValue("caret-animation") === ""
  );
  field.focus();
  const seen = [blinksAfter(9000)];
  field.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true }));
  seen.push(blinksAfter(9000), blinksAfter(2000));
  field.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true }));
  seen.push(blinksAfter(0), blinksAfter(11_000));
  stop();
  expect([...seen, blinksAfter(0), vi.getTimerCount()]).toEqual([true, true, false, true, false, true, 0]);
});

test.each<[string, Partial<DesktopBridge> | undefined, boolean]>([
  ["a browser", undefined, false],
  ["a Mac", { platform: "darwin" }, true],
  ["Windows with its own controls", { platform: "win32", window: { usesNativeWindowControls: true } }, true],
  ["Windows without", { platform: "win32", window: { usesNativeWindowControls: false } }, false],
  ["a detached chat", { platform: "darwin", window: { role: "detached-chat" } }, false],
])("full screen is marked in %s: %o", async (_, facts, marked) => {
  const root = document.createElement("div");
  const changes = new Set<(full: boolean) => void>();
  const onFullScreenChanged = (listener: (full: boolean) => void) => {
    changes.add(listener);
    return () => changes.delete(listener);
  };
  const answer = Promise.resolve(false);
  const bridge = facts && { ...facts, window: { ...facts.window, isFullScreen: () => answer, onFullScreenChanged } };
  const stop = startDesktopFullScreenSync(root, bridge);
  for (const change of changes) change(true);
  await answer;
  expect(root.classList.contains("morvane-desktop-fullscreen")).toBe(marked);
  stop();
  expect([root.className, changes.size]).toEqual(["", 0]);
});

test("a page is reported once per epoch, and not after its end", () => {
  const reports: unknown[] = [];
  let change: (epoch: number | null) => void = () => {};
  const stop = observePageVisibleMetric(() => "chat", {
    onPerformanceEpochChanged: (listener) => {
      change = listener;
      return () => {};
    },
    beginPerformanceOperation: () => ({ begun: 1, epoch: 1 }),
    finishPerformanceOperation: (...report) => reports.push(report),
  });
  for (const epoch of [1, null, 2]) change(epoch);
  vi.runAllTimers();
  const report = ["page_visible", { begun: 1, epoch: 1 }, { outcome: "success", page: "chat" }];
  expect(reports).toEqual([report, report]);
  change(3);
  stop();
  vi.runAllTimers();
  expect(reports.length).toBe(2);
});

test("what must end with the page ends when it goes, not when it may come back", () => {
  const cleaned = vi.fn();
  const forget = registerRendererExitCleanup(cleaned);
  installRendererLifecycleGuard();
  installRendererLifecycleGuard();
  const happens = (event: string, persisted: boolean) => {
    window.dispatchEvent(Object.assign(new Event(event), { persisted }));
    return [isPageExiting(), cleaned.mock.calls.length];
  };
  expect([happens("pagehide", true), happens("pageshow", true), happens("pagehide", false)]).toEqual([
    [true, 0],
    [false, 0],
    [true, 1],
  ]);
  forget();
  expect(happens("pageshow", false)).toEqual([false, 1]);
});

test.each<[string, string, string, boolean]>([
  ["a stray file is refused", "Files", "p", true],
  ["so is a stray link", "text/uri-list", "p", true],
  ["a link can be put into a text", "text/uri-list", "textarea", false],
  ["words are left to the browser", "text/plain", "p", false],
])("%s", (_, type, over, isRefused) => {
  const end = refuseStrayFiles();
  const target = document.body.appendChild(document.createElement(over));
  const drag = () => {
    const dataTransfer = { types: [type], dropEffect: "copy" };
    const event = Object.assign(new Event("dragover", { bubbles: true, cancelable: true }), { dataTransfer });
    target.dispatchEvent(event);
    return [event.defaultPrevented, dataTransfer.dropEffect];
  };
  expect(drag()).toEqual(isRefused ? [true, "none"] : [false, "copy"]);
  // What something takes is left to it.
  target.addEventListener("dragover", (event) => event.preventDefault());
  expect(drag()).toEqual([true, "copy"]);
  end();
});

test("a text field doesn't break a very long line that comes into it, until it is gone", () => {
  const end = keepLongLines();
  const field = document.body.appendChild(document.createElement("textarea"));
  const put = (text: string) => {
    field.dispatchEvent(new InputEvent("beforeinput", { data: text, bubbles: true }));
    const seen = field.style.whiteSpace;
    field.value = text;
    field.dispatchEvent(new InputEvent("input", { data: text, bubbles: true }));
    return [seen, field.style.whiteSpace];
  };
  const page = "Some words. ".repeat(3000);
  expect([put(page), put("short"), put(page.replaceAll(" ", "\n"))]).toEqual([
    ["pre", "pre"],
    ["pre", ""],
    ["", ""],
  ]);
  end();
});
