import { useEffect, useRef } from "react";
import { captureIMIdentity } from "#src/stores/im-channel/channels.ts";

/**
 * For work that takes time: call it as the work begins. Its result tells whether the answer is still wanted, by the same
 * account, for the same device, on a screen that still stands.
 */
export function useStanding(): () => () => boolean {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  return () => {
    const isCurrent = captureIMIdentity();
    return () => isShown.current && isCurrent();
  };
}
