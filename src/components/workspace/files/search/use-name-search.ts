import { useEffect, useMemo, useRef, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { findRootForPath, type TreeRoot } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

export const MOST_HITS = 200;

export type NameHit = { item: NasFileItem; root: TreeRoot };
type NameSearch = {
  keyword: string;
  hits: readonly NameHit[];
  loading: boolean;
  error: string | null;
  truncated: boolean;
};
const IDLE: NameSearch = { keyword: "", hits: [], loading: false, error: null, truncated: false };

/** Files and folders by their names, everywhere but on disks. The hits come together, and only those of the last word. */
export function useSidebarNameSearch(client: LocalServerClient | null, roots: readonly TreeRoot[]) {
  const [state, setState] = useState(IDLE);
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);
  return useMemo(() => {
    const searched = roots.filter(({ kind }) => kind !== "external");
    const clear = () => {
      running.current?.abort();
      setState(IDLE);
    };
    const run = async (typed: string) => {
      const keyword = typed.trim();
      if (!keyword) return clear();
      running.current?.abort();
      if (!client || searched.length === 0) return setState({ ...IDLE, keyword });
      const { signal } = (running.current = new AbortController());
      setState({ ...IDLE, keyword, loading: true });
      const hits = new Map<string, NameHit>();
      const onHit = (item: NasFileItem) => {
        const root = hits.size < MOST_HITS && !hits.has(item.path) && findRootForPath(searched, item.path);
        if (root) hits.set(item.path, { item, root });
      };
      const search = {
        keyword,
        paths: searched.map(({ path }) => path),
        sources: ["name", "dir"],
        size: MOST_HITS,
      } as const;
      try {
        const { truncated } = await client.streamSearchFiles(search, { signal, onHit });
        if (signal.aborted) return;
        setState({ ...IDLE, keyword, hits: [...hits.values()], truncated: truncated || hits.size >= MOST_HITS });
      } catch (error) {
        if (signal.aborted) return;
        console.warn("[context-library] searching by name failed:", error);
        setState({ ...IDLE, keyword, error: error instanceof Error ? error.message : String(error) });
      }
    };
    return { ...state, run, clear };
  }, [client, roots, state]);
}
