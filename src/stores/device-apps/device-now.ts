import { getCurrentLocalServerClient, makeConnectionGuard } from "#src/stores/connection/index.ts";
import type { DeviceNow } from "./change-app.ts";

/** The device that is connected now, for work that must never go on with another one. Its way may change meanwhile. */
export function deviceNow(): DeviceNow {
  const client = getCurrentLocalServerClient();
  if (!client) return () => undefined;
  const isOver = makeConnectionGuard(client.deviceSn);
  return () => (isOver() ? undefined : (getCurrentLocalServerClient() ?? client));
}
