import { Check } from "lucide-react";
import * as Primitive from "radix-ui/checkbox";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/** One thing on or off that takes effect with the form around it. For an immediate effect, take Switch. */
export const Checkbox = ({ className, ...props }: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root
    className={cn(
      "grid size-4 shrink-0 cursor-pointer place-items-center rounded border-[1.5px] border-rest bg-elevated shadow-control transition-colors disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:border-brand data-[state=checked]:bg-brand data-[state=checked]:text-on-brand",
      className,
    )}
    {...props}
  >
    <Primitive.Indicator>
      <Check className="size-3" strokeWidth={3} aria-hidden />
    </Primitive.Indicator>
  </Primitive.Root>
);
