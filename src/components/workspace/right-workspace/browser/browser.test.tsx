import { cleanup, renderHook, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { ForegroundBrowserView, type ForegroundViewState } from "#src/services/browser-target/foreground-view.ts";
import { type DeviceBrowserView, LocalBrowserOperationError } from "#src/services/local-server/domains/browser.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { liveViewAddress } from "#src/services/browser-target/live-view-address.ts";
import { isBrowsing } from "./activity-banner.tsx";
import { useConversationBrowser } from "./use-conversation-browser.ts";

afterEach(cleanup);

const BASE = "https://device.example:9090";
test.each([
  [
    "/live/1/view.html?view_token=t&session=s&zoom=2",
    "wss://device.example:9090/live/1/websockify?view_token=t&session=s",
  ],
  [`${BASE}/live/view.html?view_token=t`, "wss://device.example:9090/live/websockify?view_token=t"],
  ["/live/1/view.html?session=s", undefined],
  ["https://elsewhere.example/live/view.html?view_token=t", undefined],
  [undefined, undefined],
])("the live picture of %s comes from %s", (live, expected) => {
  expect(liveViewAddress(live, BASE)).toBe(expected);
});

test.each([
  ["has finished", false, "closed"],
  ["is still at work", true, "connecting"],
])("a page that is gone, of an agent that %s", async (_, isAwaited, phase) => {
  const gone = Promise.withResolvers<void>();
  const states: ForegroundViewState[] = [];
  const view = new ForegroundBrowserView({
    tab: {
      open: async () => {
        gone.resolve();
        throw new LocalBrowserOperationError("page_closed");
      },
      renew: async () => undefined,
      release: async () => {},
    },
    client: () => ({}) as never,
    size: () => ({ width: 800, height: 600 }),
    draw: () => ({ canvas: () => null, end: () => {} }),
    isAwaited: () => isAwaited,
    onState: (state) => states.push(state),
  });
  view.start();
  await gone.promise;
  await expect.poll(() => states.length).toBe(2);
  view.end();
  expect(states.at(-1)).toEqual({ phase });
});

const viewOf = (width: number, height: number): DeviceBrowserView => ({
  viewport: { width, height },
  page_zoom: 1,
  zoom_mode: "auto",
});
test.each([
  ["the place's size", viewOf(800, 600), []],
  ["a size of its own", viewOf(1280, 720), [{ viewport: { width: 800, height: 600 } }]],
  ["no size, and a picture in the other place", undefined, []],
])("a device that begins with %s", async (_, opened, asked) => {
  const picture = "/live/view.html?view_token=t";
  const adjustments: unknown[] = [];
  const connected = Promise.withResolvers<void>();
  const view = new ForegroundBrowserView({
    tab: {
      open: async () =>
        ({
          id: "1",
          ...(opened ? { live_url: picture } : { live_url: "", viewer_url: picture }),
          view: opened,
        }) as never,
      renew: async (_owner, _client, adjustment) => {
        adjustments.push(adjustment);
        return viewOf(800, 600);
      },
      release: async () => {},
    },
    client: () => ({ baseUrl: BASE }) as never,
    size: () => ({ width: 800, height: 600 }),
    draw: (_address, told) => {
      setTimeout(() => {
        told.connected();
        connected.resolve();
      });
      return { canvas: () => null, end: () => {} };
    },
    isAwaited: () => true,
    onState: () => {},
  });
  view.start();
  await connected.promise;
  view.end();
  expect(adjustments).toEqual(asked);
});

const step = (name: string, status: string) => ({ kind: "tool", tool: { name, status } });
test.each([
  ["at a page", "streaming", [step("terminal", "done"), step("browser_click", "running")], true],
  ["after it", "streaming", [step("browser_click", "done"), step("terminal", "running")], false],
  ["that was cut off there", "error", [step("browser_click", "running")], false],
])("a turn %s", (_, agentStatus, activities, expected) => {
  expect(isBrowsing([{ role: "user" }, { role: "agent", agentStatus, activities }] as never)).toBe(expected);
});

const answers = (desktop_browser?: string) => async () => (desktop_browser ? { desktop_browser } : {});
const fails = (status: number, message: string) => async () => {
  throw new LocalServerError(status, message, undefined, status);
};

test.each([
  ["camofox", answers("camofox"), "camofox"],
  ["a word that is unknown here", answers("unknown"), "error"],
  ["nothing about it", answers(), "desktop"],
  ["no such interface", fails(404, "404 page not found"), "desktop"],
  ["no such conversation", fails(404, "conversation not found"), "error"],
])("a device that says %s", async (_, getConversationSettings, expected) => {
  const client = { getConversationSettings } as never;
  const { result, rerender } = renderHook(({ session }) => useConversationBrowser(client, "main", session, true), {
    initialProps: { session: "a" },
  });
  expect(result.current).toBe("loading");
  await waitFor(() => expect(result.current).toBe(expected));
  rerender({ session: "b" });
  expect(result.current).toBe("loading");
});
