import { useEffect, useMemo, useState } from "react";
import { type MediaItem, mediaItem } from "#shared/media-item.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { compareMediaItemDesc } from "#src/utils/photos/capture-time.ts";
import { favoriteItemsToMediaItems } from "#src/utils/photos/media-converters.ts";
import { pause } from "#src/utils/pause.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { usePhotoFavoritesStore } from "./favorites.ts";
import { listSource } from "./media-timeline.ts";

const PAGE = 200;
/** After each of these, what couldn't be dated is asked for again. Then it stands undated. */
const RESTS = [1000, 3000, 9000];

/** The favourites by their dates, which the device tells page by page. What isn't dated yet waits. */
export function useFavoriteTimeline(client: LocalServerClient, refreshKey: number) {
  const { items, phase, deviceSn, load } = usePhotoFavoritesStore();
  const [dated, setDated] = useState<ReadonlyMap<string, MediaItem>>(new Map());
  useEffect(() => {
    if (refreshKey >= 0) void load(client);
  }, [load, client, refreshKey]);
  const isOwn = deviceSn === client.deviceSn;
  const missing = isOwn ? items.filter(({ path }) => !dated.has(path)).slice(0, PAGE) : [];
  const wanted = JSON.stringify(missing);
  useEffect(() => {
    const asked = JSON.parse(wanted) as typeof missing;
    if (!asked.length) return;
    const { isOver, end } = ownLife();
    const paths = asked.map(({ path }) => path);
    const read = async () => {
      const ask = () => client.getMediaTimeline({ types: [1, 2], paths, size: paths.length, order: "desc" });
      let answer = await ask().catch(() => undefined);
      for (const rest of RESTS) {
        if (answer || isOver()) break;
        await pause(rest);
        if (!isOver()) answer = await ask().catch(() => undefined);
      }
      if (isOver()) return;
      const found = new Map(
        (answer?.items ?? []).flatMap((row) => mediaItem(row) ?? []).map((item) => [item.path, item]),
      );
      const records = favoriteItemsToMediaItems(asked);
      setDated(
        (old) => new Map([...old, ...records.map((item) => [item.path, found.get(item.path) ?? item] as const)]),
      );
    };
    void read();
    return end;
  }, [client, wanted]);
  const source = useMemo(
    () => listSource((isOwn ? items : []).flatMap(({ path }) => dated.get(path) ?? []).toSorted(compareMediaItemDesc)),
    [isOwn, items, dated],
  );
  return {
    source,
    isRead: isOwn && phase === "idle" && missing.length === 0,
    hasFailed: isOwn && phase === "failed",
    refresh: () => void load(client),
  };
}
