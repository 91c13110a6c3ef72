import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/** A placeholder of the real shape. It shows itself only after 200 ms, so quick loads don't flicker. */
export const Skeleton = ({ className, ...props }: ComponentProps<"div">) => (
  <div data-slot="skeleton" aria-hidden className={cn("motion-wait rounded bg-fill-hover", className)} {...props} />
);

type SkeletonTextProps = { lines?: number; className?: string | undefined; lineClassName?: string | undefined };

export const SkeletonText = ({ lines = 3, className, lineClassName }: SkeletonTextProps) => (
  <div className={cn("flex flex-col gap-2.5", className)}>
    {Array.from({ length: lines }, (_, line) => (
      <Skeleton key={line} className={cn("h-3.5", lineClassName, lines > 1 && line === lines - 1 && "w-3/5")} />
    ))}
  </div>
);
