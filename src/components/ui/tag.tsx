import { X } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { cn } from "./class-names.ts";

const colors = {
  subtle: {
    // A shade of what lies below, so that it is also seen on a row under the pointer.
    default: "bg-line text-secondary",
    success: "bg-success-soft text-success",
    warning: "bg-warning-soft text-warning",
    error: "bg-error-soft text-error",
    info: "bg-info-soft text-info",
  },
  outline: {
    default: "text-secondary ring-1 ring-line-strong ring-inset",
    success: "text-success ring-1 ring-current/40 ring-inset",
    warning: "text-warning ring-1 ring-current/40 ring-inset",
    error: "text-error ring-1 ring-current/40 ring-inset",
    info: "text-info ring-1 ring-current/40 ring-inset",
  },
};

const sizes = { sm: "h-[22px] gap-1.5 px-2.5 text-caption", md: "h-7 gap-1.5 px-3 text-footnote" };

type TagProps = {
  children?: ReactNode;
  color?: keyof typeof colors.subtle;
  variant?: keyof typeof colors;
  size?: keyof typeof sizes;
  icon?: ReactNode;
  /** Adds a remove button. */
  closable?: boolean;
  onClose?: (() => void) | undefined;
  /** Makes the whole tag a button. */
  onClick?: (() => void) | undefined;
  className?: string | undefined;
};

/** A state or a property, in a few words and, where it is a state, with an icon. */
export function Tag({
  children,
  color = "default",
  variant = "subtle",
  size = "sm",
  icon,
  closable = false,
  onClose,
  onClick,
  className,
}: TagProps) {
  const { t } = useTranslation();
  const words = (
    <>
      {icon && <span className="shrink-0 [&_svg]:size-3">{icon}</span>}
      <span className="truncate">{children}</span>
    </>
  );
  return (
    <span
      className={cn(
        "inline-flex max-w-full items-center self-start rounded-full font-medium whitespace-nowrap",
        colors[variant][color],
        sizes[size],
        onClick && "transition-opacity hover:opacity-80",
        className,
      )}
    >
      {onClick ? (
        <button
          type="button"
          className="flex h-full min-w-0 cursor-pointer items-center gap-[inherit] rounded-full"
          onClick={onClick}
        >
          {words}
        </button>
      ) : (
        words
      )}
      {closable && (
        <button
          type="button"
          aria-label={t("remove")}
          className="-mr-1 grid shrink-0 cursor-pointer place-items-center rounded-full p-0.5 hover:bg-fill-active"
          onClick={(event) => {
            event.stopPropagation();
            onClose?.();
          }}
        >
          <X aria-hidden className={size === "sm" ? "size-2.5" : "size-3"} strokeWidth={2.5} />
        </button>
      )}
    </span>
  );
}
