import { ChevronRight, type LucideIcon } from "lucide-react";
import type { ComponentProps, KeyboardEvent, ReactNode, Ref } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { getNextEnabledIndex } from "#src/components/ui/next-enabled-index.ts";

/** Arrow keys, Home and End go through the entries of a menu. */
export function moveInMenu(event: KeyboardEvent<HTMLElement>): void {
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>(":scope > [role^=menuitem]")];
  const disabled = entries.map((entry) => entry.getAttribute("aria-disabled") === "true");
  const next = getNextEnabledIndex(event.key, entries.indexOf(event.target as HTMLElement), disabled, "vertical");
  if (next === null) return;
  event.preventDefault();
  entries[next]?.focus();
}

type CapabilityMenuButtonProps = {
  section: string;
  active: boolean;
  icon: LucideIcon;
  label: string;
  onActivate: () => void;
  onHover: () => void;
};

export const CapabilityMenuButton = ({
  section,
  active,
  icon: Icon,
  label,
  onActivate,
  onHover,
}: CapabilityMenuButtonProps) => (
  <button
    type="button"
    role="menuitem"
    aria-haspopup="menu"
    aria-expanded={active}
    data-capability-section={section}
    className="flex h-9 w-full cursor-pointer items-center gap-3 rounded-control px-2.5 text-left text-small hover:bg-fill aria-expanded:bg-fill"
    onClick={onActivate}
    onPointerEnter={onHover}
  >
    <Icon className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
    <span className="min-w-0 flex-1 truncate">{label}</span>
    <ChevronRight className="size-3.5 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
  </button>
);

type CapabilityPanelProps = {
  panelRef: Ref<HTMLElement>;
  title: string;
  header?: ReactNode;
  className?: string;
  onMouseEnter?: () => void;
  onKeyDown?: (event: KeyboardEvent) => void;
  footer?: ReactNode;
  children: ReactNode;
};

/** What a section holds, beside the menu. It shows as soon as it has found its place. */
export const CapabilityPanel = ({
  panelRef,
  title,
  header,
  className,
  footer,
  children,
  ...events
}: CapabilityPanelProps) => (
  <section
    ref={panelRef}
    aria-label={title}
    className={cn(
      "invisible absolute top-0 left-58 flex max-h-[min(420px,100vh-32px)] w-[min(326px,100vw-32px)] flex-col rounded-card bg-elevated p-1.5 shadow-float",
      className,
    )}
    {...events}
  >
    {header ?? <h3 className="px-2.5 pt-1.5 pb-1 text-footnote font-medium text-secondary">{title}</h3>}
    <div
      role="menu"
      tabIndex={-1}
      aria-label={title}
      data-capability-panel-list=""
      className="-m-1 min-h-0 flex-1 overflow-y-auto p-1 outline-none"
      onKeyDown={moveInMenu}
    >
      {children}
    </div>
    {footer}
  </section>
);

type CapabilityRowProps = Pick<ComponentProps<"button">, "onClick"> & {
  name: string;
  note?: string | undefined;
  checked: boolean;
  disabled?: boolean;
  children: ReactNode;
};

export const CapabilityRow = ({ name, note, checked, disabled = false, onClick, children }: CapabilityRowProps) => (
  <button
    type="button"
    role="menuitemcheckbox"
    aria-checked={checked}
    aria-disabled={disabled || undefined}
    className="flex min-h-9 w-full cursor-pointer items-center gap-3 rounded-control px-2.5 py-1.5 text-left hover:bg-fill aria-disabled:cursor-default aria-disabled:hover:bg-transparent"
    onClick={disabled ? undefined : onClick}
  >
    <span className="min-w-0 flex-1">
      <span className={cn("block truncate text-small", disabled && "text-secondary")}>{name}</span>
      {note && <span className="block truncate text-caption text-tertiary">{note}</span>}
    </span>
    {children}
  </button>
);
