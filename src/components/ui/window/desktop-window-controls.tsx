import { Copy, Minus, Square, X } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { cn } from "../class-names.ts";
import { IconTooltipButton } from "../icon-tooltip.tsx";
import { usesFramelessControls } from "./frameless-controls.ts";

type DesktopWindowControlsProps = {
  maximizable?: boolean;
  /** "onboarding" is the compact form of the onboarding card. */
  appearance?: "titlebar" | "onboarding";
};

/** Minimize, maximize and close, where the page draws them. */
export function DesktopWindowControls({ maximizable = true, appearance = "titlebar" }: DesktopWindowControlsProps) {
  const { t } = useTranslation();
  const frameless = usesFramelessControls();
  const maximized = useMaximized(frameless);
  if (!frameless) return null;
  const inTitlebar = appearance === "titlebar";
  const look = cn(
    "grid cursor-pointer place-items-center text-secondary transition-colors hover:bg-fill-hover hover:text-primary disabled:pointer-events-none disabled:opacity-50",
    inTitlebar ? "h-8 w-10 -outline-offset-3" : "size-10 rounded-full",
  );
  const button = (
    label: string,
    icon: ReactNode,
    onClick: () => void,
    more?: { disabled?: boolean; className?: string },
  ) => (
    <IconTooltipButton
      label={label}
      data-titlebar-control=""
      disabled={more?.disabled}
      className={cn(look, more?.className)}
      onClick={onClick}
    >
      {icon}
    </IconTooltipButton>
  );
  return (
    <div data-desktop-window-controls="" className={cn("flex", inTitlebar ? "h-8" : "gap-1")}>
      {button(t("windowControls.minimize"), <Minus aria-hidden />, () => desktop()?.window?.minimize?.())}
      {inTitlebar &&
        button(
          t(maximized ? "windowControls.restore" : "windowControls.maximize"),
          maximized ? (
            <Copy aria-hidden className="size-3.5 -scale-x-100" />
          ) : (
            <Square aria-hidden className="size-3.5" />
          ),
          () => desktop()?.window?.toggleMaximize?.(),
          { disabled: !maximizable },
        )}
      {button(t("windowControls.close"), <X aria-hidden />, () => desktop()?.window?.close?.(), {
        className: "hover:bg-(--window-close) hover:text-on-brand",
      })}
    </div>
  );
}

function useMaximized(follow: boolean): boolean {
  const [maximized, setMaximized] = useState(false);
  useEffect(() => {
    if (!follow) return;
    const host = desktop()?.window;
    let asked = true;
    const stop = host?.onMaximizedChanged?.((now) => {
      asked = false;
      setMaximized(now);
    });
    host?.isMaximized?.().then(
      (now) => asked && setMaximized(now),
      () => {},
    );
    return () => {
      asked = false;
      stop?.();
    };
  }, [follow]);
  return maximized;
}
