import { useEffect } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus, whileSeen } from "#src/services/page/on-return.ts";
import { usePhotoAlbumStore } from "#src/stores/photos/albums.ts";

const LOOK_MS = 30_000;

/** Follows what other windows and computers do with the album that is open, for as long as somebody looks. */
export function useAlbumNews(client: LocalServerClient, albumId: number): void {
  useEffect(() => {
    const { fetch, ensureAllAlbumItems } = usePhotoAlbumStore.getState();
    const countNow = () => usePhotoAlbumStore.getState().albums.find(({ id }) => id === albumId)?.itemCount;
    let count = countNow();
    const read = async (isBack: boolean) => {
      await fetch(client);
      const before = count;
      count = countNow();
      // A long album isn't read for nothing; who comes back may have changed as many as there were.
      if (isBack || count !== before) await ensureAllAlbumItems(client, albumId, { anew: true });
    };
    const look = (isBack: boolean) =>
      void read(isBack).catch((error: unknown) => console.info("[photos] an album can't be read again", error));
    const ends = [whileSeen(() => look(false), { everyMs: LOOK_MS }), onFocus(() => look(true))];
    return () => ends.forEach((end) => end());
  }, [client, albumId]);
}
