import type { ReactNode } from "react";

/** A heading between the rows of a menu. */
export const MenuGroupLabel = ({ children }: { children: ReactNode }) => (
  <div className="px-2.5 pt-2 pb-1 text-caption text-tertiary">{children}</div>
);
