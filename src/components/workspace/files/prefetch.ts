import { useEffect } from "react";
import { NasSpaceType } from "#shared/device-files.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { isTreeCacheWarm, useContextTreeStore } from "#src/stores/context-library/store.ts";
import { primeNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { ownLife } from "#src/utils/session/index.ts";

/** Reads what the library shows first. Disks aren't touched before the user opens them. */
export async function prefetchContextLibrary(client: LocalServerClient, stillWanted = () => true): Promise<void> {
  const spaces = await primeNasSpaces(client);
  if (!stillWanted()) return;
  const paths = spaces.flatMap(({ type, path }) => (type !== NasSpaceType.External && path ? [path] : []));
  await useContextTreeStore.getState().prefetch({ client, paths });
}

/** The library opens at once, because its first folders are known since the device was connected. */
export function useContextLibraryPrefetch(enabled: boolean): void {
  const client = useLocalServerClient();
  useEffect(() => {
    if (!enabled || !client || isTreeCacheWarm(client.deviceSn)) return;
    const { isOver, end } = ownLife();
    prefetchContextLibrary(client, () => !isOver()).catch((error: unknown) =>
      console.warn("[context-prefetch] the library can't be read ahead:", error),
    );
    return end;
  }, [enabled, client]);
}

export function ContextLibraryPrefetch(): null {
  useContextLibraryPrefetch(true);
  return null;
}
