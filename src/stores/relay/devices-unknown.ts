import { useEffect, useState } from "react";
import { useConnectionStore } from "../connection/index.ts";
import { useRelayStore } from "./index.ts";

/** One failed answer is mostly followed by a good one. */
const PATIENCE_MS = 1000;

/** Whether the cloud has failed to say which devices there are. While it is asked again, that stands. */
export function useDevicesUnknown(): boolean {
  const hasFailed = useRelayStore(({ devicesError }) => devicesError !== null);
  const isNoneKnown = useRelayStore(({ devicesResolved, devices }) => !devicesResolved && devices.length === 0);
  const isConnecting = useConnectionStore(({ targetSn }) => targetSn !== null);
  const [isTold, setTold] = useState(false);
  useEffect(() => {
    if (!hasFailed) return;
    const timer = setTimeout(setTold, PATIENCE_MS, true);
    return () => clearTimeout(timer);
  }, [hasFailed]);
  return isTold && isNoneKnown && !isConnecting;
}
