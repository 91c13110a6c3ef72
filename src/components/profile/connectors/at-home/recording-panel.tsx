import { CircleDot } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "#src/i18n/connections.ts";
import { Films } from "./films.tsx";
import { RecordingButton } from "./recording-button.tsx";
import { CameraRecordingRetention } from "./retention-choice.tsx";
import { type CameraPlace, USUAL_DAYS, useRecording } from "./use-recording.ts";

/** Records what a camera sees, for as long as the user wants it kept, and shows what was recorded. */
export function RecordingPanel(place: CameraPlace) {
  const { t } = useTranslation("connections");
  const { client, camera } = place;
  const recording = useRecording(place);
  const [days, setDays] = useState(USUAL_DAYS);
  const { running, abilities } = recording;
  return (
    <div className="grid gap-4">
      {running ? (
        <p className="flex items-center gap-2 text-small">
          <CircleDot aria-hidden className="size-4 text-error" />
          {t("atHome.recording.running", { name: camera.name })}
        </p>
      ) : (
        abilities?.recording_retention && <CameraRecordingRetention kind="recording" value={days} onChange={setDays} />
      )}
      <RecordingButton recording={recording} days={days} isOn={camera.enabled} />
      <Films client={client} camera={camera} round={running?.session_id ?? ""} />
    </div>
  );
}
