import { Outlet, useLocation } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import { useWorkspacePresentation } from "#src/components/onboarding/presentation/use-onboarding-presentation.ts";
import { SettingsHost } from "#src/components/profile/settings/settings-host.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DesktopWindowTitlebar } from "#src/components/ui/window/desktop-window-titlebar.tsx";
import { syncDetachedChatContentInset } from "#src/components/ui/window/detached-chat-inset.ts";
import { usesFramelessControls } from "#src/components/ui/window/frameless-controls.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useAgentOfficeEnabled } from "../community/agent-office/preferences.ts";
import { useRest } from "../use-rest.ts";
import { DeviceLookupDone, useAutomaticConnection } from "./gate/automatic-connection.ts";
import { WorkspaceDeviceAccess } from "./gate/device-access.tsx";
import { LeftRail } from "./rail/left-rail.tsx";
import { useWorkspaceSidebarResize } from "./rail/sidebar-resize.tsx";
import { RouteFocusHandoff } from "./route-focus.ts";

/** The workspace: the rail on the wall, and beside it the sheet of the current page. */
export function WorkspaceShell() {
  const { panelRef, ...resize } = useWorkspaceSidebarResize();
  useWorkspacePresentation();
  const host = desktop()?.window;
  const isDetached = host?.role === "detached-chat";
  return (
    <div
      ref={panelRef}
      className={cn(
        "h-full bg-canvas text-primary",
        host?.usesNativeWindowControls ? "pt-10" : usesFramelessControls() && "pt-8",
      )}
    >
      <DesktopWindowTitlebar />
      <RouteFocusHandoff />
      <DeviceLookup>
        <SettingsHost>
          <WorkspaceDeviceAccess>
            {!isDetached && <LeftRail resize={resize} />}
            <main
              ref={isDetached ? syncDetachedChatContentInset : null}
              tabIndex={-1}
              // What runs at home is told above all pages, never over them.
              className="relative min-w-0 flex-1 pt-(--above) outline-none [--above:0px] has-[>[data-camera-recording-banner]]:[--above:40px]"
            >
              <RunningRecordings />
              <Outlet />
              <KeptApps />
              <KeptOffice />
            </main>
          </WorkspaceDeviceAccess>
        </SettingsHost>
      </DeviceLookup>
      <Handoffs />
    </div>
  );
}

const KeptAliveAppHost = laterComponent(async () => (await import("../generated-app/kept-apps.tsx")).KeptAliveAppHost);

/** Comes with the first app that is opened, and stays. */
function KeptApps() {
  const isInApp = useLocation({ select: ({ pathname }) => pathname.startsWith("/workspace/apps/") });
  const [wasInApp, setWasInApp] = useState(false);
  if (isInApp && !wasInApp) setWasInApp(true);
  return wasInApp && <KeptAliveAppHost />;
}

const KeptAgentOffice = laterComponent(
  async () => (await import("../community/agent-office/kept-office.tsx")).KeptAgentOffice,
);

/** Comes with the first visit, and stays until it is switched off. */
function KeptOffice() {
  const isThere = useLocation({ select: ({ pathname }) => pathname === "/workspace/agent-office" });
  const isEnabled = useAgentOfficeEnabled();
  const [wasThere, setWasThere] = useState(false);
  if (isThere && !wasThere) setWasThere(true);
  return wasThere && isEnabled && <KeptAgentOffice />;
}

function RunningRecordings() {
  const rest = useRest();
  return rest && <rest.CameraRecordingBanner />;
}

function DeviceLookup({ children }: { children: ReactNode }) {
  return <DeviceLookupDone value={useAutomaticConnection()}>{children}</DeviceLookupDone>;
}

/** What listens for the whole workspace. By itself, so that what it hears draws nothing else anew. */
function Handoffs() {
  const rest = useRest();
  return (
    rest && (
      <>
        <rest.LaterHandoffs />
        <rest.ConversationSearchShortcut />
        <rest.ShownConversationInView />
        <rest.FileQuestions />
        <rest.AppPlatformPendingHost />
        <rest.ForgottenAccounts />
        {desktop()?.window?.role !== "detached-chat" && (
          <>
            <rest.NoticeLinks />
            <rest.DistantAnswers />
            <rest.WaysBack />
            <rest.FirstTalk />
            <rest.OfficeWarmUp />
            <rest.UnsentOffices />
          </>
        )}
        <rest.BrowserHostRuntimeProvider />
        <rest.FirmwareOffers />
        <rest.AgentSettings />
        <rest.FeedbackHost />
        <rest.OrderWatch />
        <rest.OwedSessions />
        <rest.BegunRemovals />
        <rest.CloudNotificationBridge />
        <rest.CloudConsent />
        <rest.DeviceNameSync />
      </>
    )
  );
}
