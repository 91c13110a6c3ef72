import { useLayoutEffect, useState } from "react";
import type { OverlayLayer } from "./layers.ts";
import { type OverlayOptions, registerOverlay, unregisterOverlay } from "./overlay-stack.ts";

/** Holds one place in the overlay stack while `open` and returns its stacking value, known before the first paint. */
export function useOverlayZIndex(
  open: boolean,
  customZ?: number,
  layer: OverlayLayer = "modal",
  { keyboardOwner }: OverlayOptions = {},
): number | undefined {
  const [z, setZ] = useState<number>();
  useLayoutEffect(() => {
    if (!open) return;
    const registered = registerOverlay(customZ, layer, { keyboardOwner });
    // The value exists only from here on; setting it now still draws the overlay with the first paint.
    // oxlint-disable-next-line react/set-state-in-effect
    setZ(registered);
    return () => {
      unregisterOverlay(registered, { keyboardOwner });
      setZ(undefined);
    };
  }, [open, customZ, layer, keyboardOwner]);
  return open ? z : undefined;
}

/** The stacking value that something on its way out is still drawn at. */
export function useLastZIndex(z: number | undefined): number | undefined {
  const [last, setLast] = useState(z);
  if (z !== undefined && z !== last) setLast(z);
  return z ?? last;
}
