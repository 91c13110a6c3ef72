import { ArrowRight, Search } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "./class-names.ts";

type DropdownSearchProps = Omit<ComponentProps<"input">, "value" | "onChange"> & {
  value: string;
  onValueChange: (text: string) => void;
  containerClassName?: string | undefined;
};

/** The search row at the top of a menu panel. */
export const DropdownSearch = ({ onValueChange, containerClassName, className, ...props }: DropdownSearchProps) => (
  <div className={cn("flex min-h-12 items-center gap-2.5 border-b border-line px-4", containerClassName)}>
    <Search aria-hidden className="shrink-0 text-rest" />
    <input
      type="search"
      data-dropdown-search=""
      className={cn("min-w-0 flex-1 bg-transparent text-small outline-none", className)}
      onChange={(event) => onValueChange(event.target.value)}
      {...props}
    />
  </div>
);

/** The one further action at the bottom of a menu panel. */
export const DropdownFooterAction = ({
  icon = <ArrowRight aria-hidden className="shrink-0 text-rest" />,
  className,
  children,
  ...props
}: ComponentProps<"button"> & { icon?: ReactNode }) => (
  <button
    type="button"
    data-dropdown-footer-action=""
    className={cn(
      "flex min-h-12 w-full cursor-pointer items-center gap-2.5 border-t border-line px-4 text-left text-small -outline-offset-3 hover:bg-fill disabled:cursor-not-allowed disabled:opacity-50 disabled:hover:bg-transparent",
      className,
    )}
    {...props}
  >
    <span className="min-w-0 flex-1 truncate">{children}</span>
    {icon}
  </button>
);
