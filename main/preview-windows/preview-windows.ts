import type { Page, ShellWindow } from "#platform/shell.ts";
import type { WindowRole } from "#shared/bridge/kinds.ts";
import { previewCalls, type ViewerPayload } from "#shared/bridge/preview-calls.ts";
import { mayReach, mayUse } from "../device/window-rights.ts";
import type { Feature } from "../host.ts";

const SIZE = { width: 1280, height: 800 };
const LEAST_SIZE = { width: 720, height: 480 };

/** Windows beside the workspace for files and media, apps, and photos. They go with the main window's page. */
export const previewWindows: Feature = ({ serve, shell, main, windows, refreshLock, devices }) => {
  const opened = new Map<string, ShellWindow>();
  const payloads = new WeakMap<ShellWindow, ViewerPayload>();
  /** A window that gets something else to show goes on with what it has until its next page is there. */
  const shownBy = new WeakMap<Page, ViewerPayload>();
  const isMaximized = ({ state }: ShellWindow) => state.mode === "maximized";

  const allow = (window: ShellWindow, payload: ViewerPayload): void => {
    devices.onlyDeviceOf.set(window, payload.deviceSn);
    devices.givenOriginOf.set(window, URL.parse(payload.baseUrl)?.origin ?? "");
  };

  function closeAll(): void {
    const closing = [...opened.values()];
    opened.clear();
    for (const window of closing) windows.destroySafely(window);
  }

  /** Answers whether there is a window for this now. */
  function show(key: string, role: WindowRole, title: string, payload: ViewerPayload): boolean {
    const opener = main.current?.page;
    if (!opener) return false;
    const ownControls = shell.platform === "win32" && shell.looks.has("frameless");
    const window = windows.openBeside(opener, {
      role,
      address: "/preview.html",
      title,
      bounds: SIZE,
      leastSize: LEAST_SIZE,
      visible: false,
      ...(ownControls && { frame: false, facts: { ownWindowControls: true } }),
    });
    opened.set(key, window);
    payloads.set(window, payload);
    allow(window, payload);
    window.on("ready", () => window.show());
    window.on("state", ({ now, before }) => {
      if ((now.mode === "maximized") !== (before.mode === "maximized"))
        onSelfMaximizedChanged(isMaximized(window), window);
    });
    window.on("closed", () => {
      if (opened.get(key) === window) opened.delete(key);
    });
    return true;
  }

  function showSingle(key: string, role: WindowRole, title: string, payload: ViewerPayload): boolean {
    const standing = opened.get(key);
    if (standing) windows.comeBack(standing);
    return standing !== undefined || show(key, role, title, payload);
  }

  const { onSelfMaximizedChanged } = serve(previewCalls, {
    open: (payload, { window: from }) => {
      const { deviceSn, baseUrl } = payload;
      // The window of photos hands on its own device, not one of its choice.
      if (!mayUse(devices, from, deviceSn) || !URL.canParse(baseUrl) || !mayReach(devices, from, baseUrl))
        throw new Error("this window may not show anything of that device");
      const standing = opened.get("preview");
      if (!standing) {
        show("preview", "preview", "Morvane Tolv", payload);
        return;
      }
      payloads.set(standing, payload);
      windows.comeBack(standing);
      const safe = refreshLock.waitForSafeClose(standing.page);
      if (!safe) standing.reload();
      // Whatever was asked for last is shown then.
      else void safe.then(() => payloads.get(standing) === payload && !standing.closed && standing.reload());
    },
    openApp: (app) => showSingle(`app ${app.deviceSn} ${app.appName}`, "app", app.title, app),
    openPhotos: (photos) => showSingle(`photos ${photos.deviceSn}`, "photos", photos.title, photos),
    closeAll,
    takePayload: ({ window, page }) => {
      const payload = shownBy.get(page) ?? payloads.get(window);
      if (!payload) return null;
      shownBy.set(page, payload);
      allow(window, payload);
      return payload;
    },
    reportDrawn: ({ window }) => window.painted(),
    closeSelf: ({ window }) => void window.close(),
    minimizeSelf: ({ window }) => {
      window.setMode("minimized");
      return true;
    },
    toggleMaximizeSelf: ({ window }) => {
      window.setMode(isMaximized(window) ? "normal" : "maximized");
      return isMaximized(window);
    },
    isSelfMaximized: ({ window }) => isMaximized(window),
  });
};
