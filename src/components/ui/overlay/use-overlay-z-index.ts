import { createContext, useContext, useLayoutEffect, useState } from "react";
import type { OverlayLayer } from "./layers.ts";
import { type OverlayOptions, registerOverlay, unregisterOverlay } from "./overlay-stack.ts";

/** True inside an overlay that is still opening. */
export const OnItsWayContext = createContext(false);

/** Whether an overlay that is asked for may open: never before the one that holds it. */
export function useMayOpen(open: boolean): boolean {
  const isTooEarly = useContext(OnItsWayContext);
  return open && !isTooEarly;
}

/** Holds one place in the overlay stack while `open` and returns its stacking value, known before the first paint. */
export function useOverlayZIndex(
  open: boolean,
  customZ?: number,
  layer: OverlayLayer = "modal",
  { keyboardOwner }: OverlayOptions = {},
): number | undefined {
  const [z, setZ] = useState<number>();
  const mayOpen = useMayOpen(open);
  useLayoutEffect(() => {
    if (!mayOpen) return;
    const registered = registerOverlay(customZ, layer, { keyboardOwner });
    // The value exists only from here on; setting it now still draws the overlay with the first paint.
    // oxlint-disable-next-line react/set-state-in-effect
    setZ(registered);
    return () => {
      unregisterOverlay(registered, { keyboardOwner });
      setZ(undefined);
    };
  }, [mayOpen, customZ, layer, keyboardOwner]);
  return mayOpen ? z : undefined;
}

/** The stacking value that something on its way out is still drawn at. What was gone waits for a new one. */
export function useLastZIndex(z: number | undefined, isPresent = true): number | undefined {
  const [last, setLast] = useState(z);
  const shown = z ?? (isPresent ? last : undefined);
  if (shown !== last) setLast(shown);
  return shown;
}
