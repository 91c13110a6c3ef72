import { type ComponentProps, type KeyboardEvent, type ReactNode, useState } from "react";
import { cn } from "./class-names.ts";
import { getNextEnabledIndex } from "./next-enabled-index.ts";

export type TabItem = {
  id: string;
  label: ReactNode;
  disabled?: boolean | undefined;
  buttonProps?: ComponentProps<"button"> | undefined;
};

type TabsProps = {
  items: readonly TabItem[];
  value: string;
  onChange: (id: string) => void;
  ariaLabel: string;
  className?: string | undefined;
};

/** Holds the chosen tab: `<Tabs {...useTabs("files")} … />`. */
export function useTabs(initialId: string) {
  const [value, onChange] = useState(initialId);
  return { value, onChange };
}

/** Moves the choice along a row of buttons with the arrow keys, Home and End. Other keys are left alone. */
export function chooseByKey(event: KeyboardEvent<HTMLElement>, current: number, choose: (index: number) => void): void {
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  const buttons = [...event.currentTarget.querySelectorAll<HTMLButtonElement>("[data-choice]")];
  const next = getNextEnabledIndex(
    event.key,
    current,
    buttons.map((button) => button.disabled),
  );
  if (next === null) return;
  event.preventDefault();
  if (next === current) return;
  choose(next);
  buttons[next]?.focus();
}

/** Views of one thing, side by side. For a choice that changes a value, take SegmentedControl. */
export function Tabs({ items, value, onChange, ariaLabel, className }: TabsProps) {
  const current = items.findIndex((item) => item.id === value);
  return (
    <div
      role="tablist"
      aria-label={ariaLabel}
      tabIndex={-1}
      className={cn("flex gap-6 overflow-x-auto border-b border-line", className)}
      onKeyDown={(event) => chooseByKey(event, current, (index) => onChange(items[index]!.id))}
    >
      {items.map(({ id, label, disabled, buttonProps }, index) => (
        <button
          key={id}
          type="button"
          role="tab"
          data-choice
          aria-selected={id === value}
          tabIndex={index === Math.max(current, 0) ? 0 : -1}
          disabled={disabled}
          {...buttonProps}
          className={cn(
            "relative h-10 shrink-0 cursor-pointer rounded-chip text-small font-medium whitespace-nowrap text-tertiary -outline-offset-3 transition-colors select-none hover:text-primary aria-selected:text-primary disabled:pointer-events-none disabled:opacity-50",
            buttonProps?.className,
          )}
          onClick={(event) => {
            buttonProps?.onClick?.(event);
            if (id !== value) onChange(id);
          }}
        >
          {label}
          {id === value && <TabIndicator className="bottom-1" />}
        </button>
      ))}
    </div>
  );
}

/** The short bar under the chosen tab. */
export const TabIndicator = ({ className, ...props }: ComponentProps<"span">) => (
  <span
    aria-hidden
    className={cn("motion-fade absolute left-1/2 h-[3px] w-2.5 -translate-x-1/2 rounded-[1px] bg-current", className)}
    {...props}
  />
);
