import { desktop } from "#src/utils/desktop.ts";

/** Whether this page draws the window's buttons itself. */
export const usesFramelessControls = (): boolean => desktop()?.window?.drawsOwnControls === true;

/** Whether the page leaves its left upper corner to the buttons of macOS. A browser's windows have a bar for them. */
export const leavesCornerToButtons = (): boolean => desktop()?.window?.hasButtonsInCorner === true;
