import type { ReactNode } from "react";

/** One of two columns in a card, with its title in it. */
export const Half = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="border-line px-[15px] max-md:border-b max-md:last:border-b-0 md:border-r md:last:border-r-0">
    <h3 className="border-b border-line py-3 text-small font-semibold">{title}</h3>
    {children}
  </section>
);
