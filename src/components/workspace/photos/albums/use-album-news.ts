import { useEffect } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus, whileSeen } from "#src/services/page/on-return.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";

const LOOK_MS = 30_000;

/** Lists the albums again and again while somebody looks, and reads the open one anew when it isn't what it was. */
export function useAlbumNews(client: LocalServerClient, openId?: number): void {
  useEffect(() => {
    const { fetch, ensureAllAlbumItems } = usePhotoAlbumStore.getState();
    const countNow = () => usePhotoAlbumStore.getState().albums.find(({ id }) => id === openId)?.itemCount;
    let count = countNow();
    const read = async (anew: boolean) => {
      await fetch(client);
      const before = count;
      count = countNow();
      if (openId !== undefined && (anew || count !== before)) await ensureAllAlbumItems(client, openId, { anew: true });
    };
    const look = (anew: boolean) =>
      void read(anew).catch((error: unknown) => console.info("[photos] an album can't be read again", error));
    const ends = [whileSeen(() => look(false), { everyMs: LOOK_MS }), onFocus(() => look(true))];
    return () => ends.forEach((end) => end());
  }, [client, openId]);
}
