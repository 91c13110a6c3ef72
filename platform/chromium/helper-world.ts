/**
 * Functions that run in the helper extension of the browser. They travel as text, so each uses only its arguments and
 * what the extension's world has.
 */

export type SystemWindow = {
  id: number;
  state: "normal" | "minimized" | "maximized" | "fullscreen";
  left: number;
  top: number;
  width: number;
  height: number;
  focused: boolean;
};
export type Area = { left: number; top: number; width: number; height: number };
export type SystemDisplay = { id: string; isPrimary: boolean; bounds: Area; workArea: Area; dpiX: number };
export type WindowChange = Partial<Omit<SystemWindow, "id">>;

type Event<Listener> = { addListener(listener: Listener): void };
declare const chrome: {
  windows: {
    create(options: WindowChange & { url: string; type: "popup" }): Promise<SystemWindow>;
    update(id: number, change: WindowChange): Promise<SystemWindow>;
    getAll(): Promise<SystemWindow[]>;
    onBoundsChanged: Event<() => void>;
    onFocusChanged: Event<() => void>;
  };
  tabs: {
    query(of: { windowId: number }): Promise<{ id: number }[]>;
    getZoom(tab: number): Promise<number>;
    setZoom(tab: number, factor: number): Promise<void>;
    setZoomSettings(tab: number, settings: { scope: "per-tab" }): Promise<void>;
  };
  system: { display: { getInfo(): Promise<SystemDisplay[]>; onDisplayChanged: Event<() => void> } };
  notifications: {
    create(id: string, options: object): Promise<string>;
    clear(id: string): Promise<boolean>;
    onClicked: Event<(id: string) => void>;
    onButtonClicked: Event<(id: string, button: number) => void>;
    onClosed: Event<(id: string) => void>;
  };
  idle: {
    queryState(seconds: number): Promise<"active" | "idle" | "locked">;
    onStateChanged: Event<(state: string) => void>;
  };
  privacy: {
    services: Record<"autofillAddressEnabled" | "passwordSavingEnabled", { set(to: { value: boolean }): void }>;
    network: Record<"networkPredictionEnabled", { set(to: { value: boolean }): void }>;
  };
  power: { requestKeepAwake(level: "system" | "display"): void; releaseKeepAwake(): void };
  downloads: {
    download(options: { url: string; filename: string; saveAs: true }): Promise<number>;
    cancel(id: number): Promise<void>;
    erase(query: { id: number }): Promise<number[]>;
    onChanged: Event<(change: DownloadChange) => void> & {
      removeListener(listener: (change: DownloadChange) => void): void;
    };
  };
};
type DownloadChange = { id: number; filename?: { current: string }; state?: { current: string } };
declare const tellHost: (message: string) => void;

export type HelperEvent =
  | { kind: "ready" }
  | { kind: "windows" }
  | { kind: "displays" }
  | { kind: "notification-pressed"; id: string; button?: number }
  | { kind: "notification-closed"; id: string }
  | { kind: "locked"; locked: boolean };

/** The extension's own script. Everything else is sent when it is needed. */
export function reportEvents(): void {
  const tell = (event: HelperEvent) => tellHost(JSON.stringify(event));
  chrome.windows.onBoundsChanged.addListener(() => tell({ kind: "windows" }));
  chrome.windows.onFocusChanged.addListener(() => tell({ kind: "windows" }));
  chrome.system.display.onDisplayChanged.addListener(() => tell({ kind: "displays" }));
  chrome.notifications.onClicked.addListener((id) => tell({ kind: "notification-pressed", id }));
  chrome.notifications.onButtonClicked.addListener((id, button) => tell({ kind: "notification-pressed", id, button }));
  chrome.notifications.onClosed.addListener((id) => tell({ kind: "notification-closed", id }));
  chrome.idle.onStateChanged.addListener((state) => tell({ kind: "locked", locked: state === "locked" }));
  // The browser would offer to the next account what the one before has typed.
  chrome.privacy.services.autofillAddressEnabled.set({ value: false });
  chrome.privacy.services.passwordSavingEnabled.set({ value: false });
  // A page that may reach nobody could still tell a server by looking up its name or connecting in advance.
  chrome.privacy.network.networkPredictionEnabled.set({ value: false });
  tell({ kind: "ready" });
}

/**
 * Runs in every frame before the page's own code. Calls from browser to browser pass by all rules that say what a page may
 * reach, and none of ours makes any.
 */
export function closeSideWays(): void {
  for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection", "RTCIceTransport"])
    delete (globalThis as Record<string, unknown>)[name];
}

/** The browser refuses a place of which most lies beside all screens, and then finds one itself. */
export async function openWindow(url: string, { left, top, ...look }: WindowChange): Promise<SystemWindow> {
  const at = left === undefined || top === undefined ? {} : { left, top };
  const open = (place: WindowChange) => chrome.windows.create({ url, type: "popup", ...look, ...place });
  return open(at).catch(() => open({}));
}
export const updateWindow = (id: number, change: WindowChange) => chrome.windows.update(id, change);
/** On Linux a page may miss the last change of its window's size, so one that doesn't matter goes before. */
export async function placeWindow(id: number, place: Area): Promise<void> {
  await chrome.windows.update(id, { ...place, height: place.height - 1 });
  await chrome.windows.update(id, place);
}
export async function zoomWindow(id: number, factor: number): Promise<void> {
  const [tab] = await chrome.tabs.query({ windowId: id });
  if (!tab) return;
  await chrome.tabs.setZoomSettings(tab.id, { scope: "per-tab" });
  await chrome.tabs.setZoom(tab.id, factor);
}
export async function zoomOfWindow(id: number): Promise<number> {
  const [tab] = await chrome.tabs.query({ windowId: id });
  return tab ? chrome.tabs.getZoom(tab.id) : 1;
}
export const listWindows = () => chrome.windows.getAll();
export const listDisplays = () => chrome.system.display.getInfo();

export const showNotification = (id: string, options: object) => chrome.notifications.create(id, options);
export const dismissNotification = (id: string) => chrome.notifications.clear(id);
export const idleState = (seconds: number) => chrome.idle.queryState(seconds);
export const keepAwake = (level: "system" | "display") => chrome.power.requestKeepAwake(level);
export const maySleep = () => chrome.power.releaseKeepAwake();

/**
 * The save dialog of downloads is the only one that tells the chosen path. `url` never ends, so the download is broken
 * off before it touches a file that may be there.
 */
export async function askWhereToSave(url: string, filename: string): Promise<string | undefined> {
  const settled = new Map<number, string | undefined>();
  const decided = Promise.withResolvers<void>();
  let asked: number | undefined;
  const hear = ({ id, filename, state }: DownloadChange) => {
    if (filename?.current) settled.set(id, filename.current);
    else if (state?.current === "interrupted" && !settled.has(id)) settled.set(id, undefined);
    if (asked !== undefined && settled.has(asked)) decided.resolve();
  };
  chrome.downloads.onChanged.addListener(hear);
  try {
    asked = await chrome.downloads.download({ url, filename, saveAs: true });
    if (!settled.has(asked)) await decided.promise;
    await chrome.downloads.cancel(asked);
    await chrome.downloads.erase({ id: asked });
    return settled.get(asked);
  } finally {
    chrome.downloads.onChanged.removeListener(hear);
  }
}
