import { CircleAlert, CircleDot } from "lucide-react";
import { useEffect, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { type HardwareCameraRecording, stopCameraRecording } from "#src/services/hardware/camera-recordings.ts";
import { changeFailureText, type HardwareCamera, type LocalServerClient } from "#src/services/local-server/index.ts";
import { whileSeen } from "#src/services/page/on-return.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { doubtRecordings, lookForRecordings, useRecordings } from "#src/stores/hardware/recordings.ts";

const LOOK_MS = 10_000;

/** Tells in every part of the workspace that a camera at home records, and ends it. */
export function CameraRecordingBanner() {
  const client = useStandingLocalServerClient();
  return client && <Banner key={client.deviceSn} client={client} />;
}

function Banner({ client }: { client: LocalServerClient }) {
  const { t } = useTranslation("connections");
  const { rows, isUncertain, deviceSn } = useRecordings();
  const isOwn = deviceSn === client.deviceSn;
  const shown = isOwn ? rows : [];
  useEffect(() => whileSeen(() => void lookForRecordings(client), { atOnce: true, everyMs: LOOK_MS }), [client]);
  const [cameras, setCameras] = useState<HardwareCamera[]>();
  const isNeeded = shown.length > 0 && !cameras;
  useEffect(() => {
    if (isNeeded) client.listHardwareCameras().then(setCameras, () => {});
  }, [client, isNeeded]);
  if (!shown.length && !(isOwn && isUncertain)) return null;
  const nameOf = (id: string) => cameras?.find(({ camera_id }) => camera_id === id)?.name ?? t("home.kind.camera");
  return (
    <div
      role="status"
      data-camera-recording-banner
      className="absolute top-2 left-1/2 z-110 flex min-h-8 max-w-[90%] -translate-x-1/2 flex-wrap items-center gap-x-4 gap-y-1 rounded-control border border-line-strong bg-elevated px-3 py-1 text-footnote"
    >
      {shown.map((recording) => (
        <Recording
          key={recording.session_id}
          client={client}
          recording={recording}
          name={nameOf(recording.camera_id)}
        />
      ))}
      {isUncertain && (
        <span className="flex items-center gap-1.5 text-warning">
          <CircleAlert aria-hidden className="size-3.5" />
          {t("atHome.recording.uncertain")}
        </span>
      )}
    </div>
  );
}

type RecordingProps = { client: LocalServerClient; recording: HardwareCameraRecording; name: string };

function Recording({ client, recording, name }: RecordingProps) {
  const { t } = useTranslation("connections");
  const [isBusy, setBusy] = useState(false);
  const stop = async () => {
    setBusy(true);
    try {
      await stopCameraRecording(client, recording);
    } catch (cause) {
      doubtRecordings();
      notify.error(changeFailureText(cause, t("atHome.recording.notStopped")), { cause });
    }
    await lookForRecordings(client);
    setBusy(false);
  };
  return (
    <span className="flex items-center gap-1.5">
      <CircleDot aria-hidden className="size-3.5 text-error" />
      <bdi>{t("atHome.recording.running", { name })}</bdi>
      <PlainButton
        disabled={isBusy}
        className="cursor-pointer rounded-sm px-1.5 py-0.5 font-medium text-accent hover:bg-fill disabled:opacity-50"
        onClick={() => void stop()}
      >
        {t("atHome.recording.stop")}
      </PlainButton>
    </span>
  );
}
