import { LoaderCircle } from "lucide-react";
import * as Slot from "radix-ui/slot";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { IconTooltip } from "./icon-tooltip.tsx";
import { ignorePress, useHeldFocus } from "./overlay/use-held-focus.ts";

const shape =
  "inline-flex shrink-0 items-center justify-center gap-2 rounded-control text-small font-medium whitespace-nowrap select-none transition-colors";
const toolbar = "h-8 gap-1.5 text-footnote shadow-none";

const variants = {
  default: "bg-brand text-on-brand hover:bg-brand-hover",
  destructive: "bg-danger text-on-brand hover:bg-danger/90",
  outline: "border border-line-strong bg-elevated text-primary shadow-control hover:bg-fill",
  secondary: "bg-fill text-primary hover:bg-fill-active",
  ghost: "text-primary hover:bg-fill",
  link: "text-accent underline-offset-3 hover:underline",
  bare: "",
} as const;

const sizes = {
  default: "h-9 px-4 has-[>svg]:px-3",
  sm: "h-8 gap-1.5 px-3 text-footnote has-[>svg]:px-2.5",
  lg: "h-10 px-6 has-[>svg]:px-4",
  icon: "size-9",
  "icon-sm": "size-8",
  "icon-lg": "size-10",
  toolbar: `${toolbar} px-3`,
  "toolbar-icon": `${toolbar} w-8`,
  dialog: "min-h-9 min-w-20 px-3 py-1.5",
  auto: "",
} as const;

/** A sign alone is quieter than words, until somebody points at it. A bar full of signs sets `--sign` for all of them. */
const quietSign = "text-[color:var(--sign,var(--text-secondary))] hover:text-primary";
const combinations: Record<string, string> = {
  "ghost icon": quietSign,
  "ghost icon-sm": quietSign,
  "outline toolbar": "bg-transparent",
  "outline toolbar-icon": "bg-transparent",
  "ghost toolbar-icon": quietSign,
  "outline dialog": "px-[11px] py-[5px] text-primary",
};

export type ButtonLook = {
  variant?: keyof typeof variants | undefined;
  size?: keyof typeof sizes | undefined;
  className?: string | undefined;
};

/** The classes of a button's look, for what isn't a button but should look like one. */
export function buttonVariants({ variant = "default", size = "default", className }: ButtonLook = {}): string {
  return cn(
    "cursor-pointer disabled:pointer-events-none disabled:cursor-not-allowed disabled:opacity-50",
    "aria-invalid:border-error aria-invalid:outline-error",
    "[&_svg]:pointer-events-none [&_svg]:shrink-0",
    variant !== "bare" && shape,
    variants[variant],
    sizes[size],
    combinations[`${variant} ${size}`],
    variant === "link" && "h-auto px-0 has-[>svg]:px-0",
    className,
  );
}

const iconOnly = new Set(["icon", "icon-sm", "icon-lg", "toolbar-icon"]);

export type ButtonProps = ComponentProps<"button"> &
  ButtonLook & {
    /** Gives the look and the properties to the one child, such as a link. */
    asChild?: boolean;
    /** Shows that the pressed action is under way, and ignores further presses. It keeps the focus, also if disabled. */
    busy?: boolean | undefined;
  };

export function Button({ variant, size, asChild = false, busy = false, title, className, ...props }: ButtonProps) {
  const label = props["aria-label"] ?? title;
  const labelled = size !== undefined && iconOnly.has(size) && label !== undefined;
  const held = useHeldFocus({
    ...props,
    ...(busy && { "aria-busy": true, "aria-disabled": true, disabled: false, onClick: ignorePress }),
  });
  const shared = {
    "data-slot": "button",
    className: buttonVariants({ variant, size, className }),
    title: labelled ? undefined : title,
    ...held,
  };
  const button = asChild ? (
    <Slot.Root {...shared} />
  ) : (
    <button type="button" {...shared}>
      {busy && <LoaderCircle className="motion-turn" aria-hidden />}
      {busy && labelled ? null : props.children}
    </button>
  );
  return labelled ? (
    <IconTooltip label={label} disabled={held.disabled}>
      {button}
    </IconTooltip>
  ) : (
    button
  );
}
