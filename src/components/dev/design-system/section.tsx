import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";

/** One row of specimens under a name. */
export const Section = ({ name, children }: { name: string; children: ReactNode }) => (
  <section className="grid grid-cols-[96px_minmax(0,1fr)] gap-4 border-t border-line py-5 first:border-t-0">
    <h2 className="pt-2 text-caption font-medium text-tertiary">{name}</h2>
    <div className="grid gap-4">{children}</div>
  </section>
);

export const Line = ({ className, children }: { className?: string; children: ReactNode }) => (
  <div className={cn("flex flex-wrap items-center gap-2", className)}>{children}</div>
);
