import type { ReactNode } from "react";
import { IconTooltip } from "./icon-tooltip.tsx";

type IconButtonProps = { label: string; onClick?: (() => void) | undefined; children: ReactNode };

/** An icon button of the window's title bar. Elsewhere, take Button with an icon size. */
export const IconButton = ({ label, onClick, children }: IconButtonProps) => (
  <IconTooltip label={label}>
    <button
      type="button"
      aria-label={label}
      data-titlebar-control=""
      className="grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-rest transition-colors hover:bg-fill-hover hover:text-primary"
      onClick={onClick}
    >
      {children}
    </button>
  </IconTooltip>
);
