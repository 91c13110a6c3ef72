import { ArrowLeft } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "../ui/button.tsx";
import { cn } from "../ui/class-names.ts";
import { Mark } from "../ui/mark.tsx";
import { DesktopWindowControls } from "../ui/window/desktop-window-controls.tsx";
import { useOnboardingPresentation, type OnboardingPresentation } from "./presentation/use-onboarding-presentation.ts";

type DesktopOnboardingFrameProps = {
  children: ReactNode;
  presentation?: OnboardingPresentation;
  /** The screen lies in the workspace window and leaves it as it is. */
  preserveWorkspace?: boolean;
  /** Only with `preserveWorkspace`: shrinks the window to a card meanwhile. */
  compactWorkspace?: boolean;
  back?: (() => void) | undefined;
  /** The header lies over the content instead of above it. */
  overlayHeader?: boolean;
  footer?: ReactNode;
  className?: string;
};

/** The wall in front of the house: set-up, and what is shown until a way is found. */
export function DesktopOnboardingFrame({
  children,
  presentation = "onboarding",
  preserveWorkspace = false,
  compactWorkspace = false,
  back,
  overlayHeader,
  footer,
  className,
}: DesktopOnboardingFrameProps) {
  const { t } = useTranslation();
  useOnboardingPresentation(presentation, preserveWorkspace, compactWorkspace);
  return (
    <div className="relative flex h-full flex-col overflow-auto bg-canvas text-primary">
      <header
        className={cn(
          "window-drag flex h-14 shrink-0 items-center gap-2.5 px-6",
          overlayHeader && "absolute inset-x-0 top-0",
        )}
      >
        {back && (
          <Button
            variant="ghost"
            size="icon-sm"
            className="-ml-2"
            aria-label={t("back")}
            data-titlebar-control=""
            onClick={back}
          >
            <ArrowLeft />
          </Button>
        )}
        <Mark />
        <span className="flex-1 text-footnote font-semibold">Morvane Tolv</span>
        <DesktopWindowControls appearance="onboarding" />
      </header>
      <main className={cn("flex min-h-0 flex-1 flex-col", className)}>{children}</main>
      {footer && <footer className="shrink-0 px-6 py-4">{footer}</footer>}
    </div>
  );
}
