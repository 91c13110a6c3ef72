import {
  Children,
  createContext,
  Fragment,
  isValidElement,
  type KeyboardEvent,
  type ReactNode,
  useContext,
} from "react";
import { cn } from "./class-names.ts";
import { getNextEnabledIndex } from "./next-enabled-index.ts";

type RadioState = { checked: boolean; disabled: boolean };

export type RadioProps = {
  value: string;
  label?: ReactNode;
  description?: ReactNode;
  disabled?: boolean | undefined;
  /** "plain" leaves the frame to the caller. */
  variant?: "card" | "plain";
  /** Whether the ring is drawn. */
  indicator?: boolean;
  /** Stands at the end while chosen. */
  selectedAdornment?: ReactNode;
  ariaLabel?: string | undefined;
  testId?: string | undefined;
  className?: string | ((state: RadioState) => string) | undefined;
  labelClassName?: string | undefined;
  descriptionClassName?: string | undefined;
};

type GroupState = {
  value: string;
  onChange: (value: string) => void;
  disabled: boolean;
  tabStop: string | undefined;
};

const RadioGroupContext = createContext<GroupState | null>(null);

/** The options in a tree of children. One that a component creates only while it renders isn't found. */
export function collectRadioOptions(children: ReactNode): RadioProps[] {
  return Children.toArray(children).flatMap((child) => {
    if (!isValidElement<{ children?: ReactNode }>(child) || child.type === RadioGroup) return [];
    if (child.type === Radio) return [child.props as RadioProps];
    return child.type === Fragment || child.props.children ? collectRadioOptions(child.props.children) : [];
  });
}

type RadioGroupProps = {
  value: string;
  onChange: (value: string) => void;
  disabled?: boolean;
  ariaLabel?: string | undefined;
  ariaLabelledBy?: string | undefined;
  orientation?: "vertical" | "horizontal";
  className?: string | undefined;
  children?: ReactNode;
};

/** A choice whose options need a sentence each. For short ones, take SegmentedControl. */
export function RadioGroup({
  value,
  onChange,
  disabled = false,
  ariaLabel,
  ariaLabelledBy,
  orientation = "vertical",
  className,
  children,
}: RadioGroupProps) {
  const enabled = disabled ? [] : collectRadioOptions(children).filter((option) => !option.disabled);
  const tabStop = (enabled.find((option) => option.value === value) ?? enabled[0])?.value;

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    const group = event.currentTarget;
    const target = event.target as HTMLElement;
    if (target.localName !== "button" || target.closest("[role='radiogroup']") !== group) return;
    const radios = [...group.querySelectorAll<HTMLButtonElement>("[role='radio'][data-radio-value]")].filter(
      (radio) => radio.closest("[role='radiogroup']") === group,
    );
    const next = getNextEnabledIndex(
      event.key,
      radios.indexOf(target as HTMLButtonElement),
      radios.map((radio) => radio.disabled),
      orientation,
    );
    const radio = next === null ? undefined : radios[next];
    if (!radio) return;
    event.preventDefault();
    const chosen = radio.dataset["radioValue"]!;
    if (chosen !== value) onChange(chosen);
    radio.focus();
  };

  return (
    <div
      role="radiogroup"
      aria-label={ariaLabel}
      aria-labelledby={ariaLabelledBy}
      aria-orientation={orientation}
      tabIndex={-1}
      className={cn("flex gap-2", orientation === "vertical" && "flex-col", className)}
      onKeyDown={onKeyDown}
    >
      <RadioGroupContext value={{ value, onChange, disabled, tabStop }}>{children}</RadioGroupContext>
    </div>
  );
}

export function Radio({
  value,
  label,
  description,
  variant = "card",
  indicator = true,
  selectedAdornment,
  ariaLabel,
  testId,
  className,
  ...props
}: RadioProps) {
  const group = useContext(RadioGroupContext);
  if (!group) throw new Error("Radio must be used within RadioGroup");
  const checked = group.value === value;
  const disabled = group.disabled || (props.disabled ?? false);
  return (
    <button
      type="button"
      role="radio"
      aria-checked={checked}
      aria-label={ariaLabel}
      disabled={disabled}
      tabIndex={!disabled && group.tabStop === value ? 0 : -1}
      data-radio-value={value}
      data-state={checked ? "checked" : "unchecked"}
      data-testid={testId}
      className={cn(
        "flex min-w-0 cursor-pointer items-start gap-3 text-left disabled:pointer-events-none disabled:opacity-40",
        variant === "card" && "flex-1 rounded-[10px] border px-3.5 py-2.5 transition-colors",
        variant === "card" && (checked ? "border-accent bg-brand-soft" : "border-line-strong hover:bg-fill"),
        typeof className === "function" ? className({ checked, disabled }) : className,
      )}
      onClick={() => group.onChange(value)}
    >
      {indicator && (
        <span
          aria-hidden
          className={cn(
            "mt-0.5 grid size-4 shrink-0 place-items-center rounded-full",
            checked ? "bg-brand forced-color-adjust-none" : "border-[1.5px] border-rest bg-elevated",
          )}
        >
          {checked && <span className="size-1.5 rounded-full bg-on-brand" />}
        </span>
      )}
      <span className="min-w-0 flex-1">
        <span className={cn("block text-small text-primary wrap-anywhere", props.labelClassName)}>{label}</span>
        {description && (
          <span className={cn("block text-footnote text-secondary wrap-anywhere", props.descriptionClassName)}>
            {description}
          </span>
        )}
      </span>
      {checked && selectedAdornment}
    </button>
  );
}
