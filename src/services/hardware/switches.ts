import type { HardwareCamera, HardwarePrinter3D, LocalServerClient } from "#src/services/local-server/index.ts";
import { settled } from "../local-server/settled.ts";
import { endCameraRecordings } from "./camera-recordings.ts";
import { endCameraWatches } from "./camera-watches.ts";
import { listVoiceEndpoints, type VoiceEndpoint } from "./voice-terminals.ts";

// Nobody may believe that something at home is off because an answer was lost: then the device says how it stands.

/** A camera that is off neither records nor watches. */
export async function switchCamera(client: LocalServerClient, id: string, enabled: boolean): Promise<HardwareCamera> {
  if (!enabled) {
    await endCameraRecordings(client, id);
    await endCameraWatches(client, id);
  }
  return settled(
    () => client.setHardwareCameraEnabled(id, enabled),
    async () => (await client.listHardwareCameras()).find((one) => one.camera_id === id && one.enabled === enabled),
  );
}

export const switchPrinter = (client: LocalServerClient, id: string, enabled: boolean): Promise<HardwarePrinter3D> =>
  settled(
    () => client.setHardwarePrinter3DEnabled(id, enabled),
    async () => (await client.listHardwarePrinter3D()).find((one) => one.printer_id === id && one.enabled === enabled),
  );

/** Undefined for a speaker that has gone meanwhile. */
export async function muteSpeaker(
  client: LocalServerClient,
  id: string,
  muted: boolean,
): Promise<VoiceEndpoint | undefined> {
  const now = async () => (await listVoiceEndpoints(client)).find(({ endpoint_id }) => endpoint_id === id);
  const told = async () => {
    const speaker = await now();
    return speaker?.software_muted === muted ? speaker : undefined;
  };
  return settled(() => client.setVoiceEndpointMuted(id, muted).then(now), told);
}
