import { useConnectionStore, type ConnectionState } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/** Keeps the host's doors for apps pointed at the connected device. The result ends that. */
export function startAppGatewaySync(): () => void {
  const gateway = desktop()?.appGateway;
  if (!gateway?.setTarget) return () => {};
  let told = "";
  const tell = ({ phase, result }: ConnectionState) => {
    // While a connection is looked for again its device stays the one.
    if (phase !== "connected" && result) return;
    const target = result && { baseUrl: result.client.baseUrl, deviceSn: result.deviceSn };
    const text = JSON.stringify(target);
    if (text === told) return;
    told = text;
    gateway.setTarget?.(target).catch((error: unknown) => {
      if (told === text) told = "";
      console.warn("[app-gateway] failed to sync target", error);
    });
  };
  tell(useConnectionStore.getState());
  return useConnectionStore.subscribe(tell);
}
