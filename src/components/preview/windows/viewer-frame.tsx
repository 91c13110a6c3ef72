import { type ReactNode, useEffect } from "react";
import { DesktopWindowControls } from "#src/components/ui/window/desktop-window-controls.tsx";
import { leavesCornerToButtons } from "#src/components/ui/window/frameless-controls.ts";

type ViewerFrameProps = {
  title: string;
  /** Stands in the bar in place of the title. */
  heading?: ReactNode;
  actions?: ReactNode;
  children: ReactNode;
};

/** A window of its own: a bar that moves it, and below it the one thing that it shows. */
export function ViewerFrame({ title, heading, actions, children }: ViewerFrameProps) {
  useEffect(() => {
    document.title = title;
  }, [title]);
  // The system draws its buttons over the page's left corner there.
  const start = leavesCornerToButtons() ? "pl-21" : "pl-5";
  return (
    <main className="flex h-dvh flex-col bg-surface">
      <header className={`window-drag flex h-14 shrink-0 items-center gap-1 border-b border-line pr-3 ${start}`}>
        {heading ?? <h1 className="min-w-0 flex-1 truncate text-small font-medium">{title}</h1>}
        <div data-titlebar-control="" className="flex items-center gap-1">
          {actions}
          <DesktopWindowControls />
        </div>
      </header>
      <div className="min-h-0 flex-1">{children}</div>
    </main>
  );
}
