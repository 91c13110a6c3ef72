import type { ReactNode } from "react";

export type MenuDivider = { type: "divider"; key: string; label?: ReactNode };

export type MenuAction = {
  key: string;
  label: ReactNode;
  type?: undefined;
  icon?: ReactNode;
  /** The heading under which the item is listed. */
  group?: string | undefined;
  /** Marks the current choice. */
  selected?: boolean | undefined;
  disabled?: boolean | undefined;
  /** Deletes or ends something. */
  danger?: boolean | undefined;
  /** Stands at the end of the row: a shortcut, a check mark. */
  extra?: ReactNode;
  onClick?: (() => void) | undefined;
  /** Whether the menu stays when it is pressed now. */
  keepsOpen?: (() => boolean) | undefined;
  /** Opens as a menu beside this one. */
  children?: readonly MenuItem[] | undefined;
};

export type MenuItem = MenuAction | MenuDivider;
