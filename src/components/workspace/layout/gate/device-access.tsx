import { useLocation } from "@tanstack/react-router";
import { type ReactNode, useEffect } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import {
  isRecordingActive,
  MeetingRecordingPage,
  recorderActions,
  useMeetingRecorder,
} from "#src/components/workspace/meeting/meeting-recorder.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { desktop, isDetachedChat } from "#src/utils/desktop.ts";
import { WorkspaceConnectionGate } from "./connection-gate.tsx";

const DeviceSetupPage = laterComponent(
  async () => (await import("#src/components/onboarding/device-setup-page.tsx")).DeviceSetupPage,
);

/** The workspace behind its gate. A recording goes on without the device, and so does its page. */
export function WorkspaceDeviceAccess({ children }: { children: ReactNode }) {
  const isOnPage = useMeetingRecorder((recorder) => isRecordingActive(recorder) && !recorder.recordingPageDismissed);
  const { closeSettings } = useSettingsNav();
  const { isMeetings, isConnecting } = useLocation({
    select: ({ pathname, search }: { pathname: string; search: Record<string, unknown> }) => ({
      isMeetings: pathname === "/workspace/meetings" && !search["meetingId"] && !search["settings"],
      isConnecting: search["settings"] === "connect-device",
    }),
    structuralSharing: true,
  });
  if (isConnecting && (!desktop() || isDetachedChat())) {
    // These windows have no settings dialog to show it in.
    const page = (
      <div data-workspace-connection-setup="" className="size-full">
        <DeviceSetupPage onBack={closeSettings} />
      </div>
    );
    return <WorkspaceConnectionGate recovery={page}>{page}</WorkspaceConnectionGate>;
  }
  const isRecording = isMeetings && isOnPage;
  return (
    <WorkspaceConnectionGate recovery={isRecording ? <WorkspaceRecordingRecovery /> : undefined}>
      {children}
    </WorkspaceConnectionGate>
  );
}

function WorkspaceRecordingRecovery() {
  const { setPillSuppressed, setRecordingPageDismissed } = recorderActions();
  useEffect(() => {
    setPillSuppressed(true);
    return () => setPillSuppressed(false);
  }, [setPillSuppressed]);
  return (
    <div data-workspace-offline-recorder="" className="h-full bg-canvas">
      <MeetingRecordingPage onBack={() => setRecordingPageDismissed(true)} />
    </div>
  );
}
