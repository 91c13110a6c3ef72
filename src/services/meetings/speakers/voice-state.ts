import type { MeetingCapabilities } from "#src/services/local-server/domains/meetings.ts";
import type { MeetingVoiceCandidate } from "#src/services/local-server/domains/voice-records.ts";
import { LocalTransportError } from "#src/services/local-server/errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";

export const MEETING_VOICE_PROBE_RETRY_DELAYS_MS = [500, 2000, 5000];

/** What the device knows of the voices in a meeting. */
export type VoiceState = {
  rows: readonly MeetingVoiceCandidate[];
  /** It knows voices at all. */
  available: boolean;
  /** It does, and couldn't say which. */
  hasFailed: boolean;
  canUnassign: boolean;
};
export const NO_VOICES: VoiceState = { rows: [], available: false, hasFailed: false, canUnassign: false };

/** Asks again only when the device wasn't reached, and as long as somebody waits for it. */
export async function probeMeetingVoiceCapabilities(
  client: Pick<LocalServerClient, "getMeetingCapabilities">,
  signal: AbortSignal,
  delays: readonly number[] = MEETING_VOICE_PROBE_RETRY_DELAYS_MS,
): Promise<MeetingCapabilities> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await client.getMeetingCapabilities();
    } catch (error) {
      const delay = delays[attempt];
      if (delay === undefined || signal.aborted || !(error instanceof LocalTransportError)) throw error;
      await pause(delay, signal);
    }
  }
}

export async function readVoices(
  client: LocalServerClient,
  meetingId: string,
  signal: AbortSignal,
): Promise<VoiceState> {
  const capabilities = await probeMeetingVoiceCapabilities(client, signal).catch(() => undefined);
  if (!capabilities?.voice_identity) return NO_VOICES;
  const canUnassign = capabilities.speaker_voice_unassign;
  try {
    const rows = await client.getMeetingVoiceCandidates(meetingId);
    return { rows, available: true, hasFailed: false, canUnassign };
  } catch (error) {
    console.warn("[meeting] the voices of a meeting couldn't be read:", error);
    return { rows: [], available: false, hasFailed: true, canUnassign: false };
  }
}
