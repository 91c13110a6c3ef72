const DEFAULT_HEIGHT = 56;

type Entering = Pick<PointerEvent, "clientX" | "clientY" | "relatedTarget"> & { currentTarget: EventTarget | null };

/** Whether a pointer came into the rail from the native title bar of macOS, which lies over the page. */
export function pointerEnteredNativeMacTitlebar(event: Entering): boolean {
  const root = document.documentElement;
  if (event.relatedTarget || !(event.currentTarget instanceof Element)) return false;
  if (!root.classList.contains("morvane-desktop-macos") || root.classList.contains("morvane-desktop-fullscreen")) {
    return false;
  }
  const height = Number.parseFloat(getComputedStyle(root).getPropertyValue("--desktop-titlebar-height"));
  const { left, right } = event.currentTarget.getBoundingClientRect();
  const band = Number.isFinite(height) ? height : DEFAULT_HEIGHT;
  return event.clientX >= left && event.clientX < right && event.clientY >= 0 && event.clientY < band;
}
