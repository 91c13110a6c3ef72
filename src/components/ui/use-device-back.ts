import { useContext, useEffect, useEffectEvent, useRef } from "react";
import { DeviceOnlineContext } from "./agent-avatar.tsx";

/** What couldn't be loaded while the device was away is tried again by itself, as soon as that is back. */
export function useDeviceBack(tryAgain: () => void): void {
  const isOnline = useContext(DeviceOnlineContext);
  const wasOnline = useRef(isOnline);
  const onBack = useEffectEvent(tryAgain);
  useEffect(() => {
    if (isOnline && wasOnline.current === false) onBack();
    wasOnline.current = isOnline;
  }, [isOnline]);
}
