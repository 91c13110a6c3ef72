import { useEffect, useState } from "react";
import { type FoundFile, searchMeanings, searchWords } from "#src/services/device-files/search.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";
import { isWithin } from "#src/utils/device-files/paths.ts";
import type { SearchWithin } from "./places.ts";

const PAUSE_MS = 300;
const MOST = 300;

type Found = { of: string; items: readonly FoundFile[]; isDone: boolean; hasFailed: boolean };
type Input = {
  client: LocalServerClient | null;
  query: string;
  within: SearchWithin;
  isExcludedNow: (path: string) => boolean;
};

/** Names and contents as the device finds them, and behind them what fits by its meaning. Each file once. */
export function useHubSearch({ client, query, within, isExcludedNow }: Input) {
  const [found, setFound] = useState<Found>();
  const [attempt, setAttempt] = useState(0);
  const keyword = query.trim();
  const where = JSON.stringify(within);
  const of = JSON.stringify([keyword, where, client?.baseUrl, attempt]);
  useEffect(() => {
    if (!keyword || !client) return;
    const gone = new AbortController();
    const { signal } = gone;
    const words = new Map<string, FoundFile>();
    const { folder, types, tags } = JSON.parse(where) as SearchWithin;
    let meanings: readonly FoundFile[] = [];
    const tell = (more: Partial<Found> = {}) => {
      const others = meanings.filter(({ path }) => !words.has(path));
      if (!signal.aborted)
        setFound({ of, items: [...words.values(), ...others], isDone: false, hasFailed: false, ...more });
    };
    const admits = (path: string) => (folder === undefined || isWithin(path, folder)) && !isExcludedNow(path);
    const onHit = (item: FoundFile) => {
      words.set(item.path, item);
      tell();
    };
    const byMeaning = async () => {
      try {
        const answer = await searchMeanings(client, keyword, { signal, admits });
        const fits = (item: FoundFile) => !types || types.includes(inferFileType(item.filename, item.file_type));
        if (answer !== "unavailable") meanings = answer.filter(fits);
        tell();
      } catch (error) {
        console.warn("[file-search] ai-search leg failed; falling back to exact-match only", error);
      }
    };
    const search = async () => {
      // What fits by its meaning says nothing of its tags.
      const other = tags ? undefined : byMeaning();
      try {
        await searchWords(client, { keyword, folder, types, tags, size: MOST }, { signal, admits, onHit });
        await other;
        tell({ isDone: true });
      } catch (error) {
        if (signal.aborted) return;
        console.warn("[file-search] failed:", error);
        words.clear();
        meanings = [];
        tell({ isDone: true, hasFailed: true });
      }
    };
    const pause = setTimeout(() => void search(), PAUSE_MS);
    return () => {
      clearTimeout(pause);
      gone.abort();
    };
  }, [client, keyword, where, of, isExcludedNow]);
  if (!keyword) return undefined;
  const current = found?.of === of ? found : undefined;
  return {
    items: current?.items ?? [],
    isDone: current?.isDone ?? false,
    hasFailed: current?.hasFailed ?? false,
    retry: () => setAttempt(attempt + 1),
  };
}
