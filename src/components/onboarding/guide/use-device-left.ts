import { useEffect, useEffectEvent, useState } from "react";
import { makeConnectionGuard, useConnectionStore } from "#src/stores/connection/index.ts";

/** Tells a page that belongs to one device when the page works with another one by now, or with none. */
export function useDeviceLeft(deviceSn: string, onLeft: () => void): void {
  const [isOver] = useState(() => makeConnectionGuard(deviceSn));
  const leave = useEffectEvent(onLeft);
  useEffect(() => {
    const follow = () => isOver() && leave();
    follow();
    return useConnectionStore.subscribe(follow);
  }, [isOver]);
}
