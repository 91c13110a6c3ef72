import * as Slot from "radix-ui/slot";
import { type KeyboardEvent, type MouseEvent, type ReactElement, useRef, useState } from "react";
import type { MenuItem } from "./menu/items.ts";
import { Menu } from "./menu/menu.tsx";
import { pressRowKey, RowKeysContext, withRowKeys } from "./menu/row-keys.ts";
import { takeFocus } from "./overlay/focus.ts";

export type { MenuItem } from "./menu/items.ts";

type ContextMenuProps = {
  items: readonly MenuItem[];
  /** The element is a list that has one menu for all its entries, and its keys are its own. */
  isList?: boolean;
  children: ReactElement;
};

/** The menu of the right mouse button around one element, whose lines for renaming and deleting also have their keys. */
export function ContextMenu({ items, isList = false, children }: ContextMenuProps) {
  const [place, setPlace] = useState<DOMRect>();
  const [open, setOpen] = useState(false);
  const before = useRef<Element>(null);
  const close = () => {
    takeFocus(before.current);
    setOpen(false);
  };
  return (
    <RowKeysContext value={!isList}>
      <Slot.Root
        {...(!isList && { onKeyDown: (event: KeyboardEvent) => pressRowKey(event, items) })}
        onContextMenu={(event: MouseEvent) => {
          if (event.defaultPrevented || !items.length) return;
          event.preventDefault();
          before.current = document.activeElement;
          setPlace(new DOMRect(event.clientX, event.clientY, 0, 0));
          setOpen(true);
        }}
      >
        {children}
      </Slot.Root>
      <Menu
        open={open}
        items={isList ? items : withRowKeys(items)}
        anchor={() => place ?? null}
        placement="bottomLeft"
        sideOffset={2}
        onDismiss={close}
        onSelect={(item) => {
          close();
          item.onClick?.();
        }}
      />
    </RowKeysContext>
  );
}
