import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

const variants = {
  default: "bg-brand text-on-brand",
  // A shade of what lies below, so that it is also seen on a row under the pointer.
  secondary: "bg-line text-secondary",
  outline: "text-secondary ring-1 ring-line-strong ring-inset",
  destructive: "bg-danger text-on-brand",
};

/** A word or a number about the thing beside it. */
export const Badge = ({
  variant = "default",
  className,
  ...props
}: ComponentProps<"span"> & { variant?: keyof typeof variants }) => (
  <span
    className={cn(
      "inline-flex max-w-full shrink-0 items-center rounded-full px-2 py-0.5 text-caption font-medium whitespace-nowrap tabular-nums",
      variants[variant],
      className,
    )}
    {...props}
  />
);
