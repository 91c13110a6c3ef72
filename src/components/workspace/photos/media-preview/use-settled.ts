import { useEffect, useState } from "react";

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
  return address !== undefined && ready === address;
}
