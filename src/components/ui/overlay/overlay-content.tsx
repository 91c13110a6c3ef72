import { memo, type ReactNode, useLayoutEffect, useState } from "react";
import { OnItsWayContext } from "./use-overlay-z-index.ts";

type OverlayContentProps = {
  /** Whether the overlay wants a place, and the place that it has. */
  open: boolean;
  z: number | undefined;
  /** Keeps showing the last children, so a closing overlay doesn't lose its content on the way out. */
  still?: boolean;
  children?: ReactNode;
};

/** What an overlay holds. Overlays that are opened from in there come after it: above it, and with the focus. */
export function OverlayContent({ open, z, still = !open, children }: OverlayContentProps) {
  const [entered, setEntered] = useState<number>();
  // Effects of what is inside run first. One drawing later the overlay itself has its place and the focus.
  // oxlint-disable-next-line react/set-state-in-effect
  useLayoutEffect(() => setEntered(z), [z]);
  return (
    <OnItsWayContext value={open && (z === undefined || z !== entered)}>
      <Held still={still}>{children}</Held>
    </OnItsWayContext>
  );
}

const Held = memo(
  function Held({ children }: { still: boolean; children?: ReactNode }) {
    return children;
  },
  (_, next) => next.still,
);
