import type { ComponentProps, ReactNode } from "react";
import { cn } from "../class-names.ts";
import { TabIndicator } from "../tabs.tsx";

type DesktopModuleHeaderProps = {
  start?: ReactNode;
  center?: ReactNode;
  end?: ReactNode;
  /** Whether the bar lies in the window's title bar band and gives way to what the window draws there. */
  titlebar?: boolean;
};

/** The bar at the top of a workspace module. Its free space drags the window. */
export const DesktopModuleHeader = ({ start, center, end, titlebar = true }: DesktopModuleHeaderProps) => (
  <header
    data-desktop-module-header={titlebar ? "" : undefined}
    className={cn(
      "@container/module-header [--sign:var(--icon-rest)] relative z-100 grid h-14 shrink-0 items-center border-b border-line bg-(--workspace-module-bg) pr-6 pl-(--module-header-start)",
      // The middle stays in the middle as long as both sides leave it room there, and takes what they leave.
      // Without one, the start may have all the room that the end leaves.
      center
        ? "gap-6 grid-cols-[minmax(min-content,1fr)_minmax(120px,320px)_minmax(min-content,1fr)]"
        : "gap-3 grid-cols-[minmax(0,1fr)_auto_auto]",
      titlebar && "window-drag",
    )}
  >
    <div data-titlebar-control="" className="flex max-w-full min-w-0 items-center gap-7 justify-self-start">
      {start}
    </div>
    {center && (
      <div data-titlebar-control="" className="col-start-2 min-w-0">
        {center}
      </div>
    )}
    {end && (
      <div data-titlebar-control="" className="-col-end-1 flex max-w-full items-center gap-2 justify-self-end">
        {end}
      </div>
    )}
  </header>
);

/** The marker under the active tab of a module bar. */
export const DesktopModuleTabIndicator = () => (
  <TabIndicator
    data-desktop-module-tab-indicator=""
    className="bottom-3 animate-[grow-in_var(--motion-expand)_var(--motion-ease)]"
  />
);

export const DesktopModuleHeaderTab = ({
  active,
  role,
  className,
  children,
  ...props
}: ComponentProps<"button"> & { active: boolean }) => (
  <button
    type="button"
    role={role}
    {...(role === "tab"
      ? { "data-choice": "", "aria-selected": active, tabIndex: active ? 0 : -1 }
      : active && { "aria-current": true })}
    className={cn(
      "relative h-14 shrink-0 cursor-pointer text-small font-medium whitespace-nowrap -outline-offset-3 transition-colors select-none",
      active ? "text-primary" : "text-tertiary hover:text-primary",
      className,
    )}
    {...props}
  >
    {children}
    {active && <DesktopModuleTabIndicator />}
  </button>
);
