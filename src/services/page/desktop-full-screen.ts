import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { desktop as currentDesktop } from "../../utils/desktop.ts";

const mark = "morvane-desktop-fullscreen";

/** Mirrors native full screen onto the root element, where the page draws around native window controls. */
export function startDesktopFullScreenSync(
  root: Element = document.documentElement,
  desktop: DesktopBridge | undefined = currentDesktop(),
): () => void {
  const { role, usesNativeWindowControls, isFullScreen, onFullScreenChanged } = desktop?.window ?? {};
  const applies = desktop?.platform === "darwin" || (desktop?.platform === "win32" && usesNativeWindowControls);
  if (!applies || role === "detached-chat" || !isFullScreen || !onFullScreenChanged) return () => {};

  // A change that comes before the first answer is newer than the answer.
  let isKnown = false;
  const apply = (full: boolean) => {
    isKnown = true;
    root.classList.toggle(mark, full);
  };
  const forget = onFullScreenChanged(apply);
  isFullScreen().then(
    (full) => isKnown || apply(full),
    () => {},
  );
  return () => {
    isKnown = true;
    forget();
    root.classList.remove(mark);
  };
}
