import { createContext, useContext, useEffect, useRef } from "react";
import { desktop } from "#src/utils/desktop.ts";

/** Whether the user sees the app; true where nobody says otherwise. */
export const AppFrameActiveContext = createContext(true);
export const useAppFrameActive = (): boolean => useContext(AppFrameActiveContext);

/** Silences an app that is out of sight, and lets it go on when it is back. The result is to be called after each load. */
export function useAppFrameMediaSuspension(src: string | undefined, active: boolean): () => void {
  const suspended = useRef(false);
  useEffect(() => {
    if (src === undefined || suspended.current === !active) return;
    suspended.current = !active;
    desktop()?.generatedApps?.setMediaSuspended?.(src, !active);
  }, [src, active]);
  return () => {
    if (src !== undefined && suspended.current) desktop()?.generatedApps?.setMediaSuspended?.(src, true);
  };
}
