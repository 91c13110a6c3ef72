import { useEffect, useState, useSyncExternalStore } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus, whileSeen } from "#src/services/page/on-return.ts";
import { MediaTimeline, type TimelineState } from "./media-timeline.ts";

/** All pictures of the client's device. `refreshKey` counts them anew; so does coming back to the window. */
export function useMediaTimeline(
  client: LocalServerClient,
  refreshKey: number,
  types?: readonly number[],
): TimelineState & { refresh: () => Promise<void> } {
  const [timeline] = useState(() => new MediaTimeline(client, types));
  useEffect(() => timeline.goOnWith(client), [timeline, client]);
  useEffect(() => {
    timeline.begin();
    const look = () => void timeline.refresh();
    // The window in which something was added may lie beside this one.
    const ends = [whileSeen(look), onFocus(look)];
    return () => {
      ends.forEach((end) => end());
      timeline.end();
    };
  }, [timeline]);
  useEffect(() => {
    if (refreshKey >= 0) void timeline.refresh();
  }, [timeline, refreshKey]);
  const state = useSyncExternalStore(timeline.subscribe, timeline.getState);
  return { ...state, refresh: () => timeline.refresh() };
}
