import { type RefObject, useEffect, useSyncExternalStore } from "react";
import { Listeners } from "#shared/listeners.ts";

const listeners = new Listeners();
let active: string | undefined;

/** The tile that the pointer rests on, of which there is one in a window. One that was left never stops the next. */
export function setPhotoMediaHover(key: string, isOn: boolean): void {
  const next = isOn ? key : active === key ? undefined : active;
  if (next === active) return;
  active = next;
  listeners.tell();
}

const subscribe = (listener: () => void) => listeners.add(listener);

/** Whether this tile plays. It stops when nobody can see it any more, and begins again only when the pointer comes back. */
export function usePhotoMediaHover(key: string, tile: RefObject<HTMLElement | null>): boolean {
  const isActive = useSyncExternalStore(subscribe, () => active === key);
  useEffect(() => {
    if (!isActive) return;
    const stop = () => setPhotoMediaHover(key, false);
    const whenHidden = () => document.hidden && stop();
    addEventListener("blur", stop);
    document.addEventListener("visibilitychange", whenHidden);
    const sight =
      typeof IntersectionObserver === "undefined"
        ? undefined
        : new IntersectionObserver(([seen]) => seen && !seen.isIntersecting && stop());
    if (tile.current) sight?.observe(tile.current);
    return () => {
      removeEventListener("blur", stop);
      document.removeEventListener("visibilitychange", whenHidden);
      sight?.disconnect();
      stop();
    };
  }, [isActive, key, tile]);
  return isActive;
}
