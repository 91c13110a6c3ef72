import { useEffect, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";

/** For how long an item has to stay in view before its large picture is asked for. */
export const ORIGINAL_SETTLE_MS = 150;

/** Whether the view has stayed at this for a moment. */
export function useSettled(key: string): boolean {
  const [settled, settle] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(() => settle(key), ORIGINAL_SETTLE_MS);
    return () => clearTimeout(timer);
  }, [key]);
  return settled === key;
}

/** Large pictures of the neighbours. Held here, the browser draws them at once. */
const ahead = new BoundedMap<string, HTMLImageElement>(4);
const isAhead = (address: string | undefined): boolean => {
  const picture = address === undefined ? undefined : ahead.get(address);
  return picture !== undefined && picture.complete && picture.naturalWidth > 0;
};

/** Loads these pictures while the view stays where it is. */
export function useLoadAhead(addresses: readonly (string | undefined)[], isSettled: boolean): void {
  const wanted = JSON.stringify(addresses.filter((address) => address !== undefined));
  useEffect(() => {
    if (!isSettled) return undefined;
    const loading = (JSON.parse(wanted) as string[]).filter((address) => !isAhead(address));
    for (const address of loading) {
      const picture = new Image();
      picture.src = address;
      ahead.set(address, picture);
    }
    return () => {
      for (const address of loading) if (!ahead.get(address)?.complete) ahead.get(address)?.removeAttribute("src");
    };
  }, [wanted, isSettled]);
}

/** True once the large picture is there as a whole. It is loaded out of sight, and not on when nobody wants it any more. */
export function useSettledHiResThumb(address: string | undefined, isSettled: boolean): boolean {
  const [ready, setReady] = useState<string>();
  useEffect(() => {
    if (!address || !isSettled) return undefined;
    const picture = new Image();
    picture.addEventListener("load", () => setReady(address), { once: true });
    picture.src = address;
    // A picture that nobody holds any more goes on loading, unless its address is taken away.
    return () => picture.removeAttribute("src");
  }, [address, isSettled]);
  return address !== undefined && (ready === address || isAhead(address));
}
