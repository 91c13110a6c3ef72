import { laterModule } from "#src/hooks/later-module.ts";
import { LucideProvider } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { DeviceOnlineContext } from "./agent-avatar.tsx";
import { ConfirmProvider } from "./confirm/confirm.tsx";
import { tellCutTexts } from "./cut-texts.ts";
import { AppToaster } from "./notify.tsx";
import { followFocus } from "./overlay/focus.ts";
import { keepFocus } from "./overlay/keep-focus.ts";

/** Nobody rests on a button before the first screen stands, and everything works without the names of buttons. */
const useTooltips = laterModule(
  () => import("./global-icon-tooltip.tsx"),
  (error) => console.warn("[kit] the names of buttons can't be shown", error),
);
function Tooltips() {
  const Layer = useTooltips()?.GlobalIconTooltipLayer;
  return Layer && <Layer />;
}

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
        <Tooltips />
        <AppToaster />
      </DeviceOnlineContext>
    </LucideProvider>
  );
}
