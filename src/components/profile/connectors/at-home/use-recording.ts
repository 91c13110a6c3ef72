import { useState } from "react";
import { beginCameraRecording, draftLeftBy, stopCameraRecording } from "#src/services/hardware/camera-recordings.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { doubtRecordings, lookForRecordings, useRecordings } from "#src/stores/hardware/recordings.ts";
import { useStep } from "./use-step.ts";
import { useCameraAbilities } from "./use-watches.ts";

/** For as long a recording is kept when nobody says otherwise. */
export const USUAL_DAYS = 7;

export type CameraPlace = { client: LocalServerClient; camera: HardwareCamera; agent: { id: string } | undefined };

/** Whether a camera records, and what begins and ends that. */
export function useRecording({ client, camera, agent }: CameraPlace) {
  const abilities = useCameraAbilities(client);
  const { busy, failure, run } = useStep<"begin" | "stop">();
  /** A recording that was prepared otherwise than asked, and that couldn't be taken back yet. */
  const [draft, setDraft] = useState<string>();
  const running = useRecordings(({ deviceSn, rows }) =>
    deviceSn === client.deviceSn ? rows.find(({ camera_id }) => camera_id === camera.camera_id) : undefined,
  );
  const { camera_id } = camera;
  const begin = (retentionDays: number) =>
    void run("begin", async () => {
      if (!abilities) return;
      const sessionId = useChatStore.getState().activeConversationId;
      const origin = agent && sessionId ? { agentId: agent.id, sessionId } : undefined;
      try {
        await beginCameraRecording(client, camera_id, { retentionDays, origin, capabilities: abilities });
      } catch (error) {
        setDraft(draftLeftBy(error));
        throw error;
      } finally {
        await lookForRecordings(client);
      }
    });
  const session = draft ?? running?.session_id;
  const stop = () =>
    void run("stop", async () => {
      if (session === undefined) return;
      try {
        await stopCameraRecording(client, { camera_id, session_id: session });
        setDraft(undefined);
      } catch (error) {
        doubtRecordings();
        throw error;
      } finally {
        await lookForRecordings(client);
      }
    });
  return { abilities, running, draft, busy, failure, begin, stop };
}
export type Recording = ReturnType<typeof useRecording>;
