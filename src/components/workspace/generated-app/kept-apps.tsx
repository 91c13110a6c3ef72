import { useLocation } from "@tanstack/react-router";
import { useEffect } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useKeptApps } from "#src/stores/device-apps/index.ts";
import { shownAppOf } from "../layout/rail/rail-pinned-apps.tsx";
import { GeneratedAppRunner } from "./app-runner.tsx";
import { AppFrameActiveContext } from "./frame-active.ts";

/**
 * Apps that were opened stay loaded while the user works elsewhere, each in a layer of its own. One out of sight keeps
 * its size and its place in the page: else its page would be laid out anew, or loaded again.
 */
export function KeptAliveAppHost() {
  const apps = useKeptApps((state) => state.apps);
  const active = useLocation({ select: ({ pathname }) => shownAppOf(pathname) });
  const deviceSn = useConnectionStore(({ targetSn }) => targetSn ?? undefined);
  useEffect(() => useKeptApps.getState().keepOnly(deviceSn), [deviceSn]);
  return (
    <div className={cn("absolute inset-0 top-(--above)", active === undefined && "pointer-events-none")}>
      {apps.map((app) => {
        const isActive = app.name === active;
        return (
          <div
            key={`kept-app:${app.name}`}
            data-kept-alive-app={app.name}
            data-kept-alive-active={isActive}
            inert={!isActive}
            aria-hidden={!isActive}
            className={cn("absolute inset-0", isActive ? "z-100" : "pointer-events-none invisible z-0 opacity-0")}
          >
            <AppFrameActiveContext value={isActive}>
              <GeneratedAppRunner {...app} isActive={isActive} />
            </AppFrameActiveContext>
          </div>
        );
      })}
    </div>
  );
}
