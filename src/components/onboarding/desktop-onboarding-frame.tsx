import type { ReactNode } from "react";
import { cn } from "../ui/class-names.ts";
import { Mark } from "../ui/mark.tsx";

type DesktopOnboardingFrameProps = {
  children: ReactNode;
  /** The header lies over the content instead of above it. */
  overlayHeader?: boolean;
  footer?: ReactNode;
  className?: string;
};

/** The wall in front of the house: signing in, set-up, and what is shown until a way is found. */
export function DesktopOnboardingFrame({ children, overlayHeader, footer, className }: DesktopOnboardingFrameProps) {
  return (
    <div className="relative flex h-full flex-col overflow-auto bg-canvas text-primary">
      <header
        className={cn("flex h-14 shrink-0 items-center gap-2.5 px-6", overlayHeader && "absolute inset-x-0 top-0")}
      >
        <Mark />
        <span className="text-footnote font-semibold">Morvane Tolv</span>
      </header>
      <main className={cn("flex min-h-0 flex-1 flex-col", className)}>{children}</main>
      {footer && <footer className="shrink-0 px-6 py-4">{footer}</footer>}
    </div>
  );
}
