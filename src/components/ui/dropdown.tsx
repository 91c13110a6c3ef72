import * as Slot from "radix-ui/slot";
import { type KeyboardEvent, type MouseEvent, type ReactElement, use, useId, useRef, useState } from "react";
import { cn } from "./class-names.ts";
import type { MenuItem } from "./menu/items.ts";
import { Menu } from "./menu/menu.tsx";
import type { Placement } from "./menu/place.ts";
import { RowKeysContext, withRowKeys } from "./menu/row-keys.ts";
import { focusFirstInside } from "./overlay/focus.ts";

export type { MenuItem } from "./menu/items.ts";

type DropdownProps = {
  items: readonly MenuItem[];
  onSelect: (key: string) => void;
  onOpenChange?: ((open: boolean) => void) | undefined;
  placement?: Placement;
  /** Distance from the trigger. */
  sideOffset?: number;
  /** Opens on the other side when there is more room. */
  autoFlip?: boolean;
  matchTriggerWidth?: boolean;
  animatePresence?: boolean;
  /** Whether the rows are actions; by default they are choices as soon as one of them can be selected. */
  menuSemantics?: boolean | undefined;
  /** Of the box around the trigger. */
  className?: string | undefined;
  /** `[--most:24rem]` keeps a long list low; it never becomes higher than the window. */
  menuClassName?: string | undefined;
  /** The trigger. */
  children: ReactElement;
};

/** A list of actions or choices that hangs off a button. */
export function Dropdown({
  items,
  onSelect,
  onOpenChange,
  placement = "bottomLeft",
  sideOffset = 6,
  autoFlip = true,
  matchTriggerWidth = false,
  animatePresence = true,
  menuSemantics = items.every((item) => item.type === "divider" || item.selected === undefined),
  className,
  menuClassName,
  children,
}: DropdownProps) {
  const trigger = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState<"by pointer" | "by key" | false>(false);
  const id = useId();
  const hasRowKeys = use(RowKeysContext);
  const change = (next: typeof open) => {
    setOpen(next);
    onOpenChange?.(next !== false);
  };
  const close = () => {
    if (trigger.current) focusFirstInside(trigger.current);
    change(false);
  };
  return (
    <span ref={trigger} id={`${id}-trigger`} className={cn("inline-flex min-w-0", className)}>
      <Slot.Root
        aria-haspopup={menuSemantics ? "menu" : "listbox"}
        aria-expanded={open !== false}
        aria-controls={open ? id : undefined}
        onClick={(event: MouseEvent) => (open ? close() : change(event.detail === 0 ? "by key" : "by pointer"))}
        onKeyDown={(event: KeyboardEvent) => {
          if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
          event.preventDefault();
          change("by key");
        }}
      >
        {children}
      </Slot.Root>
      <Menu
        id={id}
        labelledBy={`${id}-trigger`}
        open={open !== false}
        focusFirst={open === "by key"}
        items={hasRowKeys ? withRowKeys(items) : items}
        role={menuSemantics ? "menu" : "listbox"}
        anchor={() => trigger.current}
        placement={placement}
        sideOffset={sideOffset}
        autoFlip={autoFlip}
        matchTriggerWidth={matchTriggerWidth}
        animate={animatePresence}
        className={cn(matchTriggerWidth && "max-w-none min-w-0", menuClassName)}
        onDismiss={close}
        onSelect={(item) => {
          if (!item.keepsOpen?.()) close();
          item.onClick?.();
          onSelect(item.key);
        }}
      />
    </span>
  );
}
