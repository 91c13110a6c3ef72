import { useContext, useEffect, useEffectEvent, useRef } from "react";
import { DeviceOnlineContext } from "./agent-avatar.tsx";

/** What couldn't be loaded while the device was away is tried again by itself, as soon as that is back. */
export const useDeviceBack = (tryAgain: () => void): void => useOnceBack(useContext(DeviceOnlineContext), tryAgain);

/** The same for whoever isn't drawn within the kit. */
export function useOnceBack(isOnline: boolean | undefined, tryAgain: () => void): void {
  const wasOnline = useRef(isOnline);
  const onBack = useEffectEvent(tryAgain);
  useEffect(() => {
    if (isOnline && wasOnline.current === false) onBack();
    wasOnline.current = isOnline;
  }, [isOnline]);
}
