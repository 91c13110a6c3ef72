import { Outlet } from "@tanstack/react-router";
import { useWorkspacePresentation } from "#src/components/onboarding/presentation/use-onboarding-presentation.ts";
import { SettingsHost } from "#src/components/profile/settings/settings-host.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DesktopWindowTitlebar } from "#src/components/ui/window/desktop-window-titlebar.tsx";
import { usesFramelessControls } from "#src/components/ui/window/frameless-controls.ts";
import { laterModule } from "#src/hooks/later-module.ts";
import { desktop } from "#src/utils/desktop.ts";
import { DeviceLookupDone, useAutomaticConnection } from "./gate/automatic-connection.ts";
import { WorkspaceDeviceAccess } from "./gate/device-access.tsx";
import { useIntegrationSettingsHandoff } from "./handoffs/use-integration-settings-handoff.ts";
import { usePhotoContextNavigation } from "./handoffs/use-photo-context-navigation.ts";
import { useTrayRequests } from "./handoffs/use-tray-requests.ts";
import { useWorkspaceShortcuts } from "./handoffs/use-workspace-shortcuts.ts";
import { LeftRail } from "./rail/left-rail.tsx";
import { useWorkspaceSidebarResize } from "./rail/sidebar-resize.tsx";
import { RouteFocusHandoff } from "./route-focus.ts";

const useSearchShortcut = laterModule(() => import("./feed/conversation-search-shortcut.tsx"));

/** The workspace: the rail on the wall, and beside it the sheet of the current page. */
export function WorkspaceShell() {
  const { ref, ...resize } = useWorkspaceSidebarResize();
  const lookupDone = useAutomaticConnection();
  useWorkspacePresentation();
  usePhotoContextNavigation();
  useIntegrationSettingsHandoff();
  useTrayRequests();
  useWorkspaceShortcuts();
  const keys = useSearchShortcut();
  const host = desktop()?.window;
  return (
    <div
      ref={ref}
      className={cn(
        "h-full bg-canvas text-primary",
        host?.usesNativeWindowControls ? "pt-10" : usesFramelessControls() && "pt-8",
      )}
    >
      <DesktopWindowTitlebar />
      <RouteFocusHandoff />
      {keys && <keys.ConversationSearchShortcut />}
      <DeviceLookupDone value={lookupDone}>
        <SettingsHost>
          <WorkspaceDeviceAccess>
            {host?.role !== "detached-chat" && <LeftRail resize={resize} />}
            <main tabIndex={-1} className="min-w-0 flex-1 outline-none">
              <Outlet />
            </main>
          </WorkspaceDeviceAccess>
        </SettingsHost>
      </DeviceLookupDone>
    </div>
  );
}
