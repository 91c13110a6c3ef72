import { LucideProvider } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { GlobalIconTooltipLayer } from "./global-icon-tooltip.tsx";
import { AppToaster } from "./notify.tsx";
import { followFocus } from "./overlay/focus.ts";

/** What every window mounts once around its pages: icon defaults, icon tooltips and notices. */
export function KitProvider({ children }: { children: ReactNode }) {
  useEffect(followFocus, []);
  return (
    <LucideProvider size={16} strokeWidth={1.75}>
      {children}
      <GlobalIconTooltipLayer />
      <AppToaster />
    </LucideProvider>
  );
}
