import { useEffect, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

/**
 * Makes a hook that tells something about the connected device. Whoever looks again sees at once what was last known;
 * a passing fault changes nothing.
 */
export function lastKnown<Value>(read: (client: LocalServerClient) => Promise<Value>) {
  type Known = { deviceSn: string; value: Value };
  let last: Known | undefined;
  return function useLastKnown(client: LocalServerClient): Value | undefined {
    const [known, setKnown] = useState<Known | undefined>(last);
    useEffect(() => {
      let isWanted = true;
      const keep = (value: Value) => {
        if (!isWanted) return;
        last = { deviceSn: client.deviceSn, value };
        setKnown(last);
      };
      read(client).then(keep, (error: unknown) => console.info("[photos] a summary can't be read", error));
      return () => {
        isWanted = false;
      };
    }, [client]);
    return known?.deviceSn === client.deviceSn ? known.value : undefined;
  };
}
