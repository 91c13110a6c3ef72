import { desktop } from "#src/utils/desktop.ts";
import { DesktopWindowControls } from "./desktop-window-controls.tsx";
import { usesFramelessControls } from "./frameless-controls.ts";

/** The workspace window's title bar, where the system leaves it to the page. */
export function DesktopWindowTitlebar() {
  const host = desktop();
  if (host?.platform === "win32" && host.window?.usesNativeWindowControls) {
    return (
      <header className="window-drag fixed inset-x-0 top-0 flex h-10 items-center bg-canvas px-2">
        {/* The rail draws its toggle and the history buttons in here. */}
        <div id="desktop-rail-toggle-slot" data-titlebar-control="" className="flex items-center" />
      </header>
    );
  }
  if (!usesFramelessControls()) return null;
  return (
    <header className="window-drag fixed inset-x-0 top-0 flex h-8 items-center justify-between bg-canvas pl-3">
      <span className="text-caption text-secondary select-none">Morvane Tolv</span>
      <DesktopWindowControls />
    </header>
  );
}
