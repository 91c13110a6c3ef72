import { CircleDot } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { beginCameraRecording, draftLeftBy, stopCameraRecording } from "#src/services/hardware/camera-recordings.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { doubtRecordings, lookForRecordings, useRecordings } from "#src/stores/hardware/recordings.ts";
import { CameraRecordingRetention } from "./retention-choice.tsx";
import { useStep } from "./use-step.ts";
import { useCameraAbilities } from "./use-watches.ts";

type Props = { client: LocalServerClient; camera: HardwareCamera; agent: { id: string } | undefined };

/** Records what a camera sees, for as long as the user wants it kept. */
export function RecordingPanel({ client, camera, agent }: Props) {
  const { t } = useTranslation("connections");
  const abilities = useCameraAbilities(client);
  const { busy, failure, run } = useStep<"begin" | "stop" | "cancel">();
  const [days, setDays] = useState(7);
  /** A recording that was prepared otherwise than asked, and that couldn't be taken back yet. */
  const [draft, setDraft] = useState<string>();
  const running = useRecordings(({ deviceSn, rows }) =>
    deviceSn === client.deviceSn ? rows.find(({ camera_id }) => camera_id === camera.camera_id) : undefined,
  );
  const { camera_id } = camera;
  const begin = () =>
    void run("begin", async () => {
      if (!abilities) return;
      const sessionId = useChatStore.getState().activeConversationId;
      const origin = agent && sessionId ? { agentId: agent.id, sessionId } : undefined;
      try {
        await beginCameraRecording(client, camera_id, { retentionDays: days, origin, capabilities: abilities });
      } catch (error) {
        setDraft(draftLeftBy(error));
        throw error;
      } finally {
        await lookForRecordings(client);
      }
    });
  const end = (name: "stop" | "cancel", session_id: string) =>
    void run(name, async () => {
      try {
        await stopCameraRecording(client, { camera_id, session_id });
        setDraft(undefined);
      } catch (error) {
        doubtRecordings();
        throw error;
      } finally {
        await lookForRecordings(client);
      }
    });
  const needsChat = failure?.cause instanceof Error && failure.cause.message === "camera_recording_tolv_required";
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
      {failure && (
        <p role="alert" className="text-footnote text-error">
          {t(needsChat ? "atHome.recording.needsChat" : draft ? "atHome.recording.draft" : "atHome.trouble.step")}
        </p>
      )}
      {draft ? (
        <Button
          variant="outline"
          className="justify-self-start"
          busy={busy === "cancel"}
          onClick={() => end("cancel", draft)}
        >
          {t("atHome.recording.cancelDraft")}
        </Button>
      ) : running ? (
        <Button
          variant="outline"
          className="justify-self-start"
          busy={busy === "stop"}
          onClick={() => end("stop", running.session_id)}
        >
          {t("atHome.recording.stop")}
        </Button>
      ) : (
        <Button
          variant="outline"
          className="justify-self-start"
          busy={busy === "begin"}
          disabled={!abilities?.recording || !camera.enabled}
          onClick={begin}
        >
          <CircleDot aria-hidden />
          {t("atHome.recording.begin")}
        </Button>
      )}
    </div>
  );
}
