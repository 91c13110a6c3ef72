import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import { record, within } from "#shared/readers.ts";
import { type Device, keptFor, type Way } from "../device.ts";

/** What a tab shows. It outlives those who look at it. */
export type BrowserTab = { page: "offer" | "booked" };
export type BrowserSession = Record<string, unknown> & {
  id: string;
  status: "running" | "stopped";
  viewToken: string;
  tab: BrowserTab;
  size: ViewSize;
  /** Who draws it hears of another size. */
  resized: Set<() => void>;
};
export type ViewSize = { width: number; height: number };

const PLAIN_SIZE: ViewSize = { width: 560, height: 880 };
const side = within(100, 4000);
const viewport = record({ width: side, height: side });

export const browserSessionsOf = keptFor(() => new Map<string, BrowserSession>());
/** Sockets over which somebody looks at a tab, and by which way they came. */
export const watchersOf = keptFor(() => new Map<WebSocket, Way>());
const tabsOf = keptFor(() => new Map<string, BrowserTab>());

export function openBrowserSession(device: Device, wanted: Record<string, unknown>): BrowserSession {
  const sessions = browserSessionsOf(device);
  const resumed = sessions.get(String(wanted["resume_session_id"]));
  const size = viewport(wanted["viewport"]);
  if (resumed?.status === "running") {
    if (size) Object.assign(resumed.size, size);
    if (size) for (const tell of resumed.resized) tell();
    return resumed;
  }
  const tabs = tabsOf(device);
  const place = JSON.stringify([wanted["agent_id"], wanted["browser_session_id"], wanted["tab_id"]]);
  const tab = tabs.get(place) ?? { page: "offer" };
  tabs.set(place, tab);
  const session: BrowserSession = {
    ...wanted,
    id: randomUUID(),
    status: "running",
    viewToken: randomUUID(),
    tab,
    size: size ?? { ...PLAIN_SIZE },
    resized: new Set(),
  };
  sessions.set(session.id, session);
  return session;
}

/** As clients see it: the way to the picture is part of it, and ends with it. */
export function browserSessionView({ viewToken, tab: _tab, resized: _resized, size, ...session }: BrowserSession) {
  const query = new URLSearchParams({ view_token: viewToken, session: session.id });
  const live_url = `/api/v1/browser/live/${session.id}/view.html?${query.toString()}`;
  const place = { site_id: "velen-huts", site_name: "Velen Huts", profile_id: "default", hostname: "huts.example" };
  const view = { viewport: size, page_zoom: 1, zoom_mode: "auto" };
  return { ...place, ...session, view, ...(session.status === "running" && { live_url }) };
}

const LIVE = /^\/api\/v1\/browser\/live\/([^/]+)\/websockify$/;

/** The session whose picture a socket address asks for, if it may be seen. */
export function watchedSession(device: Device, path: string, query: URLSearchParams): BrowserSession | undefined {
  const session = browserSessionsOf(device).get(LIVE.exec(path)?.[1] ?? "");
  return session?.status === "running" && session.viewToken === query.get("view_token") ? session : undefined;
}
