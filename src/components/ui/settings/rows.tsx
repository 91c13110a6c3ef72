import { ChevronRight } from "lucide-react";
import type { AriaRole, ReactNode } from "react";
import { Button, type ButtonProps } from "../button.tsx";
import { cn } from "../class-names.ts";
import { PlainButton } from "../plain-button.tsx";

/** A group of settings: a small title and a card whose rows start on the page's own left edge. */
export const InfoPanel = ({
  title,
  className,
  children,
}: {
  title?: ReactNode;
  className?: string | undefined;
  children?: ReactNode;
}) => (
  <section className={className}>
    {title && <h3 className="mb-2 text-footnote font-medium text-tertiary">{title}</h3>}
    <div className="-mx-4 rounded-card border border-line-strong px-[15px]">{children}</div>
  </section>
);

const divided = "border-b border-line last:border-b-0";

type InfoRowProps = {
  label: ReactNode;
  value?: ReactNode;
  last?: boolean;
  labelClassName?: string | undefined;
  valueClassName?: string | undefined;
};

export const InfoRow = ({ label, value, last = false, labelClassName, valueClassName }: InfoRowProps) => (
  <div className={cn("flex min-h-12 items-center gap-6 py-2.5 text-small", !last && divided)}>
    <span className={cn("max-w-3/5 shrink-0 wrap-anywhere text-secondary", labelClassName)}>{label}</span>
    <span className={cn("ml-auto min-w-0 text-right wrap-anywhere", valueClassName)}>{value}</span>
  </div>
);

type NavigationRowProps = {
  label: ReactNode;
  description?: ReactNode;
  /** What is set there now. */
  value?: ReactNode;
  icon?: ReactNode;
  disabled?: boolean | undefined;
  compact?: boolean;
  /** The user is about to press it: what its page begins with can be fetched. */
  onIntent?: () => void;
  onClick: () => void;
};

/** Leads to a page of its own. */
export const SettingsNavigationRow = ({
  compact = false,
  disabled,
  onIntent,
  onClick,
  ...props
}: NavigationRowProps) => (
  <div className={divided}>
    <PlainButton
      disabled={disabled}
      className={cn(
        "-mx-2 my-0.5 flex w-[calc(100%+16px)] cursor-pointer items-center gap-3 rounded-control px-2 py-1.5 text-left text-small -outline-offset-3 transition-colors hover:bg-fill focus-visible:bg-fill disabled:pointer-events-none disabled:opacity-50",
        compact ? "min-h-[35px] gap-2" : "min-h-12",
      )}
      onPointerEnter={onIntent}
      onFocus={onIntent}
      onClick={onClick}
    >
      {props.icon && <span className="shrink-0 text-rest">{props.icon}</span>}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{props.label}</span>
        {props.description && <span className="block truncate text-footnote text-tertiary">{props.description}</span>}
      </span>
      {props.value && <span className="max-w-1/2 min-w-0 truncate text-secondary">{props.value}</span>}
      <ChevronRight aria-hidden className="shrink-0 text-rest" />
    </PlainButton>
  </div>
);

type GhostButtonProps = Omit<ButtonProps, "variant" | "size"> & { icon?: ReactNode; ariaLabel?: string | undefined };

/** The button at the end of a settings row. */
export const GhostButton = ({ children, icon, className, ariaLabel, ...props }: GhostButtonProps) => (
  <Button
    variant="outline"
    size="sm"
    aria-label={ariaLabel}
    className={cn(
      "h-[30px] min-w-15 disabled:pointer-events-auto disabled:cursor-not-allowed disabled:hover:bg-elevated",
      className,
    )}
    {...props}
  >
    {icon}
    {children}
  </Button>
);

const tones = { success: "text-success", error: "text-error", muted: "text-tertiary" };

type ProfileSettingRowProps = {
  label: ReactNode;
  icon?: ReactNode;
  /** Stands under all the rest. */
  below?: ReactNode;
  description?: ReactNode;
  status?: ReactNode;
  statusTone?: keyof typeof tones;
  /** Lets other controls point to the status line. */
  statusId?: string | undefined;
  statusRole?: AriaRole | undefined;
  value?: ReactNode;
  valueTone?: "success" | "muted" | undefined;
  monospace?: boolean;
  control?: ReactNode;
  actionLabel?: string | undefined;
  actionAriaLabel?: string | undefined;
  onAction?: (() => void) | undefined;
  disabled?: boolean | undefined;
  compact?: boolean;
};

/** One setting: what it is at the left, its value, control or action at the right. */
export function ProfileSettingRow({ statusTone = "muted", compact = false, ...props }: ProfileSettingRowProps) {
  const hasAction = props.actionLabel && props.onAction;
  return (
    <div
      className={cn(
        "flex flex-wrap items-center gap-x-6 gap-y-2 py-2.5",
        compact ? "min-h-10 py-1.5" : "min-h-[54px]",
        divided,
      )}
    >
      {props.icon}
      {/* What doesn't fit beside the longest word of the label goes below it. A status that comes and goes has room. */}
      <div
        className={cn(
          "min-w-0 flex-[1_1_min-content] wrap-break-word max-md:min-w-[min(10rem,100%)]",
          props.status && !compact && "-my-1",
        )}
      >
        <div className="text-small">{props.label}</div>
        {props.description && <div className="text-footnote text-tertiary">{props.description}</div>}
        {props.status && (
          <div id={props.statusId} role={props.statusRole} className={cn("text-footnote", tones[statusTone])}>
            {props.status}
          </div>
        )}
      </div>
      {(props.control || props.value || hasAction) && (
        <div className={cn("ml-auto flex min-w-0 items-center gap-3", props.control ? "max-w-full" : "max-w-3/5")}>
          {props.value && (
            <span
              className={cn(
                "min-w-0 text-small wrap-anywhere",
                props.valueTone === "success" ? "text-success" : "text-secondary",
                props.monospace && "font-mono text-footnote",
              )}
            >
              {props.value}
            </span>
          )}
          {props.control}
          {hasAction && (
            <GhostButton disabled={props.disabled} ariaLabel={props.actionAriaLabel} onClick={props.onAction}>
              {props.actionLabel}
            </GhostButton>
          )}
        </div>
      )}
      {props.below && <div className="basis-full empty:hidden">{props.below}</div>}
    </div>
  );
}
