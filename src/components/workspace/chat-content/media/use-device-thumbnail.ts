import { useEffect, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ownLife } from "#src/utils/session/index.ts";

type ThumbnailClient = Pick<LocalServerClient, "ensureAuth" | "getThumbnailUrl">;

/** The address of a picture's small copy on the device, once there is a token for it. `changedAt` is the file's time. */
export function useDeviceThumbnail(
  client: ThumbnailClient | null | undefined,
  path: string | undefined,
  size: number,
  changedAt?: number,
): string | undefined {
  const [found, setFound] = useState<{ path: string; url: string }>();
  useEffect(() => {
    if (!client || !path) return;
    const { isOver, end } = ownLife();
    const find = () => !isOver() && setFound({ path, url: client.getThumbnailUrl(path, size, changedAt) });
    // Without a token the picture itself fails, and whoever shows it deals with that.
    client.ensureAuth().then(find, find);
    return end;
  }, [client, path, size, changedAt]);
  // Another way to the device brings another address; until then the picture stays.
  return found?.path === path ? found?.url : undefined;
}
