import { snMatches } from "#shared/device-serial.ts";
import type { RecordingScope, RecordingSnapshot } from "#shared/recordings.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient, isDeviceSilent, useConnectionStore } from "#src/stores/connection/index.ts";
import { sessionNumber, tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import type { Recordings } from "./recorded-part.ts";

/** The device that gets the recordings; also while it is away. */
const recordingDeviceSn = (): string | undefined =>
  useConnectionStore.getState().targetSn ?? (storage.getString(STORAGE_KEYS.preferredDeviceSn) || undefined);

/** Whose recordings the page shows. */
export function recordingScopeNow(): RecordingScope | undefined {
  const accountId = tokenStorage.getUserSub();
  const deviceSn = recordingDeviceSn();
  return accountId === undefined || deviceSn === undefined ? undefined : { accountId, deviceSn };
}

/** The device of a recording, if the page works with it and it answers. */
export function wayHome({ deviceSn }: Pick<RecordingSnapshot, "deviceSn">): LocalServerClient | undefined {
  const { phase, result } = useConnectionStore.getState();
  // The connection to a device that is away is kept for its return.
  const isThere = phase === "connected" && !isDeviceSilent() && snMatches(result?.deviceSn, deviceSn);
  return isThere ? result?.client : undefined;
}

/** Tells the host for whom this window records. False while that is nobody. It stays the same while something is recorded. */
export async function syncRecordingContext(recordings: Pick<Recordings, "syncContext">): Promise<boolean> {
  const scope = recordingScopeNow();
  if (!scope) return false;
  await recordings.syncContext({ ...scope, sessionEpoch: sessionNumber() });
  return true;
}

/** Devices refuse longer recordings. */
export const USUAL_LIMIT_S = 4 * 3600;
/** Rather too short than refused. */
const MARGIN_S = 60;

export async function longestPartMs(): Promise<number> {
  const client = getCurrentLocalServerClient();
  const capabilities = await client?.getMeetingCapabilities().catch(() => undefined);
  const limit = capabilities?.max_audio_duration_sec ?? USUAL_LIMIT_S;
  return Math.max(1, limit - MARGIN_S) * 1000;
}
