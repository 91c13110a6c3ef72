import { randomUUID } from "node:crypto";
import { type Device, keptFor } from "../device.ts";

/** What a tab shows. It outlives those who look at it. */
export type BrowserTab = { page: "offer" | "booked" };
export type BrowserSession = Record<string, unknown> & {
  id: string;
  status: "running" | "stopped";
  viewToken: string;
  tab: BrowserTab;
};

export const browserSessionsOf = keptFor(() => new Map<string, BrowserSession>());
const tabsOf = keptFor(() => new Map<string, BrowserTab>());

export function openBrowserSession(device: Device, wanted: Record<string, unknown>): BrowserSession {
  const sessions = browserSessionsOf(device);
  const resumed = sessions.get(String(wanted["resume_session_id"]));
  if (resumed?.status === "running") return resumed;
  const tabs = tabsOf(device);
  const place = JSON.stringify([wanted["agent_id"], wanted["browser_session_id"], wanted["tab_id"]]);
  const tab = tabs.get(place) ?? { page: "offer" };
  tabs.set(place, tab);
  const session = { ...wanted, id: randomUUID(), status: "running" as const, viewToken: randomUUID(), tab };
  sessions.set(session.id, session);
  return session;
}

/** As clients see it: the way to the picture is part of it, and ends with it. */
export function browserSessionView({ viewToken, tab: _tab, ...session }: BrowserSession) {
  const query = new URLSearchParams({ view_token: viewToken, session: session.id });
  const live_url = `/api/v1/browser/live/${session.id}/view.html?${query.toString()}`;
  const place = { site_id: "velen-huts", site_name: "Velen Huts", profile_id: "default", hostname: "huts.example" };
  return { ...place, ...session, ...(session.status === "running" && { live_url }) };
}

const LIVE = /^\/api\/v1\/browser\/live\/([^/]+)\/websockify$/;

/** The session whose picture a socket address asks for, if it may be seen. */
export function watchedSession(device: Device, path: string, query: URLSearchParams): BrowserSession | undefined {
  const session = browserSessionsOf(device).get(LIVE.exec(path)?.[1] ?? "");
  return session?.status === "running" && session.viewToken === query.get("view_token") ? session : undefined;
}
