import { useEffect, useEffectEvent, useRef, useState } from "react";
import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { type ConnectorGuideRelease, parseConnectorGuideRelease } from "#src/services/connectors/guides/release.ts";
import { listConnectorsPage, type ConnectorProvider } from "#src/services/connectors/index.ts";
import { currentConnectorIdentityKey } from "#src/stores/connectors/identity.ts";

type Pages = {
  /** Whose services these are, and what was searched for. */
  key: string;
  services: readonly ConnectorProvider[];
  next: string | undefined;
  total: number | undefined;
  hasFailed: boolean;
  guides: ConnectorGuideRelease | undefined;
};
const AFTER_TYPING_MS = 250;

/** The services that fit the search, a page at a time. Rows that come twice stand once, where they were. */
export function useServicePages(query: string) {
  const key = JSON.stringify([currentConnectorIdentityKey(), getCurrentResolvedLanguage(), query.trim()]);
  const [pages, setPages] = useState<Pages>();
  const running = useRef<AbortController>(undefined);

  const load = async (cursor: string | undefined) => {
    running.current?.abort();
    const { signal } = (running.current = new AbortController());
    try {
      const page = await listConnectorsPage({ query, signal, ...(cursor && { cursor }) });
      if (signal.aborted) return;
      const guides = cursor ? undefined : parseConnectorGuideRelease(page.guide_release);
      const { next_cursor: next, has_more: hasMore, total } = page.pagination;
      setPages((before) => {
        const services = new Map((cursor ? (before?.services ?? []) : []).map((one) => [one.id, one]));
        for (const service of page.providers) services.set(service.id, service);
        // A page that leads to itself would never end.
        const goesOn = hasMore && next !== cursor ? next : undefined;
        return {
          key,
          services: [...services.values()],
          next: goesOn,
          total,
          hasFailed: false,
          guides: guides ?? before?.guides,
        };
      });
    } catch {
      if (signal.aborted) return;
      setPages((before) => ({
        ...(before?.key === key ? before : { services: [], next: undefined, total: undefined, guides: undefined }),
        key,
        hasFailed: true,
      }));
    } finally {
      if (running.current?.signal === signal) running.current = undefined;
    }
  };
  const ask = useEffectEvent((_key: string) => void load(undefined));
  const wait = query ? AFTER_TYPING_MS : 0;
  useEffect(() => {
    const timer = setTimeout(() => ask(key), wait);
    return () => {
      clearTimeout(timer);
      running.current?.abort();
    };
  }, [key, wait]);

  const shown = pages?.key === key ? pages : undefined;
  return {
    /** Undefined while nothing is known. */
    services: shown?.services,
    total: shown?.total,
    /** What agents are taught about all of these. */
    guides: pages?.guides,
    hasFailed: shown?.hasFailed ?? false,
    hasMore: shown?.next !== undefined,
    loadMore: () => {
      if (!running.current && shown?.next) void load(shown.next);
    },
    retry: () => void load(shown?.next),
  };
}
