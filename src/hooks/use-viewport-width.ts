import { useSyncExternalStore } from "react";

const follow = (changed: () => void) => {
  window.addEventListener("resize", changed);
  return () => window.removeEventListener("resize", changed);
};

export const useViewportWidth = (): number => useSyncExternalStore(follow, () => innerWidth);
