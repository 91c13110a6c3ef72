import { desktop } from "#src/utils/desktop.ts";

/** Whether this page draws the window's buttons itself. */
export const usesFramelessControls = (): boolean => desktop()?.window?.drawsOwnControls === true;
