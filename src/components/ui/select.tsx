import { ChevronsUpDown } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "./class-names.ts";
import { Dropdown } from "./dropdown.tsx";
import { PlainButton } from "./plain-button.tsx";

type SelectProps<Value extends string> = {
  value: Value;
  options: readonly { value: Value; label: ReactNode; disabled?: boolean }[];
  onChange: (value: Value) => void;
  /** Says what is chosen; the value follows it. */
  ariaLabel: string;
  disabled?: boolean;
  className?: string | undefined;
};

/** One value out of a list that is too long to lay out. */
export function Select<Value extends string>({
  value,
  options,
  onChange,
  ariaLabel,
  disabled = false,
  className,
}: SelectProps<Value>) {
  return (
    <Dropdown
      matchTriggerWidth
      menuSemantics={false}
      className={cn("w-full", className)}
      items={options.map((option) => ({ ...option, key: option.value, selected: option.value === value }))}
      onSelect={(key) => onChange(key as Value)}
    >
      <PlainButton
        disabled={disabled}
        className="flex h-8 w-full min-w-0 cursor-pointer items-center gap-2 rounded-control border border-line-strong bg-elevated pr-2 pl-3 text-left text-footnote font-medium shadow-control transition-colors hover:bg-fill disabled:cursor-not-allowed disabled:opacity-50"
      >
        <span className="sr-only">{ariaLabel}:</span>
        <span className="min-w-0 flex-1 truncate">{options.find((option) => option.value === value)?.label}</span>
        <ChevronsUpDown aria-hidden className="size-3.5 shrink-0 text-rest" />
      </PlainButton>
    </Dropdown>
  );
}
