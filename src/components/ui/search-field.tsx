import { Search, X } from "lucide-react";
import { type ReactNode, type Ref, useRef } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { cn } from "./class-names.ts";
import { IconTooltipButton } from "./icon-tooltip.tsx";
import { fieldBox } from "./input.tsx";

type SearchFieldProps = {
  value: string;
  onValueChange: (text: string) => void;
  placeholder?: string | undefined;
  clearLabel?: string | undefined;
  ariaLabel?: string | undefined;
  inputRef?: Ref<HTMLInputElement> | undefined;
  autoFocus?: boolean | undefined;
  tabIndex?: number | undefined;
  showClear?: boolean | undefined;
  onClose?: (() => void) | undefined;
  closeLabel?: string | undefined;
  icon?: ReactNode;
  clearIcon?: ReactNode;
  className?: string | undefined;
  inputClassName?: string | undefined;
  iconClassName?: string | undefined;
  clearClassName?: string | undefined;
  closeClassName?: string | undefined;
};

const end =
  "grid size-6 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill hover:text-primary";

/** Whole pages that are pasted by mistake are refused by the device, and hold up every key. */
const LONGEST_SEARCH = 500;

/** A search line. It handles no keys: Escape and Enter belong to the page. */
export function SearchField({
  value,
  onValueChange,
  placeholder,
  clearLabel,
  ariaLabel,
  inputRef,
  autoFocus,
  tabIndex,
  showClear = value !== "",
  onClose,
  closeLabel,
  icon = <Search aria-hidden />,
  clearIcon = <X aria-hidden className="size-3.5" />,
  ...classes
}: SearchFieldProps) {
  const { t } = useTranslation();
  const box = useRef<HTMLDivElement>(null);
  const clear = () => {
    onValueChange("");
    box.current?.querySelector("input")?.focus();
  };
  return (
    <div ref={box} className={cn(fieldBox, "h-8 px-[9px]", classes.className)}>
      <span className={cn("shrink-0 text-rest", classes.iconClassName)}>{icon}</span>
      <input
        ref={inputRef}
        type="text"
        value={value}
        placeholder={placeholder}
        maxLength={LONGEST_SEARCH}
        aria-label={ariaLabel ?? placeholder}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- only where a press has just opened the search
        autoFocus={autoFocus}
        tabIndex={tabIndex}
        className={cn("min-w-0 flex-1 bg-transparent text-ellipsis outline-none", classes.inputClassName)}
        onChange={(event) => onValueChange(event.target.value)}
      />
      {showClear &&
        (clearLabel ? (
          <IconTooltipButton label={clearLabel} className={cn(end, classes.clearClassName)} onClick={clear}>
            {clearIcon}
          </IconTooltipButton>
        ) : (
          <button
            type="button"
            aria-label={t("clear")}
            data-tooltip-disabled="true"
            className={cn(end, classes.clearClassName)}
            onClick={clear}
          >
            {clearIcon}
          </button>
        ))}
      {onClose && closeLabel && (
        <IconTooltipButton label={closeLabel} className={cn(end, classes.closeClassName)} onClick={onClose}>
          <X aria-hidden />
        </IconTooltipButton>
      )}
    </div>
  );
}
