import type { ComponentProps } from "react";

/** A sentence between two parts of a conversation. */
export const DividerLine = (props: ComponentProps<"p">) => (
  <p
    className="flex items-center gap-3 py-3 text-center text-caption text-tertiary before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line"
    {...props}
  />
);
