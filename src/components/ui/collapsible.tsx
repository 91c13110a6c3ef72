import * as Primitive from "radix-ui/collapsible";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/** Something that unfolds below its own heading. */
export const Collapsible = Primitive.Root;
export const CollapsibleTrigger = Primitive.Trigger;

export const CollapsibleContent = ({ className, ...props }: ComponentProps<typeof Primitive.Content>) => (
  <Primitive.Content className={cn("motion-fold overflow-hidden", className)} {...props} />
);
