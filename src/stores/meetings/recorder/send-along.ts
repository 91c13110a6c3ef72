import type { RecordingSnapshot } from "#shared/recordings.ts";
import { desktop } from "#src/utils/desktop.ts";
import { wayHome } from "./context.ts";

/** How often a transfer whose token or way has ended is revived. */
const LOOK_MS = 30_000;

/** Most of a long recording is on its device before it ends. Nothing depends on it: what is missing is sent afterwards. */
export function sendAlong(recording: () => Promise<Pick<RecordingSnapshot, "sessionId" | "deviceSn">>): () => void {
  const start = desktop()?.meetingRecording?.startStreamUpload;
  if (!start) return () => {};
  const look = async () => {
    const { sessionId, ...owner } = await recording();
    const client = wayHome(owner);
    if (!client || !(await client.getMeetingCapabilities()).stream_upload) return;
    // This read is refused for an old token, too, and gets the next one.
    await client.getDeviceInfo();
    const token = client.getAuthToken();
    if (token) await start({ sessionId, token, baseUrl: client.baseUrl });
  };
  const tryIt = () =>
    void look().catch((error: unknown) => console.info("[meeting] the recording is sent after its end:", error));
  tryIt();
  const timer = setInterval(tryIt, LOOK_MS);
  return () => clearInterval(timer);
}
