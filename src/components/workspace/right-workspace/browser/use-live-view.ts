import { type RefObject, useEffect, useState } from "react";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { BrowserTarget } from "../workspace-state.ts";
import { liveViewAddress } from "./live-view-address.ts";

type LiveView = "connecting" | "shown" | "unavailable" | "failed" | "closed";
const RENEWED_MS = 15_000;
/** A page can't be made smaller, in pixels. */
const SMALLEST = 100;

type Watching = {
  client: LocalServerClient;
  target: BrowserTarget;
  screen: HTMLElement;
  signal: AbortSignal;
  onChange: (state: LiveView) => void;
};

/** Opens the agent's tab for viewing and draws it until the signal ends it. */
async function watch({ client, target, screen, signal, onChange }: Watching): Promise<void> {
  const status = await client.getBrowserStatus();
  if (signal.aborted) return;
  if (!status.enabled || !status.available) return onChange("unavailable");
  const wanted = { ...target, foreground: true, mode: "manual", browser_api_version: 2 };
  const session = await client.createBrowserSession(wanted);
  // The device shows one tab at a time; whoever goes makes room.
  const stop = () => void client.stopBrowserSession(session.id).catch(() => {});
  if (signal.aborted) return stop();
  signal.addEventListener("abort", stop);
  const address = liveViewAddress(session.live_url, client.baseUrl);
  if (!address) return onChange("unavailable");

  const { default: Viewer } = await import("@novnc/novnc");
  if (signal.aborted) return;
  const viewer = new Viewer(screen, address, { shared: true });
  viewer.scaleViewport = true;
  viewer.background = "transparent";
  let wasShown = false;
  viewer.addEventListener("connect", () => {
    wasShown = true;
    renew();
    onChange("shown");
  });
  // Keeps the session, and the page as wide as there is room.
  const renew = () => {
    const [width, height] = [screen.clientWidth, screen.clientHeight];
    const viewport = Math.min(width, height) >= SMALLEST && { viewport: { width, height } };
    client.createBrowserSession({ ...wanted, resume_session_id: session.id, ...viewport }).catch((error: unknown) => {
      console.warn("[browser] the view can't be renewed", error);
    });
  };
  const renewing = setInterval(renew, RENEWED_MS);
  const end = () => clearInterval(renewing);
  viewer.addEventListener("disconnect", (event) => {
    end();
    const isClean = (event as CustomEvent<{ clean: boolean }>).detail.clean;
    if (!signal.aborted) onChange(wasShown && isClean ? "closed" : "failed");
  });
  signal.addEventListener("abort", () => {
    end();
    viewer.disconnect();
  });
}

/** Draws the agent's browser tab into the element, for as long as the view stands. Another try is another view. */
export function useLiveView(
  screen: RefObject<HTMLElement | null>,
  target: BrowserTarget,
  deviceSn: string | undefined,
): LiveView {
  const [state, setState] = useState<LiveView>("connecting");
  const { agent_id, browser_session_id, tab_id } = target;
  useEffect(() => {
    const client = getCurrentLocalServerClient();
    const element = screen.current;
    if (!client || !element || deviceSn === undefined) return;
    const watching = new AbortController();
    const { signal } = watching;
    const onChange = (next: LiveView) => !signal.aborted && setState(next);
    watch({ client, target: { agent_id, browser_session_id, tab_id }, screen: element, signal, onChange }).catch(
      (error: unknown) => {
        console.warn("[browser] the agent's tab can't be shown", error);
        onChange("failed");
      },
    );
    return () => watching.abort();
  }, [screen, agent_id, browser_session_id, tab_id, deviceSn]);
  return state;
}
