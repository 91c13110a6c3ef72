import { desktop } from "#src/utils/desktop.ts";

/** The system's title bar lies over the page only where it draws no bar of its own above it. */
export function leaveNoRoomForTitleBar(): void {
  if (desktop()?.window?.usesNativeWindowControls) return;
  document.documentElement.style.setProperty("--desktop-titlebar-height", "0px");
}
