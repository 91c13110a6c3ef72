import { type ReactNode, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { desktop } from "#src/utils/desktop.ts";
import type { SettingsSection } from "#src/utils/settings/sections.ts";
import { useSettingsSearch } from "./use-settings-nav.ts";

const SettingsModal = laterComponent(async () => (await import("./settings-modal.tsx")).SettingsModal);

/** Other windows than the main one show some sections in their own way, or leave them to the main window. */
function isShownHere(section: SettingsSection): boolean {
  const host = desktop();
  if (host?.window?.role === "detached-chat") return !["connect-device", "im", "connectors"].includes(section);
  return host !== undefined || section !== "connect-device";
}

/** The workspace with the settings over it, wherever in it the user is. What lies behind them lives on untouched. */
export function SettingsHost({ children }: { children: ReactNode }) {
  const { settings } = useSettingsSearch();
  const open = settings !== undefined && isShownHere(settings);
  const [wasOpen, setWasOpen] = useState(open);
  if (open && !wasOpen) setWasOpen(true);
  const [covered, setCovered] = useState(false);
  return (
    <div className="relative h-full">
      <div className={cn("h-full", covered && "invisible")} inert={covered}>
        {children}
      </div>
      {wasOpen && <SettingsModal open={open} page={desktop()?.window?.role === "main"} onCover={setCovered} />}
    </div>
  );
}
