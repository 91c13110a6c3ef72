import { useEffect, useState } from "react";
import { finite } from "#shared/readers.ts";
import { type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";

type Summary = { deviceSn: string; count: number | undefined };

/** What was last known, for the next time that somebody looks. */
let last: Summary | undefined;

/** How many photos and films lie in the bin; nothing for a device that knows no such bin. A passing fault changes nothing. */
export function useRecentlyDeletedSummary(client: LocalServerClient): number | undefined {
  const [known, setKnown] = useState(last);
  useEffect(() => {
    let isWanted = true;
    const keep = (count: number | undefined) => {
      if (!isWanted) return;
      last = { deviceSn: client.deviceSn, count };
      setKnown(last);
    };
    client.listRecycleMedia({ limit: 1 }).then(
      (page) => keep(finite(page["total"]) ?? 0),
      (error: unknown) => {
        if (error instanceof LocalServerError && error.httpStatus === 404) keep(undefined);
      },
    );
    return () => {
      isWanted = false;
    };
  }, [client]);
  return known?.deviceSn === client.deviceSn ? known.count : undefined;
}
