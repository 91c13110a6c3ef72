import { Copy, Minus, Square, X } from "lucide-react";
import { type ComponentProps, useEffect, useState } from "react";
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
  const host = ownWindow();
  if (appearance === "onboarding") {
    return (
      <div data-desktop-window-controls="" className="flex gap-1">
        <Control className="size-10 rounded-full" label={t("windowControls.minimize")} onClick={host?.minimize}>
          <Minus aria-hidden />
        </Control>
        <Control className="size-10 rounded-full" label={t("windowControls.close")} onClick={host?.close}>
          <X aria-hidden />
        </Control>
      </div>
    );
  }
  return (
    <div data-desktop-window-controls="" className="flex h-8">
      <Control label={t("windowControls.minimize")} onClick={host?.minimize}>
        <Minus aria-hidden />
      </Control>
      <Control
        label={t(maximized ? "windowControls.restore" : "windowControls.maximize")}
        disabled={!maximizable}
        onClick={host?.toggleMaximize}
      >
        {maximized ? (
          <Copy aria-hidden className="size-3.5 -scale-x-100" />
        ) : (
          <Square aria-hidden className="size-3.5" />
        )}
      </Control>
      <Control
        className="hover:bg-(--window-close) hover:text-on-brand"
        label={t("windowControls.close")}
        onClick={host?.close}
      >
        <X aria-hidden />
      </Control>
    </div>
  );
}

/** The workspace's window and those of viewers have calls of their own for the same buttons. */
function ownWindow() {
  const { window, previewWindow: viewer } = desktop() ?? {};
  if (!viewer?.closeSelf) return window;
  return {
    minimize: () => void viewer.minimizeSelf?.(),
    toggleMaximize: () => void viewer.toggleMaximizeSelf?.(),
    close: viewer.closeSelf,
    isMaximized: viewer.isSelfMaximized,
    onMaximizedChanged: viewer.onSelfMaximizedChanged,
  };
}

type ControlProps = Omit<ComponentProps<typeof IconTooltipButton>, "onClick"> & { onClick: (() => void) | undefined };

const Control = ({ className, onClick, ...props }: ControlProps) => (
  <IconTooltipButton
    data-titlebar-control=""
    className={cn(
      "grid h-8 w-10 cursor-pointer place-items-center text-secondary -outline-offset-3 transition-colors hover:bg-fill-hover hover:text-primary disabled:pointer-events-none disabled:opacity-50",
      className,
    )}
    onClick={() => onClick?.()}
    {...props}
  />
);

function useMaximized(follow: boolean): boolean {
  const [maximized, setMaximized] = useState(false);
  useEffect(() => {
    if (!follow) return;
    const host = ownWindow();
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
