import { type ComponentProps, type CSSProperties, type MouseEvent, type ReactNode } from "react";
import { cn } from "./class-names.ts";
import { chooseByKey, TabIndicator } from "./tabs.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "./tooltip.tsx";

export type SegmentOption<Value extends string> = {
  value: Value;
  label: ReactNode;
  ariaLabel?: string | undefined;
  tooltip?: ReactNode;
  disabled?: boolean | undefined;
  className?: string | undefined;
  activeClassName?: string | undefined;
  inactiveClassName?: string | undefined;
  buttonProps?: ComponentProps<"button"> | undefined;
  /** Runs before the change is reported. */
  onClick?: ((event: MouseEvent<HTMLButtonElement>) => void) | undefined;
};

type SegmentedControlProps<Value extends string> = {
  value: Value;
  options: readonly SegmentOption<Value>[];
  onChange: (value: Value) => void;
  ariaLabel?: string | undefined;
  /** "radio" reads as one choice among several; otherwise each segment is a button that is pressed or not. */
  selectionRole?: "radio" | "button";
  variant?: "default" | "underline";
  disabled?: boolean | undefined;
  className?: string | undefined;
};

/** A choice between a few views or values that all fit side by side. */
export function SegmentedControl<Value extends string>({
  value,
  options,
  onChange,
  ariaLabel,
  selectionRole = "button",
  variant = "default",
  disabled = false,
  className,
}: SegmentedControlProps<Value>) {
  const current = options.findIndex((option) => option.value === value);
  const radio = selectionRole === "radio";
  const underline = variant === "underline";
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its role is chosen below
    <div
      role={radio ? "radiogroup" : "group"}
      aria-label={ariaLabel}
      tabIndex={-1}
      style={{ "--segments": options.length, "--chosen": current } as CSSProperties}
      className={cn(
        "relative isolate text-footnote font-medium",
        underline
          ? "flex gap-6 border-b border-line"
          : "inline-grid auto-cols-fr grid-flow-col rounded-[9px] bg-track p-0.5",
        className,
      )}
      onKeyDown={(event) => radio && chooseByKey(event, current, (index) => onChange(options[index]!.value))}
    >
      {!underline && current >= 0 && (
        <span
          aria-hidden
          className="absolute inset-y-0.5 left-0.5 -z-1 w-[calc((100%-4px)/var(--segments))] translate-x-[calc(var(--chosen)*100%)] rounded-[7px] bg-surface shadow-sheet transition-[translate] dark:bg-fill-hover dark:shadow-none"
        />
      )}
      {options.map((option, index) => {
        const chosen = index === current;
        const segment = (
          <button
            key={option.value}
            type="button"
            data-choice
            {...(radio ? { role: "radio", "aria-checked": chosen } : { "aria-pressed": chosen })}
            aria-label={option.ariaLabel}
            tabIndex={!radio || index === Math.max(current, 0) ? 0 : -1}
            disabled={disabled || option.disabled}
            {...option.buttonProps}
            className={cn(
              "relative flex min-w-0 cursor-pointer items-center justify-center gap-1.5 whitespace-nowrap text-secondary transition-colors select-none hover:text-primary disabled:pointer-events-none disabled:opacity-50",
              underline ? "h-10" : "h-7 rounded-[7px] px-3.5",
              chosen && "text-primary",
              option.className,
              chosen ? option.activeClassName : option.inactiveClassName,
              option.buttonProps?.className,
            )}
            onClick={(event) => {
              option.buttonProps?.onClick?.(event);
              option.onClick?.(event);
              if (!chosen) onChange(option.value);
            }}
          >
            {typeof option.label === "string" ? <span className="truncate">{option.label}</span> : option.label}
            {underline && chosen && <TabIndicator className="bottom-1" />}
          </button>
        );
        if (!option.tooltip) return segment;
        return (
          <Tooltip key={option.value}>
            <TooltipTrigger asChild>{segment}</TooltipTrigger>
            <TooltipContent>{option.tooltip}</TooltipContent>
          </Tooltip>
        );
      })}
    </div>
  );
}
