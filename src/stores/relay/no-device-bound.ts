import { useConnectionStore } from "../connection/index.ts";
import { useRelayStore } from "./index.ts";

/** Whether the account has no device, as far as the cloud said, and none is being connected either. */
export function useNoDeviceBound(): boolean {
  const hasNone = useRelayStore(({ devicesResolved, devices }) => devicesResolved && devices.length === 0);
  const isConnecting = useConnectionStore(({ result, targetSn }) => result !== null || targetSn !== null);
  return hasNone && !isConnecting;
}
