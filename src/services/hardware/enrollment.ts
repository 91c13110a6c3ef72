import { severalAtOnce } from "#shared/several-at-once.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { switchCamera } from "./switches.ts";

/** A device and its network have other things to do, too. */
const AT_ONCE = 2;

export type HardwareEnrollmentResult<Candidate, Status> =
  | { candidate: Candidate; status: Status }
  | { candidate: Candidate; status: "failed"; errorCode: string };

/** Connects several things in one go. One that fails holds up none of the others. Results come in the given order. */
export async function runHardwareEnrollment<Candidate, Status extends string>(
  candidates: readonly Candidate[],
  connect: (candidate: Candidate) => Promise<Status>,
): Promise<HardwareEnrollmentResult<Candidate, Status>[]> {
  const results: HardwareEnrollmentResult<Candidate, Status>[] = [];
  await severalAtOnce(candidates, AT_ONCE, async (candidate, at) => {
    try {
      results[at] = { candidate, status: await connect(candidate) };
    } catch (error) {
      console.warn("[hardware] one of several things couldn't be connected:", error);
      const errorCode = (error instanceof Error && error.message) || "HARDWARE_ENROLLMENT_FAILED";
      results[at] = { candidate, status: "failed", errorCode };
    }
  });
  return results;
}

/** Whether a thing at home answers, but wants another login. */
export const wasSignInRefused = (cause: unknown): boolean => [401, 403, 422].includes(httpStatusOf(cause) ?? 0);

export const newCameraId = (): string => `camera-${crypto.randomUUID()}`;

/** Adds a camera that wants no login and switches it on. "locked" when it does want one. */
export async function connectOpenCamera(
  client: LocalServerClient,
  camera: { camera_id: string; name: string; host: string; port: number },
): Promise<"connected" | "locked"> {
  const plain = { path: "", transport: "rtsp", stream: "", username: "", password: "" };
  try {
    await client.testHardwareCameraDraft({ ...camera, ...plain });
  } catch (error) {
    if (wasSignInRefused(error)) return "locked";
    throw error;
  }
  await switchCamera(client, camera.camera_id, true);
  return "connected";
}
