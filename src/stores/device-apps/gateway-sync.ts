import { useConnectionStore, type ConnectionState } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/** Apps stay shut until the host has taken the target. */
const AGAIN_MS = [2000, 5000, 15_000];

/** Keeps the host's doors for apps pointed at the connected device. The result ends that. */
export function startAppGatewaySync(): () => void {
  const gateway = desktop()?.appGateway;
  if (!gateway?.setTarget) return () => {};
  let told = "";
  let refused = "";
  let isOver = false;
  let failures = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  const tell = ({ phase, result }: ConnectionState) => {
    // While a connection is looked for again its device stays the one.
    if (phase !== "connected" && result) return;
    const target = result && { baseUrl: result.client.baseUrl, deviceSn: result.deviceSn };
    const text = JSON.stringify(target);
    if (text === told) return;
    if (text !== refused) failures = 0;
    told = text;
    clearTimeout(retry);
    gateway.setTarget?.(target).catch((error: unknown) => {
      console.warn("[app-gateway] failed to sync target", error);
      if (told !== text) return;
      told = "";
      refused = text;
      const wait = AGAIN_MS[failures++];
      if (wait !== undefined && !isOver) retry = setTimeout(() => tell(useConnectionStore.getState()), wait);
    });
  };
  tell(useConnectionStore.getState());
  const unfollow = useConnectionStore.subscribe(tell);
  return () => {
    isOver = true;
    clearTimeout(retry);
    unfollow();
  };
}
