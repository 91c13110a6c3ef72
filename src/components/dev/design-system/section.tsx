import { createContext, type ReactNode, useContext } from "react";
import { cn } from "#src/components/ui/class-names.ts";

const Wanted = createContext("");

/** Leaves only the rows whose name or keywords have what is looked for. */
export const Filter = ({ value, children }: { value: string; children: ReactNode }) => (
  <Wanted value={value.trim().toLocaleLowerCase()}>{children}</Wanted>
);

type SectionProps = { name: string; keywords?: string; children: ReactNode };

/** One row of specimens under a name. */
export function Section({ name, keywords = "", children }: SectionProps) {
  const wanted = useContext(Wanted);
  if (!`${name} ${keywords}`.toLocaleLowerCase().includes(wanted)) return null;
  return (
    <section
      data-specimen={name}
      className="grid grid-cols-[96px_minmax(0,1fr)] gap-4 border-t border-line py-5 first-of-type:border-t-0"
    >
      <h2 className="pt-2 text-caption font-medium text-tertiary">{name}</h2>
      <div className="grid gap-4">{children}</div>
    </section>
  );
}

export const Line = ({ className, children }: { className?: string; children: ReactNode }) => (
  <div className={cn("flex flex-wrap items-center gap-2", className)}>{children}</div>
);
