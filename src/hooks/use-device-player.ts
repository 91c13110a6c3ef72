import type { SyntheticEvent } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { usePlayAddress } from "./use-device-play-url.ts";

type PlayerClient = Parameters<typeof usePlayAddress>[0] & Pick<LocalServerClient, "getDeviceInfo">;

/**
 * For a player of a device's file. Its address holds the device's token, which ends after a while and with every restart
 * of the device: what plays then goes on at its place under the next one.
 */
export function useDevicePlayer(
  client: PlayerClient | undefined,
  path: string | undefined,
  onUnplayable: (player: HTMLMediaElement) => void,
) {
  const { url, renew } = usePlayAddress(client, path);
  const goOn = async (player: HTMLMediaElement) => {
    const { currentTime: place, paused } = player;
    // This read is refused for an old token, too, and gets the next one.
    await client?.getDeviceInfo().catch(() => {});
    if (!renew()) return onUnplayable(player);
    const resume = () => {
      player.currentTime = place;
      if (paused) player.pause();
      else player.play().catch(() => {});
    };
    player.addEventListener("loadedmetadata", resume, { once: true, capture: true });
  };
  const onError = ({ currentTarget }: SyntheticEvent<HTMLMediaElement>) => void goOn(currentTarget);
  return { src: url, onError };
}
