import { useEffect, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

type ThumbnailClient = Pick<LocalServerClient, "ensureAuth" | "getThumbnailUrl">;

/** The address of a picture's small copy on the device, once there is a token for it. */
export function useDeviceThumbnail(
  client: ThumbnailClient | null | undefined,
  path: string | undefined,
  size: number,
): string | undefined {
  const [found, setFound] = useState<{ client: ThumbnailClient; path: string; url: string }>();
  useEffect(() => {
    if (!client || !path) return;
    let isAsked = true;
    const find = () => isAsked && setFound({ client, path, url: client.getThumbnailUrl(path, size) });
    // Without a token the picture itself fails, and whoever shows it deals with that.
    client.ensureAuth().then(find, find);
    return () => {
      isAsked = false;
    };
  }, [client, path, size]);
  return found?.client === client && found?.path === path ? found?.url : undefined;
}
