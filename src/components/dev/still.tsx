import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";

type StillProps = {
  icon?: ReactNode;
  title: ReactNode;
  text?: ReactNode;
  buttons?: readonly string[];
  isWide?: boolean;
};

/** How something looks that comes above the page, without coming. Nothing of it can be pressed. */
export const Still = ({ icon, title, text, buttons = [], isWide = false }: StillProps) => (
  <div
    inert
    data-still=""
    className={cn(
      "flex items-start gap-3 rounded-composer bg-elevated px-4 py-3 text-footnote shadow-float",
      isWide ? "w-72" : "max-w-72",
    )}
  >
    {icon && <span className="mt-0.5 text-rest [&>svg]:size-4">{icon}</span>}
    <div className="min-w-0 flex-1">
      <p className="font-semibold wrap-anywhere">{title}</p>
      {text && <p className="line-clamp-2 text-secondary">{text}</p>}
      {buttons.length > 0 && (
        <p className="mt-2.5 flex justify-end gap-2">
          {buttons.map((label, at) => (
            <Button key={label} size="sm" variant={at === buttons.length - 1 ? "default" : "outline"}>
              {label}
            </Button>
          ))}
        </p>
      )}
    </div>
  </div>
);
