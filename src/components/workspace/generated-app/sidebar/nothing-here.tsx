import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

type NothingHereProps = { icon: LucideIcon; title: string; children?: ReactNode };

/** All empty parts beside an app look the same. */
export const NothingHere = ({ icon: Icon, title, children }: NothingHereProps) => (
  <div role="status" className="flex flex-1 flex-col items-center justify-center gap-3 px-8 py-10 text-center">
    <Icon aria-hidden className="size-8 text-rest" strokeWidth={1.5} />
    <p className="max-w-[38ch] text-small text-balance text-secondary">{title}</p>
    {children}
  </div>
);
