import { LucideProvider } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { DeviceOnlineContext } from "./agent-avatar.tsx";
import { ConfirmProvider } from "./confirm/confirm.tsx";
import { tellCutTexts } from "./cut-texts.ts";
import { GlobalIconTooltipLayer } from "./global-icon-tooltip.tsx";
import { AppToaster } from "./notify.tsx";
import { followFocus } from "./overlay/focus.ts";
import { keepFocus } from "./overlay/keep-focus.ts";

type KitProviderProps = {
  /** Whether the device is connected, for the dots beside the agents. */
  deviceOnline?: boolean | undefined;
  children: ReactNode;
};

/** What every window mounts once around its pages. */
export function KitProvider({ deviceOnline, children }: KitProviderProps) {
  useEffect(followFocus, []);
  useEffect(keepFocus, []);
  useEffect(tellCutTexts, []);
  return (
    <LucideProvider size={16} strokeWidth={1.75}>
      <DeviceOnlineContext value={deviceOnline}>
        <ConfirmProvider>{children}</ConfirmProvider>
        <GlobalIconTooltipLayer />
        <AppToaster />
      </DeviceOnlineContext>
    </LucideProvider>
  );
}
