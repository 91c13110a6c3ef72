import * as Slot from "radix-ui/slot";
import { type MouseEvent, type ReactElement, useRef, useState } from "react";
import type { MenuItem } from "./menu/items.ts";
import { Menu } from "./menu/menu.tsx";
import { takeFocus } from "./overlay/focus.ts";

export type { MenuItem } from "./menu/items.ts";

/** The menu of the right mouse button around one element. */
export function ContextMenu({ items, children }: { items: readonly MenuItem[]; children: ReactElement }) {
  const [place, setPlace] = useState<DOMRect>();
  const [open, setOpen] = useState(false);
  const before = useRef<Element>(null);
  const close = () => {
    takeFocus(before.current);
    setOpen(false);
  };
  return (
    <>
      <Slot.Root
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
        items={items}
        anchor={() => place ?? null}
        placement="bottomLeft"
        sideOffset={2}
        onDismiss={close}
        onSelect={(item) => {
          close();
          item.onClick?.();
        }}
      />
    </>
  );
}
