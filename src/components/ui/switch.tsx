import { LoaderCircle } from "lucide-react";
import { cn } from "./class-names.ts";
import { PlainButton } from "./plain-button.tsx";

type SwitchProps = {
  role?: "switch" | "checkbox" | "menuitemcheckbox";
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  ariaLabel?: string | undefined;
  ariaDescribedBy?: string | undefined;
  className?: string | undefined;
  thumbClassName?: string | undefined;
  disabled?: boolean | undefined;
  /** Can't be changed now, but its value stays readable. */
  locked?: boolean | undefined;
  /** The change is under way. The focus stays, also if it is disabled meanwhile. */
  loading?: boolean | undefined;
  testId?: string | undefined;
};

/** Turns one thing on or off at once. */
export function Switch({
  role = "switch",
  checked,
  onCheckedChange,
  ariaLabel,
  ariaDescribedBy,
  className,
  thumbClassName,
  disabled = false,
  locked = false,
  loading = false,
  testId,
}: SwitchProps) {
  const still = disabled || locked || loading;
  return (
    <PlainButton
      role={role}
      aria-checked={checked}
      aria-label={ariaLabel}
      aria-describedby={ariaDescribedBy}
      aria-busy={loading || undefined}
      aria-disabled={still || undefined}
      disabled={disabled && !loading}
      data-loading={loading || undefined}
      data-testid={testId}
      className={cn(
        "relative block h-5 w-9 shrink-0 rounded-full transition-colors",
        checked ? "bg-done" : "bg-switch",
        still ? "cursor-not-allowed" : "cursor-pointer",
        disabled && !loading && "opacity-50",
        className,
      )}
      onClick={() => !still && onCheckedChange(!checked)}
    >
      <span
        className={cn(
          "absolute top-0.5 left-0.5 grid size-4 place-items-center rounded-full bg-on-brand shadow-[0_1px_2px_rgb(0_0_0/0.22)] transition-[translate,opacity]",
          checked ? "translate-x-4" : "opacity-82",
          thumbClassName,
        )}
      >
        {loading && <LoaderCircle aria-hidden className="size-3 text-rest motion-turn" strokeWidth={2.5} />}
      </span>
    </PlainButton>
  );
}
