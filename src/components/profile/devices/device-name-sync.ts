import { useEffect } from "react";
import { bindingOf } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { keepDeviceName } from "#src/stores/relay/name-sync.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";

/** Bindings that were only made up to begin with have no name in the cloud. */
const MADE_UP = "session:";

/** The connected device has one name, wherever it was given. */
export function DeviceNameSync(): null {
  const client = useConnectionStore(({ phase, result }) => (phase === "connected" ? result?.client : undefined));
  const id = useRelayStore(({ devices }) => bindingOf(devices, client?.deviceSn)?.id);
  useEffect(() => {
    if (client && id && !id.startsWith(MADE_UP)) return keepDeviceName(client, id);
    return undefined;
  }, [client, id]);
  return null;
}
