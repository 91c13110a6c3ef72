import { realtimeVoiceCalls } from "#shared/bridge/voice-calls.ts";
import { cloudAddresses } from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import type { Feature } from "../host.ts";
import { VoiceLines } from "./voice-lines.ts";

/** Talks aloud with the assistant of a new device. */
export const realtimeVoice: Feature = ({ serve, settings, log }) => {
  const clouds = REGIONS.flatMap((region) => cloudAddresses(settings, region)?.ai ?? []);
  const lines = new VoiceLines({ clouds, log, tell: (event, window) => events.onEvent(event, window) });
  const events = serve(realtimeVoiceCalls, {
    open: lines.open,
    send: (id, text, { page }) => lines.send(page, id, text),
    close: (id, { page }) => lines.close(page, id),
  });
};
