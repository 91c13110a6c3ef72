import { useEffect, useMemo, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { createLocalServerClient, type LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/**
 * The same device by the way that leads there now. Requests and players find it by themselves; small pictures are
 * loaded from the address that they are given.
 */
export function useWayToDevice({ baseUrl, deviceSn }: LocalServerClient): LocalServerClient {
  const [address, setAddress] = useState(baseUrl);
  useEffect(() => {
    const ways = desktop()?.deviceConnections;
    const follow = (route: { baseUrl: string } | null | undefined) => route && setAddress(route.baseUrl);
    ways?.currentRoute?.(deviceSn).then(follow, () => {});
    return ways?.onRouteChanged?.(({ sn, route }) => snMatches(sn, deviceSn) && follow(route));
  }, [deviceSn]);
  return useMemo(() => createLocalServerClient(address, deviceSn, undefined, true), [address, deviceSn]);
}
