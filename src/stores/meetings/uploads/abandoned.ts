import type { RecordingSnapshot } from "#shared/recordings.ts";
import { meetingList } from "../list/list.ts";
import { wayHome } from "../recorder/context.ts";

/** A recording that is gone never comes home. Its device has to know, or the user's other computers would wait for it. */
export async function tellAbandoned(
  recording: Pick<RecordingSnapshot, "deviceSn" | "meetingId" | "replacesAudio">,
  why: "client_upload_abandoned" | "client_source_unreadable" = "client_upload_abandoned",
): Promise<void> {
  const { meetingId, replacesAudio } = recording;
  const client = wayHome(recording);
  if (!client || meetingId === undefined || replacesAudio) return;
  try {
    const { client_upload_failure: listens } = await client.getMeetingCapabilities();
    // It may have come meanwhile, and only its end was missed here.
    if (!listens || (await client.getMeeting(meetingId)).audio_path) return;
    meetingList.put(await client.reportMeetingUploadFailure(meetingId, why, { timeoutMs: 5000 }));
  } catch (error) {
    console.warn("[meeting] upload failure report dropped:", error);
  }
}
