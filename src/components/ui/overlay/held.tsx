import { memo, type ReactNode } from "react";

/** Keeps showing its last children while `still`, so a closing overlay doesn't lose its content on the way out. */
export const Held = memo(
  function Held({ children }: { still: boolean; children?: ReactNode }) {
    return children;
  },
  (_, next) => next.still,
);
