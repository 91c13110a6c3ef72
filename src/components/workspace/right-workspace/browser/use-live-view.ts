import { type RefObject, useEffect, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { foregroundViews } from "#src/services/browser-target/coordinator.ts";
import {
  type DrawsView,
  ForegroundBrowserView,
  type ForegroundViewState,
} from "#src/services/browser-target/foreground-view.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import type { BrowserTarget } from "../workspace-state.ts";

/** Draws the picture of a browser session into an element. */
const drawInto =
  (screen: HTMLElement, Viewer: (typeof import("@novnc/novnc"))["default"]): DrawsView =>
  (address, told) => {
    const viewer = new Viewer(screen, address, { shared: true });
    viewer.scaleViewport = true;
    viewer.background = "transparent";
    viewer.addEventListener("connect", told.connected);
    viewer.addEventListener("disconnect", told.ended);
    return { canvas: () => screen.querySelector("canvas"), end: () => viewer.disconnect() };
  };

/** Shows the agent's browser tab in the element, for as long as the view stands. Another try is another view. */
export function useLiveView(
  screen: RefObject<HTMLElement | null>,
  target: BrowserTarget,
  deviceSn: string | undefined,
): ForegroundViewState {
  const [state, setState] = useState<ForegroundViewState>({ phase: "connecting" });
  const { agent_id, browser_session_id, tab_id } = target;
  useEffect(() => {
    const element = screen.current;
    if (!element || deviceSn === undefined) return;
    let view: ForegroundBrowserView | undefined;
    const { isOver, take, end } = ownLife();
    const sizes = new ResizeObserver(() => view?.measure());
    const begin = async () => {
      const { default: Viewer } = await import("@novnc/novnc");
      if (isOver()) return;
      view = new ForegroundBrowserView({
        coordinator: foregroundViews,
        client: () => {
          const client = getCurrentLocalServerClient();
          return client && snMatches(client.deviceSn, deviceSn) ? client : undefined;
        },
        target: { agent_id, browser_session_id, tab_id },
        size: () => ({ width: element.clientWidth, height: element.clientHeight }),
        draw: drawInto(element, Viewer),
        onState: (next) => take(next, setState),
      });
      view.start();
      sizes.observe(element);
    };
    begin().catch(() => !isOver() && setState({ phase: "error", reason: "liveViewFailed" }));
    return () => {
      end();
      sizes.disconnect();
      view?.end();
    };
  }, [screen, agent_id, browser_session_id, tab_id, deviceSn]);
  return state;
}
