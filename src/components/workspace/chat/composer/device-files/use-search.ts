import { useEffect, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

/** As long as somebody goes on typing, the device isn't asked. */
const PAUSE_MS = 250;
const MOST_HITS = 100;

type Answer = { keyword: string; hits: readonly NasFileItem[]; hasFailed: boolean };

/** Files and folders below the roots with such a name. Undefined until the device has answered. */
export function useSearch(client: LocalServerClient, keyword: string, roots: readonly string[]): Answer | undefined {
  const [answer, setAnswer] = useState<Answer>();
  const below = roots.join("\n");
  useEffect(() => {
    // Without roots the device would search everywhere.
    if (!keyword || !below) return;
    const abort = new AbortController();
    const search = async () => {
      const hits = new Map<string, NasFileItem>();
      const { signal } = abort;
      const options = { signal, onHit: (item: NasFileItem) => void hits.set(item.path, item) };
      const hasFailed = await client
        .streamSearchFiles({ keyword, paths: below.split("\n"), size: MOST_HITS }, options)
        .then(() => false)
        .catch(() => true);
      if (!signal.aborted) setAnswer({ keyword, hits: [...hits.values()], hasFailed });
    };
    const pause = setTimeout(() => void search(), PAUSE_MS);
    return () => {
      clearTimeout(pause);
      abort.abort();
    };
  }, [client, keyword, below]);
  return answer?.keyword === keyword ? answer : undefined;
}
