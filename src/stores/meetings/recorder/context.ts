import { snMatches } from "#shared/device-serial.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "#src/stores/connection/index.ts";
import { sessionNumber, tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import type { Recordings } from "./recorded-part.ts";
import { useMeetingRecorder } from "./state.ts";

/** The device that gets the recordings; also while it is away. */
export const recordingDeviceSn = (): string | undefined =>
  useConnectionStore.getState().targetSn ?? (storage.getString(STORAGE_KEYS.preferredDeviceSn) || undefined);

/**
 * The device that gets the recordings that wait here, if the page works with it. While something is recorded for a device,
 * its list stays, also when the page has gone on to another one.
 */
export function wayHome(): LocalServerClient | undefined {
  const client = getCurrentLocalServerClient();
  const { recoverableSn } = useMeetingRecorder.getState();
  return client && (recoverableSn === undefined || snMatches(client.deviceSn, recoverableSn)) ? client : undefined;
}

/** Tells the host for whom this window records. False while that is nobody. */
export async function syncRecordingContext(recordings: Pick<Recordings, "syncContext">): Promise<boolean> {
  const accountId = tokenStorage.getUserSub();
  const deviceSn = recordingDeviceSn();
  if (accountId === undefined || deviceSn === undefined) return false;
  await recordings.syncContext({ accountId, deviceSn, sessionEpoch: sessionNumber() });
  return true;
}

/** Devices refuse longer recordings. */
const USUAL_LIMIT_S = 4 * 3600;
/** Rather too short than refused. */
const MARGIN_S = 60;

export async function longestPartMs(): Promise<number> {
  const client = getCurrentLocalServerClient();
  const capabilities = await client?.getMeetingCapabilities().catch(() => undefined);
  const limit = capabilities?.max_audio_duration_sec ?? USUAL_LIMIT_S;
  return Math.max(1, limit - MARGIN_S) * 1000;
}
