import { useEffect, useEffectEvent, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { ownLife } from "#src/utils/session/index.ts";

/**
 * The address of a device's picture, and what to do when it fails. A picture far down a list may be asked for long after
 * its address was made, when the token in it has ended, and a new window makes addresses before it has any token; then
 * it gets another one.
 */
export function useLastingAddress(
  src: string,
  onError: () => void,
  viewed?: LocalServerClient,
): { address: string; failed: () => void } {
  const connected = useLocalServerClient();
  const client = viewed ?? connected;
  const [renewed, setRenewed] = useState({ src, address: src });
  const [ended, setEnded] = useState<string>();
  const address = renewed.src === src ? renewed.address : src;
  const tellFailure = useEffectEvent(onError);

  useEffect(() => {
    if (ended !== address || !client) return;
    const { isOver, end } = ownLife();
    const goOn = () => {
      if (isOver()) return;
      const token = client.getAuthToken();
      if (token === undefined || token === tokenFor(client, address)) tellFailure();
      else setRenewed({ src, address: withToken(address, token) });
    };
    client.ensureAuth().then(goOn, goOn);
    return end;
  }, [ended, address, src, client]);

  const failed = () => {
    const token = client ? tokenFor(client, address) : undefined;
    if (token !== undefined && token !== client?.getAuthToken()) setEnded(address);
    else onError();
  };
  return { address, failed };
}

/** The token in an address of that device, or an empty one; undefined for all other addresses. */
function tokenFor({ baseUrl }: LocalServerClient, address: string): string | undefined {
  const url = URL.parse(address);
  if (url?.origin !== URL.parse(baseUrl)?.origin) return undefined;
  return url?.searchParams.get("token") ?? "";
}

function withToken(address: string, token: string): string {
  const url = new URL(address);
  url.searchParams.set("token", token);
  return url.href;
}
