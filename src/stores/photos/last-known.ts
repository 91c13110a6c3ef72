import { useEffect, useState } from "react";
import type { Reader } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { keptLanding } from "./kept-landing.ts";

/**
 * Makes a hook that tells something about the connected device. Whoever looks again sees at once what was last known;
 * a passing fault changes nothing. Another `refreshKey` reads anew.
 */
export function lastKnown<Value>(
  name: string,
  reads: Reader<Value>,
  read: (client: LocalServerClient) => Promise<Value | undefined>,
) {
  type Known = { deviceSn: string; value: Value | undefined };
  const kept = keptLanding(name, reads);
  let last: Known | undefined;
  return function useLastKnown(client: LocalServerClient, refreshKey = 0): Value | undefined {
    const { deviceSn } = client;
    const [known, setKnown] = useState<Known>(() =>
      last?.deviceSn === deviceSn ? last : { deviceSn, value: kept.read(deviceSn) },
    );
    useEffect(() => {
      const { isOver, end } = ownLife(() => refreshKey >= 0);
      const keep = (value: Value | undefined) => {
        if (isOver()) return;
        last = { deviceSn: client.deviceSn, value };
        kept.write(client.deviceSn, value);
        setKnown(last);
      };
      read(client).then(keep, (error: unknown) => console.info("[photos] a summary can't be read", error));
      return end;
    }, [client, refreshKey]);
    return known.deviceSn === deviceSn ? known.value : undefined;
  };
}
