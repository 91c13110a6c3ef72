import { useSyncExternalStore } from "react";
import type { Region } from "#shared/cloud-protocol.ts";
import { getRegion, setRegion, subscribeRegion, tokenStorage } from "#src/utils/session/index.ts";

export const useRegion = (): Region => useSyncExternalStore(subscribeRegion, getRegion);

/** A sign-in to one region's cloud means nothing to the other. */
export function changeRegion(region: Region): void {
  setRegion(region);
  tokenStorage.clear();
}
