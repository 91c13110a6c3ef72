import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { snMatches } from "#shared/device-serial.ts";
import type { OnboardingCloudHost } from "#src/services/cloud-hosts/set-up.ts";
import {
  bindDeviceToCloudWithToken,
  bindingOf,
  listBindings,
  requestDeviceTokenFromLanNas,
} from "#src/services/devices/index.ts";
import { autoCorrectDeviceTimezone } from "#src/services/devices/first-clock.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { tellDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { assertEndpointIdentity } from "#src/utils/connection/index.ts";
import { pause } from "#src/utils/pause.ts";
import { standingNow } from "#src/utils/session/index.ts";

const REFRESHES = 4;
const CONNECTS = 3;
const RETRY_MS = 1500;

/** Makes a device that runs in the cloud the account's own. What was done before, or elsewhere, isn't done again. */
export async function registerOnboardingCloudHost({
  deviceSn,
  cloudHost,
  cloudPort = DEVICE_API_PORT,
  status,
}: OnboardingCloudHost): Promise<void> {
  if (status !== "ready" || !deviceSn || !cloudHost) throw new Error("CLOUD_HOST_NOT_READY");
  const { check } = standingNow();
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    check();
    return result;
  };
  const isBound = async () => (await listBindings()).some((binding) => snMatches(binding.device_sn, deviceSn));
  if (await step(isBound())) return;
  const client = createLocalServerClient(cloudHost, deviceSn, cloudPort);
  await step(assertEndpointIdentity(client, deviceSn, "cloud registration", { timeoutMs: 5000, retries: 1 }));
  const token = await step(requestDeviceTokenFromLanNas(cloudHost, cloudPort));
  try {
    const binding = await step(bindDeviceToCloudWithToken(token));
    if (!snMatches(binding.deviceSn, deviceSn)) throw new Error("CLOUD_HOST_BINDING_MISMATCH");
  } catch (error) {
    check();
    // The answer may have been lost on its way.
    if (!(await step(isBound().catch(() => false)))) throw error;
  }
}

/** A new device most likely stands where its user does. */
export async function setFirstClock(): Promise<void> {
  const client = getCurrentLocalServerClient();
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  if (client && (await autoCorrectDeviceTimezone(client, timeZone)).corrected)
    tellDeviceTimezone(client.deviceSn, timeZone);
}

/** Connects to a device that has just been registered, which the cloud's lists show a little later. */
export async function refreshAndConnectCloudHostDevice(
  serial: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<boolean> {
  const sn = serial.trim();
  const { isOver: isStopped } = standingNow(() => signal?.aborted !== true);
  if (!sn || isStopped()) return false;
  const { refreshDevices, connectToDevice } = useRelayStore.getState();
  const find = () => bindingOf(useRelayStore.getState().devices, sn);
  const rest = () => pause(RETRY_MS, signal).catch(() => {});
  for (let tried = 0; tried < REFRESHES && !find()?.cloud_host; tried++) {
    if (tried > 0) await rest();
    if (isStopped()) return false;
    await refreshDevices({ force: true });
    if (isStopped()) return false;
  }
  for (let tried = 0; tried < CONNECTS && find(); tried++) {
    if (tried > 0) {
      await rest();
      await refreshDevices({ force: true });
    }
    const binding = find();
    if (isStopped() || !binding) return false;
    if (await connectToDevice(sn, { binding })) return !isStopped();
  }
  return false;
}
