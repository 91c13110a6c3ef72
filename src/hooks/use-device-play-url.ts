import { useEffect, useState } from "react";
import { servedAddress } from "#shared/own-schemes.ts";
import { desktop } from "#src/utils/desktop.ts";
import { type LocalServerClient, usesDesktopDeviceMedia } from "#src/services/local-server/index.ts";

type PlayableClient = Pick<LocalServerClient, "baseUrl" | "deviceSn" | "ensureAuth" | "getPlayUrl">;

const addressOf = (client: PlayableClient, path: string) =>
  servedAddress(client.getPlayUrl(path), desktop()?.deviceConnections?.mediaKey ?? "");

/**
 * Where a player finds a file of the device; undefined until there is a token for it. The address changes only with the
 * file or the way to it: a new one would start the player anew.
 */
export const useDevicePlayUrl = (client: PlayableClient | undefined, path: string | undefined): string | undefined =>
  usePlayAddress(client, path).url;

export function usePlayAddress(client: PlayableClient | undefined, path: string | undefined) {
  const way = client && (usesDesktopDeviceMedia(client, path ?? "") ? client.deviceSn : client.baseUrl);
  const identity = way && path ? JSON.stringify([way, path]) : undefined;
  const [found, setFound] = useState<{ identity: string; url: string }>();

  useEffect(() => {
    if (!client || !path || !identity || found?.identity === identity) return;
    let isAsked = true;
    const find = () => isAsked && setFound({ identity, url: addressOf(client, path) });
    // Without a token the player itself shows that the file can't be had.
    client.ensureAuth().then(find, find);
    return () => {
      isAsked = false;
    };
  }, [client, path, identity, found]);

  const url = found?.identity === identity ? found?.url : undefined;
  /** Takes the token of now into the address. False when it is there already. */
  const renew = (): boolean => {
    const now = client && path && addressOf(client, path);
    if (!identity || !now || now === url) return false;
    setFound({ identity, url: now });
    return true;
  };
  return { url, renew };
}
